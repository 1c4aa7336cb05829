import { QueryClientProvider } from '@tanstack/react-query';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { queryClient } from '../../../api/query-client.ts';
import { queryKeys } from '../../../api/query-keys.ts';
import { ChatReferencePanel } from './chat-reference-panel.tsx';

const said = (id: string, body: string, more = {}) => ({
  id,
  conversationId: 'c',
  direction: 'inbound',
  messageType: 'text',
  body,
  occurredAt: '2026-01-05T08:00:00.000Z',
  revokedAt: null,
  translations: [],
  ...more,
});

test('takes an address out of a message, and says when that message has changed', async () => {
  const translations = [{ id: 't', status: 'translated', translatedText: '请送到汉堡仓库' }];
  const address = said('a', 'Please deliver to Hafenstr. 5, Hamburg. Thanks!', { translations });
  const other = said('b', 'And call me before');
  const revoked = said('r', 'Hamburg is wrong', { revokedAt: '2026-01-05T09:00:00.000Z' });
  vi.spyOn(window, 'fetch').mockImplementation(async (path) =>
    Response.json(String(path).includes('/messages') ? [address, other, revoked] : null),
  );
  const onApply = vi.fn();
  const conversation = { id: 'c', contactName: 'Anna', contactPhone: '+4930123456' };
  const source = { messageId: 'a', conversationId: 'c', excerpt: address.body };
  await render(
    <QueryClientProvider client={queryClient}>
      <ChatReferencePanel
        conversation={conversation}
        source={source}
        onApply={onApply}
        picking
        onCancel={() => {}}
      />
    </QueryClientProvider>,
  );
  const pick = (place: number) => page.getByRole('button', { name: '选取地址' }).nth(place).click();
  const field = page.getByLabelText('确认采用的交付地址');
  const mark = (from: Element | null, start: number, to: Element | null, end: number) =>
    document.getSelection()?.setBaseAndExtent(from?.firstChild as Node, start, to?.firstChild as Node, end);
  await expect.element(page.getByText('And call me before')).toBeVisible();
  expect(document.body.textContent).not.toContain('Hamburg is wrong');
  const [second = null, first = null] = document.querySelectorAll('article > p[translate]');

  mark(first, 18, first, 38);
  await pick(1);
  await expect.element(field).toHaveValue('Hafenstr. 5, Hamburg');
  await userEvent.fill(field, ' Hafenstr. 5, 20457 Hamburg ');
  await page.getByRole('button', { name: '确认采用此地址' }).click();
  expect(onApply).toHaveBeenCalledWith('Hafenstr. 5, 20457 Hamburg', expect.objectContaining({ id: 'a' }));
  mark(first, 18, second, 3);
  await pick(0);
  await expect.element(field).toHaveValue('And call me before');

  await userEvent.type(page.getByLabelText('搜索原文和译文'), '汉堡');
  await expect.poll(() => document.querySelectorAll('article').length).toBe(1);
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument();
  queryClient.setQueryData(queryKeys.messages('c'), [
    { ...address, body: 'Deliver to Bremen' },
    other,
  ] as never);
  await expect.element(page.getByRole('alert')).toBeVisible();
  vi.restoreAllMocks();
});
