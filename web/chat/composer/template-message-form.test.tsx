import { QueryClientProvider } from '@tanstack/react-query';
import { expect, onTestFinished, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { Account, Conversation } from '../../../shared/types.ts';
import { queryClient } from '../../api/query-client.ts';
import { TemplateMessageForm } from './template-message-form.tsx';

test('a template whose answer was lost reaches the customer once; one that was refused is a new one, which takes its place', async () => {
  onTestFinished(() => {
    vi.restoreAllMocks();
  });
  const ids: string[] = [];
  const calledOff: string[] = [];
  const dismissed: string[] = [];
  const inDoubt = { error: '发送状态未确认', code: 'SEND_UNKNOWN' };
  const refusal = { error: '模板不存在', code: 'META_SEND_REJECTED' };
  vi.spyOn(window, 'fetch').mockImplementation(async (address, options) => {
    const { clientMessageId, id } = JSON.parse(String(options?.body));
    if (id) {
      dismissed.push(id);
      return Response.json({});
    }
    if (String(address).endsWith('/withdraw')) {
      calledOff.push(clientMessageId);
      return Response.json({});
    }
    ids.push(clientMessageId);
    if (ids.length === 1) throw new TypeError('Failed to fetch');
    if (ids.length === 5) return Response.json({});
    return Response.json(ids.length === 2 ? inDoubt : refusal, { status: 409 });
  });
  await render(
    <QueryClientProvider client={queryClient}>
      <TemplateMessageForm
        account={{ id: 'a' } as Account}
        conversation={{ id: 'c' } as Conversation}
        onClose={() => {}}
      />
    </QueryClientProvider>,
  );
  await page.getByLabelText('模板名称').fill('catalog_follow_up');
  for (const words of [/连接中断/, /发送状态未确认/, /模板不存在/, /模板不存在/]) {
    await page.getByRole('button', { name: '发送模板' }).click();
    await expect.element(page.getByText(words)).toBeVisible();
  }
  await expect.poll(() => ids.length).toBe(4);
  expect(ids.slice(1, 3)).toEqual([ids[0], ids[0]]);
  expect(ids[3]).not.toBe(ids[0]);
  // It may still wait at the server, and has other words now.
  await page.getByLabelText('Body 参数').fill('Maria');
  await expect.poll(() => calledOff).toEqual([ids[0]]);
  expect(dismissed).toEqual([]);
  await page.getByRole('button', { name: '发送模板' }).click();
  await expect.poll(() => dismissed).toEqual([`a:${ids[0]}`, `a:${ids[3]}`]);
});
