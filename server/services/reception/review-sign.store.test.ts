import { randomUUID } from 'node:crypto';
import { afterAll, beforeEach, expect, test } from 'vitest';
import type { Message } from '../../../shared/types.ts';
import { randomPhone } from '../../../test/builders/contacts.ts';
import { buildMessage } from '../../../test/builders/messages.ts';
import { openReception } from '../../../test/builders/reception.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { BreakableDatabase } from '../../../test/stand-ins/breakable-database.ts';
import { startModelServer } from '../../../test/stand-ins/model-server.ts';

// What the chat says of a reply, and what can be confirmed there, never part.

const database = await testDatabase();
const models = await startModelServer();
afterAll(() => models.close());
beforeEach(() => models.reset());

const toConfirm = expect.stringContaining('待人工确认发送');
const stillWaits = { paused: false, needsHuman: true, reason: '客户仍在等待回复，请人工处理' };

async function open() {
  const desk = await openReception(database, models);
  const { clock, publish, accountId, repository, channels, conversation, jobs, ask } = desk;
  const setStatus = async (status: 'reconnecting' | 'connected') =>
    publish('account.connection.changed', accountId, await repository.updateAccountStatus(accountId, status));
  /** What is said meanwhile comes with the next connection, and counts as read. */
  async function loseConnection(...said: Pick<Message, 'direction' | 'body'>[]) {
    await setStatus('reconnecting');
    // The reply that was there is taken back by then.
    await expect.poll(async () => (await jobs()).some(({ status }) => status === 'review')).toBe(false);
    await clock.pass(6000);
    const messages = [];
    for (const { direction, body } of said) {
      const status = direction === 'inbound' ? 'delivered' : 'sent';
      messages.push(await buildMessage(database, await conversation(), { direction, body, status }));
    }
    await channels.connect(accountId);
    return messages;
  }
  const overview = async () => (await ask('GET', '/reception')).body;
  return { ...desk, loseConnection, overview };
}

test('a reply can be confirmed however much has happened since', async () => {
  const { write, until, store, overview } = await open();
  await write('Hello');
  const job = await until('review');
  for (let index = 0; index < 101; index++) {
    const place = { id: `live-${randomUUID()}`, conversationId: randomUUID() };
    await store.saveJob({ ...job, ...place, status: 'sent' });
  }
  const { jobs, states } = await overview();
  expect(jobs.filter(({ status }: { status: string }) => status === 'review')).toMatchObject([
    { id: job.id, reply: job.reply, contactName: 'Maria' },
  ]);
  expect(states).toMatchObject([{ contactName: 'Maria', needsHuman: true, reason: toConfirm }]);
});

test('an answer from the phone ends what the chat asked for, whenever it comes to be known', async () => {
  const { write, until, loseConnection, state, publish, accountId, approve, conversation, saveSettings } =
    await open();
  const answer = { direction: 'outbound', body: 'We have them in red.' } as const;
  const asksNothing = { paused: false, needsHuman: false, reason: '' };
  const answerOnPhone = async () =>
    buildMessage(database, await conversation(), { ...answer, status: 'sent' });
  await write('Do you have lamps?');
  await until('review');
  expect(await state()).toMatchObject({ needsHuman: true, reason: toConfirm });
  await loseConnection(answer);
  await until('cancelled');
  expect(await state()).toMatchObject(asksNothing);

  // Whoever confirms in time is promised nothing that never comes.
  await write('And chairs?');
  const { id } = await until('review');
  await answerOnPhone();
  expect(await approve(id)).toMatchObject({ status: 409, body: { error: '回复已过时，禁止确认发送' } });
  expect(await state()).toMatchObject(asksNothing);

  // Only after the reply was prepared again, WhatsApp brings what was said meanwhile.
  await write('And tables?');
  await until('review');
  publish('message.accepted', accountId, await answerOnPhone());
  await until('cancelled');
  expect(await state()).toMatchObject(asksNothing);

  await write('And beds?');
  await until('review');
  await saveSettings();
  expect(await state()).toMatchObject(stillWaits);
  publish('message.accepted', accountId, await answerOnPhone());
  await expect.poll(state).toMatchObject(asksNothing);
});

test('what a customer adds while the connection is lost is answered with the rest', async () => {
  const { write, until, loseConnection, jobs } = await open();
  const { id } = await write('Do you have lamps?');
  await until('review');
  const [more] = await loseConnection({ direction: 'inbound', body: 'Red ones' });
  await until('review');
  expect(await jobs()).toMatchObject([{ status: 'review', messageIds: [id, more?.id], attempt: 1 }]);
});

test('who writes only while the connection is lost waits with a sign, until somebody has answered', async () => {
  const { write, publish, accountId, state, reception, owner, conversation, jobs } = await open();
  async function bring(message: Parameters<typeof buildMessage>[2]) {
    const chat = await conversation();
    const come = { ...message, historical: true, status: 'delivered' } as const;
    publish('message.received', accountId, await buildMessage(database, chat, come));
  }
  await write('Hello');
  const { id } = await conversation();
  await reception.setPaused(owner, id, true);
  await reception.setPaused(owner, id, false);
  const asksNothing = { paused: false, needsHuman: false, reason: '' };
  await bring({ occurredAt: new Date(Date.now() - 60_000).toISOString(), body: 'Before it was resumed' });
  await bring({ body: 'Do you have lamps?' });
  await expect.poll(state).toMatchObject(stillWaits);
  await bring({ direction: 'outbound', body: 'We have them in red.' });
  await expect.poll(state).toMatchObject(asksNothing);
  expect((await jobs()).map(({ status }) => status)).toEqual(['cancelled']);
});

