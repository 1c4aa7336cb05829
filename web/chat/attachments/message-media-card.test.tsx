import { QueryClientProvider } from '@tanstack/react-query';
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { Message } from '../../../shared/types.ts';
import { queryClient } from '../../api/query-client.ts';
import { MessageMediaCard } from './message-media-card.tsx';

test('a program cannot pass for a document by a name that reads backwards', async () => {
  const media = { fileName: 'Invoice \u202efdp.exe', mimeType: 'x', sizeBytes: 1, available: true };
  const message = { id: 'm', messageType: 'file', media: { ...media, expiresAt: null } } as Message;
  await render(
    <QueryClientProvider client={queryClient}>
      <MessageMediaCard message={message} provider="whatsapp_web" />
    </QueryClientProvider>,
  );
  await expect.element(page.getByTitle('Invoice fdp.exe', { exact: true })).toBeVisible();
});

test.each([
  ['whatsapp_web', false, 1],
  ['whatsapp_web', true, 0],
  ['meta', false, 0],
] as const)(
  'a file that came by %s, from an export: %s, can be asked for %i times',
  async (provider, imported, times) => {
    const message = { id: 'm', messageType: 'image', media: null, imported } as Message;
    await render(
      <QueryClientProvider client={queryClient}>
        <MessageMediaCard message={message} provider={provider} />
      </QueryClientProvider>,
    );
    await expect.element(page.getByText(/未下载附件/)).toBeVisible();
    expect(page.getByText(/手机/).elements()).toHaveLength(times);
    expect(page.getByRole('button', { name: '恢复附件' }).elements()).toHaveLength(times);
  },
);
