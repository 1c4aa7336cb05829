import { QueryClientProvider } from '@tanstack/react-query';
import { afterEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { RetainedSend } from '../../shared/sending/send-queue-status.ts';
import { queryClient } from '../api/query-client.ts';
import { type Shell, ShellContext } from '../shell/shell-context.ts';
import { FailedSendNotice } from './failed-send-notice.tsx';

const send: RetainedSend = {
  id: 'a:1',
  conversationId: 'c',
  accountId: 'a',
  accountName: '北美销售',
  customerName: 'Marisol',
  createdAt: '2025-03-18T00:59:00.000Z',
  messageId: 'm',
  body: 'Proforma tomorrow',
  attachmentName: null,
  state: 'failed',
  canResend: true,
  lockedUntil: null,
  reason: '发送失败，可重试',
};

/** The notice, and what it asks of the server, which answers in turn. */
async function show(given: Partial<RetainedSend>, ...answers: Response[]) {
  const requests: unknown[] = [];
  vi.spyOn(window, 'fetch').mockImplementation(async (_address, options) => {
    if (options?.body) requests.push(JSON.parse(String(options.body)));
    return answers.shift() ?? Response.json({});
  });
  const showConversation = vi.fn();
  await render(
    <QueryClientProvider client={queryClient}>
      <ShellContext value={{ showConversation } as Partial<Shell> as Shell}>
        <FailedSendNotice send={{ ...send, ...given }} />
      </ShellContext>
    </QueryClientProvider>,
  );
  return { requests, showConversation };
}

afterEach(() => {
  vi.restoreAllMocks();
  queryClient.clear();
});

test.each<{ given: Partial<RetainedSend>; actions: string }>([
  { given: { state: 'failed' }, actions: '重试发送 查看聊天与原消息 关闭发送失败提醒' },
  { given: { state: 'failed', canResend: false }, actions: '(重试发送) 查看聊天与原消息 关闭发送失败提醒' },
  { given: { state: 'unknown' }, actions: '标记为已发送 重新发送 查看聊天与原消息' },
  { given: { state: 'unknown', canResend: false }, actions: '标记为已发送 (重新发送) 查看聊天与原消息' },
  { given: { state: 'sent' }, actions: '查看聊天与原消息' },
])('$given offers: $actions', async ({ given, actions }) => {
  await show(given);
  const buttons = page.getByRole('button').elements() as HTMLButtonElement[];
  const offered = buttons.map((button) => {
    const name = button.textContent || button.ariaLabel;
    return button.disabled ? `(${name})` : name;
  });
  expect(offered.join(' ')).toBe(actions);
});

test('a message in doubt is sent again only after a question, and a refusal is told', async () => {
  const refusal = Response.json({ error: '请先连接账号', code: 'ACCOUNT_OFFLINE' }, { status: 409 });
  const { requests } = await show({ state: 'unknown' }, refusal);
  const confirm = vi.spyOn(window, 'confirm').mockReturnValue(false);
  await page.getByText('重新发送').click();
  expect(confirm).toHaveBeenCalledWith(expect.stringMatching(/Proforma tomorrow\n\n.*可能产生重复消息/s));
  expect(requests).toEqual([]);
  confirm.mockReturnValue(true);
  await page.getByText('重新发送').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('请先连接账号');
  expect(requests).toEqual([{ id: 'a:1', action: 'resend' }]);
});

test('a failed message that could still go out is given up only after a question', async () => {
  const { requests } = await show({});
  const confirm = vi.spyOn(window, 'confirm').mockReturnValue(false);
  await page.getByLabelText('关闭发送失败提醒').click();
  expect(requests).toEqual([]);
  confirm.mockReturnValue(true);
  await page.getByLabelText('关闭发送失败提醒').click();
  await expect.poll(() => requests).toEqual([{ id: 'a:1', action: 'dismiss' }]);
});

test('its conversation opens at the message, also when it was removed from the list', async () => {
  const { requests, showConversation } = await show({}, Response.json({ id: 'c', accountId: 'other' }));
  await page.getByText('查看聊天与原消息').click();
  await expect.poll(() => showConversation.mock.calls).toEqual([['other', 'c', 'm']]);
  expect(requests).toEqual([{ action: 'restore' }]);
});
