import { randomUUID } from 'node:crypto';
import { afterAll, expect, onTestFinished, test } from 'vitest';
import { buildMessage } from '../../../test/builders/messages.ts';
import { openReception } from '../../../test/builders/reception.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { startModelServer } from '../../../test/stand-ins/model-server.ts';
import { tellChatTime } from '../../db/chat-time.ts';

const database = await testDatabase();
const models = await startModelServer();
afterAll(() => models.close());

test.each([
  ['fast', -120_000],
  ['slow', 120_000],
])('who writes right after reception was resumed is answered, on a clock that is %s', async (_, aheadMs) => {
  const { write, until, reception, owner, conversation } = await openReception(database, models, {
    provider: 'meta',
  });
  onTestFinished(() => tellChatTime(Date.now()));
  tellChatTime(Date.now() + aheadMs);
  await write('Hello');
  await until('review');
  const { id } = await conversation();
  await reception.setPaused(owner, id, true, 'Lunch');
  await reception.setPaused(owner, id, false, '');
  await write('Are you there?');
  expect((await until('review')).messageIds).toHaveLength(1);
});

test('who writes below what we said on a date a month ahead is answered', async () => {
  const { write, until, conversation, messages } = await openReception(database, models, {
    provider: 'meta',
  });
  await write('Hello');
  await until('review');
  const chat = await conversation();
  const occurredAt = new Date(Date.now() + 30 * 86_400_000).toISOString();
  const ours = { direction: 'outbound', clientMessageId: randomUUID(), status: 'sent' } as const;
  await buildMessage(database, chat, { ...ours, occurredAt, body: 'Good morning' });
  await write('Are they blue?');
  expect((await messages()).map(({ body }) => body)).toEqual(['Hello', 'Good morning', 'Are they blue?']);
  await until('review');
  const { lastMessageAt } = await conversation();
  expect(lastMessageAt).toBe((await messages()).at(-1)?.occurredAt);
});
