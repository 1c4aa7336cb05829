import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { Conversation } from '../../shared/types.ts';
import { type Shell, ShellContext } from '../shell/shell-context.ts';
import { useChatSelection } from './use-chat-selection.ts';

const chats = ['ana', 'ben'].map((id) => ({ id, accountId: 'a', nextAction: '' }) as Conversation);

function Selection() {
  const { open, choice } = useChatSelection(chats);
  return <p>{`${open?.id}: ${choice ? 'type on' : 'look'}`}</p>;
}

function requested(conversationId?: string) {
  const shell = { request: { conversationId }, settleRequest() {}, conversationShown() {} };
  return (
    <ShellContext value={shell as Partial<Shell> as Shell}>
      <Selection />
      <textarea aria-label="message" />
    </ShellContext>
  );
}

test('a chat takes the typing only if it was asked for, and not while the user types elsewhere', async () => {
  const { rerender, getByText } = await render(requested());
  await expect.element(getByText('ana: look')).toBeVisible();
  await rerender(requested('ana'));
  await expect.element(getByText('ana: type on')).toBeVisible();

  // The answer to an earlier press can come this late.
  page.getByLabelText('message').element().focus();
  await rerender(requested('ben'));
  await expect.element(getByText('ben: look')).toBeVisible();
});
