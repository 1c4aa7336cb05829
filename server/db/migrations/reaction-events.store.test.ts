import { expect, test } from 'vitest';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { buildMessage } from '../../../test/builders/messages.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { reactionEvents } from './versions/60-reaction-events.ts';

const database = await testDatabase();

test('of what customers have said, only their reactions are forgotten', async () => {
  const chat = await buildConversation(database);
  const [asked, liked] = [await buildMessage(database, chat), await buildMessage(database, chat)];
  const reaction = "message_type = 'system', body = '[回应 w1] 👍'";
  await database.query(`UPDATE messages SET ${reaction} WHERE id = $1`, [liked.id]);
  const known = async () => {
    const keys = [asked, liked].map(({ id }) => `inbound:${id}`);
    const { rows } = await database.query(
      'SELECT source_key FROM followup_events WHERE source_key IN ($1, $2)',
      keys,
    );
    return rows.map(({ source_key }) => keys.indexOf(String(source_key))).sort();
  };
  expect(await known()).toEqual([0, 1]);
  await database.transaction((transaction) => reactionEvents.apply(transaction));
  expect(await known()).toEqual([0]);
});
