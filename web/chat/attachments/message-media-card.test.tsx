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
      <MessageMediaCard message={message} />
    </QueryClientProvider>,
  );
  await expect.element(page.getByTitle('Invoice fdp.exe', { exact: true })).toBeVisible();
});
