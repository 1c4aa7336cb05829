import { randomUUID } from 'node:crypto';
import { afterAll, beforeEach, expect, test } from 'vitest';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { randomPhone } from '../../../test/builders/contacts.ts';
import { buildMessage } from '../../../test/builders/messages.ts';
import { openReception } from '../../../test/builders/reception.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { BreakableDatabase } from '../../../test/stand-ins/breakable-database.ts';
import { startModelServer } from '../../../test/stand-ins/model-server.ts';

const database = await testDatabase();
const models = await startModelServer();
afterAll(() => models.close());
beforeEach(() => models.reset());

/** Replies to these customers wait for a person, on one of two numbers; the other one is a demo. */
async function openWithWaiting(customers: number) {
  const desk = await openReception(database, models, { provider: 'meta' });
  const { owner, write, until, ask, channels, saveSettings, accountId, demo, removal, repository } = desk;
  const other = await buildAccount(database, { provider: 'demo', ownerUserId: owner });
  await channels.connect(other.id);
  await saveSettings({ accountIds: [accountId, other.id] });
  const waiting: { jobId: string; chatId: string; from: string }[] = [];
  for (let index = 0; index < customers; index++) {
    const from = randomPhone();
    const { conversationId: chatId } = await write('Hello', { from });
    waiting.push({ jobId: (await until('review')).id, chatId, from });
  }
  const reception = async () => (await ask('GET', '/reception')).body;
  return {
    ...desk,
    waiting,
    reception,
    /** Those who wait for a person, by their chat. */
    unanswered: async () => {
      const { states } = await reception();
      return Object.fromEntries(
        states
          .filter(({ needsHuman }: { needsHuman: boolean }) => needsHuman)
          .map(({ conversationId, reason }: Record<string, string>) => [conversationId, reason]),
      );
    },
    /** Another customer gets an answer, on the other number. */
    async answersOthers() {
      const from = { accountId: other.id, phone: randomPhone(), displayName: 'Ana' };
      const { id } = await demo.simulateInbound({ ...from, body: 'Hello' });
      const isAnswered = async () =>
        (await desk.jobs()).some(({ messageIds, status }) => messageIds.includes(id) && status === 'review');
      await desk.clock.until(isAnswered, 60_000);
      expect(await reception()).toMatchObject({ error: '' });
    },
    async remove() {
      const { impactToken } = await removal.preview(owner, accountId);
      const { phone, name } = (await repository.accountOfAnyOwner(accountId)) ?? {};
      const request = { requestId: randomUUID(), confirmation: phone ?? name, impactToken };
      return ask('POST', `/accounts/${accountId}/delete-local`, { ...request, acknowledged: true });
    },
  };
}

test('a deleted chat takes its reply along, and the others are answered as before', async () => {
  const {
    waiting,
    ask,
    store,
    owner,
    approve,
    unanswered,
    channels,
    accountId,
    answersOthers,
    write,
    until,
  } = await openWithWaiting(2);
  const [gone, left] = waiting as [(typeof waiting)[0], (typeof waiting)[0]];
  await ask('PATCH', `/conversations/${gone.chatId}/list`, { action: 'hide' });
  expect(await ask('DELETE', `/conversations/${gone.chatId}`)).toMatchObject({ status: 204 });
  expect(await store.job(owner, gone.jobId)).toMatchObject({ status: 'cancelled', reason: '会话已删除' });
  expect(Object.keys(await unanswered())).toEqual([left.chatId]);
  expect(await approve(gone.jobId)).toMatchObject({ status: 409, body: { code: 'RECEPTION_REVIEW' } });

  await channels.disconnect(accountId);
  await expect.poll(unanswered).toEqual({ [left.chatId]: expect.stringContaining('重新连接') });
  await answersOthers();
  // The customer writes again, and the chat comes back.
  await channels.connect(accountId);
  expect(await write('Still there?', { from: gone.from })).toMatchObject({ conversationId: gone.chatId });
  await until('review');
});

test('an account goes with all its waiting replies, and the others are answered as before', async () => {
  const { remove, jobs, store, owner, reception, answersOthers, accountId } = await openWithWaiting(6);
  expect(await remove()).toMatchObject({ status: 200 });
  expect([await jobs(), await store.states(owner)]).toEqual([[], []]);
  expect((await reception()).settings).toMatchObject({ enabled: true, accountIds: [expect.any(String)] });
  expect((await reception()).settings.accountIds).not.toContain(accountId);
  await answersOthers();
});

test('a refused removal takes nothing from reception', async () => {
  const desk = await openWithWaiting(2);
  const { remove, hooks, waiting, ask, reception, unanswered, write, until, channels, accountId } = desk;
  const [taken, asked] = waiting as [(typeof waiting)[0], (typeof waiting)[0]];
  await ask('PATCH', `/conversations/${taken.chatId}/reception`, { paused: true });
  const { settings } = await reception();
  hooks.beforeAccountRemoval.push(async () => {
    await buildMessage(database, { id: taken.chatId, accountId });
  });
  expect(await remove()).toMatchObject({ status: 409, body: { code: 'ACCOUNT_DELETE_CHANGED' } });
  expect((await reception()).settings).toEqual(settings);
  // Only its login is lost, and the replies that waited are told as after any such loss.
  await expect.poll(unanswered).toEqual({
    [taken.chatId]: '业务员已接管',
    [asked.chatId]: expect.stringContaining('重新连接'),
  });
  await channels.connect(accountId);
  await write('Anybody there?');
  await until('review');
});

test('a failure in one chat is one for a person, and only a store that is away stops all', async () => {
  const connection = new BreakableDatabase(database);
  const { write, until, reception, owner, state } = await openReception(connection, models);
  let failures = 1;
  connection.fails = (statement) => statement.includes('INTO "reception_conversations"') && failures-- > 0;
  await write('Hello');
  await expect.poll(state).toMatchObject({ paused: true, reason: '处理客户来信时出错，请人工回复' });
  await write('Hello', { from: randomPhone() });
  await until('review');

  failures = Number.POSITIVE_INFINITY;
  await write('Hello', { from: randomPhone() });
  const error = async () => (await reception.overview(owner)).error;
  await expect.poll(error).toBe('未能处理实时消息，请检查本地服务');
});
