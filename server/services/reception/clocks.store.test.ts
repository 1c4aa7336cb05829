import { afterAll, expect, onTestFinished, test } from 'vitest';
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