test('who wrote before a chat was handed back, and is heard only after that, waits with a sign', async () => {
  const { write, state, reception, owner, conversation, jobs, store } = await open();
  await write('Hello');
  const chat = await conversation();
  await reception.setPaused(owner, chat.id, true);
  const occurredAt = new Date(Date.now() - 60_000).toISOString();
  const seen = await buildMessage(database, chat, { occurredAt, body: 'Do you have lamps?' });
  await reception.setPaused(owner, chat.id, false);
  await reception.handleLive(seen);
  expect(await state()).toMatchObject({ needsHuman: false });
  await reception.handleLive(await buildMessage(database, chat, { occurredAt, body: 'Red ones' }));
  expect(await state()).toMatchObject(stillWaits);
  expect((await jobs()).map(({ status }) => status)).toEqual(['cancelled']);

  // The same after a loss of the connection, but for what was said before reception was switched on.
  await reception.setPaused(owner, chat.id, false);
  const daysAgo = (days: number) => new Date(Date.now() - days * 86_400_000).toISOString();
  const late = { occurredAt: daysAgo(29), body: 'Or blue ones', historical: true } as const;
  await reception.handleStored(await buildMessage(database, chat, late));
  expect(await state()).toMatchObject({ needsHuman: false });
  await store.saveSettings(owner, { ...(await store.settings(owner)), enabledAt: daysAgo(40) });
  await reception.handleStored(await buildMessage(database, chat, late));
  expect(await state()).toMatchObject(stillWaits);
});

test('a loss of the connection is no failed attempt', async () => {
  const { write, until, loseConnection, clock, addProduct, approve } = await open();
  await write('Hello');
  for (let loss = 0; loss < 4; loss++) {
    const call = Promise.resolve(models.nextCall());
    models.answer({ hang: true });
    await clock.during(call);
    await loseConnection();
  }
  const job = await until('review');
  expect(job).toMatchObject({ attempt: 1 });
  await addProduct({ model: 'L-9' });
  expect(await approve(job.id)).toMatchObject({ body: { error: expect.stringContaining('重新准备') } });
  await until('review');
});

test('a customer is left to the person who confirmed a reply, whenever the program is killed after it left', async () => {
  const connection = new BreakableDatabase(database);
  const desk = await openReception(connection, models, { provider: 'meta' });
  const { write, until, graph, approve, start, reception, owner } = desk;
  const chats: string[] = [];
  let isAnswered = false;
  while (!isAnswered) {
    const { conversationId } = await write('Hello', { from: randomPhone() });
    const { id } = await until('review');
    let left = Number.POSITIVE_INFINITY;
    graph.answer = () => {
      left = chats.length;
      return undefined;
    };
    connection.fails = () => left-- <= 0;
    isAnswered = (await approve(id)).status === 200;
    connection.fails = () => false;
    chats.push(conversationId);
  }
  const next = await start();
  const states = await Promise.all(chats.map((id) => reception.state(owner, id)));
  expect(states.map(({ paused }) => paused)).toEqual(chats.map(() => true));
  await next.stop?.();
});

test('who wrote while the program ended is found at the next start, and no reply is announced that is gone', async () => {
  const { write, reception, hub, start, jobs, owner, store, saveSettings } = await open();
  reception.stop();
  hub.events.removeAllListeners();
  const asked = await write('Hello');
  const answered = await write('Hello', { from: randomPhone() });
  const chat = { id: answered.conversationId, accountId: answered.accountId };
  await buildMessage(database, chat, { direction: 'outbound', status: 'sent' });
  const next = await start();
  expect(await jobs()).toEqual([]);
  expect(await reception.state(owner, asked.conversationId)).toMatchObject(stillWaits);
  const ofAnswered = await reception.state(owner, chat.id);
  expect(ofAnswered).toMatchObject({ needsHuman: false });
  await next.stop?.();

  // Earlier versions stored this with the chat.
  const reason = '待人工确认发送；手机接管尚未通过真实渠道验证';
  await store.saveState(owner, { ...ofAnswered, needsHuman: true, reason });
  await saveSettings({ enabled: false });
  const last = await start();
  expect(await reception.state(owner, chat.id)).toMatchObject({ needsHuman: false, reason: '' });
  await last.stop?.();
});

test('while the program ends, who writes still gets a sign, and no reply is changed that the next start settles', async () => {
  const { write, until, feature, repository, publish, accountId, reception, owner } = await open();
  const { conversationId: id } = await write('Hello');
  await reception.setPaused(owner, id, true);
  await reception.setPaused(owner, id, false);
  const answered = await write('Hello', { from: randomPhone() });
  const job = await until('review');

  await feature.stop?.();
  const account = await repository.updateAccountStatus(accountId, 'logged_out');
  publish('account.connection.changed', accountId, account);
  for (const chat of [answered.conversationId, id]) {
    const late = { body: 'Do you have lamps?', status: 'delivered', historical: true } as const;
    publish('message.received', accountId, await buildMessage(database, { id: chat, accountId }, late));
  }
  await feature.close?.();
  expect(await reception.state(owner, id)).toMatchObject(stillWaits);
  expect(await until('review')).toEqual(job);
});
