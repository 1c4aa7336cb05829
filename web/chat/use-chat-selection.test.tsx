import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { Conversation } from '../../shared/types.ts';
import { type Shell, ShellContext } from '../shell/shell-context.ts';
import { useChatSelection } from './use-chat-selection.ts';

const chat = (id: string) => ({ id, accountId: 'a', nextAction: '' }) as Conversation;
const ana = chat('ana');
const ben = chat('ben');

function Selection({ chats }: { chats: Conversation[] }) {
  const { open, choice } = useChatSelection(chats);
  return <p>{`${open?.id}: ${choice ? 'type on' : 'look'}`}</p>;
}

function requested(conversationId?: string, chats = [ana, ben]) {
  const shell = { request: { conversationId }, settleRequest() {}, conversationShown() {} };
  return (
    <ShellContext value={shell as Partial<Shell> as Shell}>
      <Selection chats={chats} />
      <textarea aria-label="message" />
    </ShellContext>
  );
}

test('a chat takes the typing only if it was asked for, and not while the user types elsewhere', async () => {
  const { rerender, getByText } = await render(requested());
  await expect.element(getByText('ana: look')).toBeVisible();
  await rerender(requested('ana'));
  await expect.element(getByText('ana: type on')).toBeVisible();

  // Another account, and back.
  for (const chats of [[ben], [ana]]) await rerender(requested(undefined, chats));
  await expect.element(getByText('ana: look')).toBeVisible();

  // The answer to an earlier press can come this late.
  page.getByLabelText('message').element().focus();
  await rerender(requested('ben'));
  await expect.element(getByText('ben: look')).toBeVisible();
});
