import { QueryClientProvider } from '@tanstack/react-query';
import { afterEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { HistoryImportPreview } from '../../shared/history/history-records.ts';
import type { Account } from '../../shared/types.ts';
import { queryClient } from '../api/query-client.ts';
import { HistoryImportModal } from './history-import-modal.tsx';

afterEach(() => {
  vi.restoreAllMocks();
});

/** A file with two customers, whose messages the chosen conversation holds in part. */
const preview: HistoryImportPreview = {
  previewId: 'p',
  accountId: 'a',
  accountName: '北美销售',
  sourceName: 'chat.txt',
  timeZone: 'UTC',
  messageCount: 3,
  skippedLines: 0,
  systemLines: 0,
  unrecognizedLines: 0,
  participants: ['Ana', 'Ben', 'Li Wei'],
  firstMessageAt: null,
  lastMessageAt: null,
  sample: [],
  targets: [{ id: 'b0b0b0b0-1', name: 'Ana Souza' }],
  attachmentCount: 0,
  missingAttachments: [],
  selfName: null,
  identityConfirmed: false,
  customerNames: ['Ana', 'Ben', 'Li Wei'],
  conversationCount: 3,
  duplicateCandidates: 0,
};

function drop(...names: string[]) {
  const dataTransfer = new DataTransfer();
  for (const name of names) dataTransfer.items.add(new File(['chat'], name));
  const zone = page.getByRole('button', { name: '选择 TXT / ZIP 文件' }).element();
  zone.dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true }));
}

test('a chat is imported only when everything about it is decided', async () => {
  let current = preview;
  vi.spyOn(window, 'fetch').mockImplementation(async (address, options) => {
    const path = String(address);
    if (path.endsWith('/identity')) {
      current = { ...current, identityConfirmed: true, selfName: 'Li Wei', customerNames: ['Ana', 'Ben'] };
    }
    if (path.endsWith('/mapping')) {
      const decided = JSON.parse(String(options?.body));
      current = { ...current, ...decided, mappingConfirmed: true, duplicateCandidates: 2 };
    }
    return Response.json(current);
  });
  const accounts = [{ id: 'a', name: '北美销售' }] as Account[];
  await render(
    <QueryClientProvider client={queryClient}>
      <HistoryImportModal accounts={accounts} onClose={() => {}} />
    </QueryClientProvider>,
  );

  drop('one.txt', 'two.txt');
  await expect.element(page.getByRole('alert')).toHaveTextContent('一次请选择一个 TXT 或 ZIP');
  drop('chat.txt');
  const confirm = page.getByRole('button', { name: '确认导入' });
  for (const [field, choice] of [
    ['文件中的本人', 'Li Wei'],
    ['本人消息对应客户', 'Ana'],
    ['导入目标会话', 'Ana Souza · b0b0b0b0'],
    ['重复候选处理', '跳过匹配的已有记录'],
  ] as const) {
    await expect.element(confirm).toBeDisabled();
    await page.getByLabelText(field).selectOptions(choice);
  }
  await expect.element(confirm).toBeEnabled();
});
