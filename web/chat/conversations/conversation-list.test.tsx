import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { Conversation } from '../../../shared/types.ts';
import { ConversationList } from './conversation-list.tsx';

function chats(...numbers: number[]): Conversation[] {
  const texts = { contactName: '', nextAction: '', providerConversationId: '' };
  return numbers.map((n) => ({ ...texts, id: `${n}`, contactName: `Buyer ${n}` }) as Conversation);
}

const hundred = Array.from({ length: 100 }, (_, n) => n);

const shown = (conversations: Conversation[], openId: string, pickedBy = '') => (
  <div style={{ display: 'flex', height: 400, flexDirection: 'column' }}>
    <ConversationList
      conversations={conversations}
      pickedBy={pickedBy}
      openId={openId}
      now={0}
      onPress={() => {}}
      onMenu={() => {}}
    />
  </div>
);

const row = (name: string) => page.getByRole('button', { name, exact: true });

test('the open chat is in sight, and what the user looks for begins with its first row', async () => {
  const { rerender } = await render(shown(chats(...hundred), '80'));
  await expect.element(row('Buyer 80')).toBeInViewport();
  await rerender(shown(chats(...hundred.slice(10)), '80', 'Buyer'));
  await expect.element(row('Buyer 10')).toBeInViewport();
  await rerender(shown(chats(...hundred), '80'));
  await expect.element(row('Buyer 80')).toBeInViewport();
});

test('when the chat with the focus leaves the list, the keys go on from the next one', async () => {
  const { rerender } = await render(shown(chats(1, 2, 3, 4), '1', 'unread'));
  row('Buyer 1').element().focus();
  await userEvent.keyboard('{ArrowDown}');
  await expect.element(row('Buyer 2')).toHaveFocus();
  await rerender(shown(chats(1, 3, 4), '2', 'unread'));
  await expect.element(row('Buyer 3')).toHaveFocus();
  await userEvent.keyboard('{ArrowDown}');
  await expect.element(row('Buyer 4')).toHaveFocus();
  await rerender(shown(chats(1, 3), '4', 'unread'));
  await expect.element(row('Buyer 3')).toHaveFocus();
});

test('a chat that leaves the list while the user looks elsewhere gives the focus to nothing later on', async () => {
  const { rerender } = await render(shown(chats(...hundred), '0', 'unread'));
  const scroller = page.getByRole('list').element().parentElement;
  row('Buyer 3').element().focus();
  scroller?.scrollTo({ top: 4000 });
  await expect.element(row('Buyer 70')).toBeInViewport();
  await rerender(shown(chats(...hundred.filter((n) => n !== 3)), '0', 'unread'));
  scroller?.scrollTo({ top: 0 });
  await expect.element(row('Buyer 4')).toBeInViewport();
  expect(document.activeElement).toBe(document.body);
});
