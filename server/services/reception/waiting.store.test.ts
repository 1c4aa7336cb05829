import { afterAll, beforeEach, expect, test } from 'vitest';
import type { ReceptionOverview } from '../../../shared/reception/reception-records.ts';
import type { Message } from '../../../shared/types.ts';
import { randomPhone } from '../../../test/builders/contacts.ts';
import { buildMessage } from '../../../test/builders/messages.ts';
import { openReception } from '../../../test/builders/reception.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { startModelServer } from '../../../test/stand-ins/model-server.ts';

const database = await testDatabase();
const models = await startModelServer();
afterAll(() => models.close());
beforeEach(() => models.reset());

async function open() {
  const desk = await openReception(database, models, { provider: 'meta' });
  const { ask, conversation, reception, accountId } = desk;
  const overview = async (query = ''): Promise<ReceptionOverview> =>
    (await ask('GET', `/reception${query}`)).body;
  /** Every chat that reception knows, and whether its customer waits for a person. */
  const waiting = async () => (await overview()).states.map(({ isWaiting }) => isWaiting);
  /** A person writes, from the phone or here. */
  async function answer(message: Partial<Message> = {}) {
    const chat = await conversation();
    await reception.manualIntent(accountId, chat.id);
    const sent = { direction: 'outbound', status: 'sent', body: 'We have them in red.' } as const;
    await buildMessage(database, chat, { ...sent, ...message });
  }
  return { ...desk, overview, waiting, answer };
}

test('whoever wrote last waits for a person, and nobody who was answered', async () => {
  const { write, until, approve, waiting, answer, repository, conversation, owner } = await open();
  await write('Do you have lamps?');
  const { id } = await until('review');
  expect(await waiting()).toEqual([true]);
  await approve(id);
  expect(await waiting()).toEqual([false]);

  await write('In red?');
  expect(await waiting()).toEqual([true]);
  for (const action of ['archive', 'hide'] as const) {
    await repository.changeConversationList(owner, (await conversation()).id, action);
    expect(await waiting()).toEqual([false]);
    await write('Hello?');
    expect(await waiting()).toEqual([true]);
  }
  await answer({ status: 'failed' });
  expect(await waiting()).toEqual([true]);
  await answer();
  await write('👍', { type: 'reaction' });
  expect(await waiting()).toEqual([false]);
});

test('who was told that a person will answer waits until one does', async () => {
  const { write, until, approve, waiting, answer } = await open();
  await write('I want a refund');
  expect(await approve((await until('review')).id)).toMatchObject({ body: { status: 'handoff' } });
  expect(await waiting()).toEqual([true]);
  await answer();
  expect(await waiting()).toEqual([false]);
});

test('who was only ever written to by a person does not wait, also where reception is off', async () => {
  const { write, saveSettings, waiting, answer } = await open();
  await saveSettings({ enabled: false });
  await write('Hello');
  await answer();
  expect(await waiting()).toEqual([false]);
});

test('an open chat is told of itself alone', async () => {
  const { write, until, overview } = await open();
  await write('Hello', { from: randomPhone() });
  await until('review');
  await write('Good morning');
  const own = await until('review');
  const { states, jobs } = await overview(`?conversationId=${own.conversationId}`);
  expect(states).toMatchObject([{ conversationId: own.conversationId, isWaiting: true }]);
  expect(jobs).toMatchObject([{ id: own.id }]);
  expect((await overview()).states).toHaveLength(2);
});

test('once its model service is deleted, reception asks the default one', async () => {
  const { write, until, repository, encryption, owner, settings } = await open();
  const other = await repository.createAiProfile({
    name: 'Other',
    kind: 'openai',
    model: 'm-2',
    baseUrl: models.url,
    ownerUserId: owner,
    apiKeyCipher: encryption.encrypt(owner),
  });
  await repository.deleteAiProfile(owner, settings.providerId ?? '');
  await write('Hello');
  expect(await until('review')).toMatchObject({
    providerId: other.id,
    model: 'm-2',
    handoffAfterSend: false,
  });
});
