import { afterAll, beforeEach, expect, test } from 'vitest';
import type { Message } from '../../../shared/types.ts';
import { randomPhone } from '../../../test/builders/contacts.ts';
import { openReception } from '../../../test/builders/reception.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { startModelServer } from '../../../test/stand-ins/model-server.ts';
import { aiDraftRepository } from '../../db/ai-drafts/ai-draft-repository.ts';

const database = await testDatabase();
const models = await startModelServer();
afterAll(() => models.close());
beforeEach(() => models.reset());

const open = () => openReception(database, models, { provider: 'meta' });
type Desk = Awaited<ReturnType<typeof open>>;

async function summarize({ owner, conversation }: Desk) {
  const drafts = aiDraftRepository(database);
  const { id } = await conversation();
  const messages = await drafts.recent(owner, id);
  await drafts.saveSummary(owner, id, { messages, summary: '客户问灯具', merged: [] });
}

/** What may happen at any moment, and after which of them the reply has to be written anew. */
test.each<[name: string, interrupt: (desk: Desk) => Promise<unknown>, voids: ('written' | 'read')[]]>([
  ['the summary of a draft', summarize, []],
  ['a thumb up', ({ write }) => write('👍', { type: 'reaction' }), []],
  ['a saved product', ({ addProduct }) => addProduct({ model: 'L-9' }), ['written', 'read']],
  [
    'refused settings',
    ({ saveSettings }) => expect(saveSettings({ providerId: null })).rejects.toThrow('请先选择'),
    ['written'],
  ],
])('%s leaves no customer without an answer', async (_name, interrupt, voids) => {
  const desk = await open();
  const { write, approve, graph, clock, jobs } = desk;
  const review = async () => {
    await clock.until(async () => (await jobs())[0]?.status === 'review', 60_000);
    return (await jobs())[0]?.id ?? '';
  };
  const reply = Promise.withResolvers<object>();
  models.answer(reply.promise);
  const question = await write('Do you have lamps?');
  await clock.during(Promise.resolve(models.nextCall()));
  await interrupt(desk);
  reply.resolve({});
  const id = await review();
  expect(models.calls()).toHaveLength(voids.includes('written') ? 2 : 1);

  await interrupt(desk);
  if (voids.includes('read')) {
    const refusal = { status: 409, body: { error: expect.stringContaining('重新准备') } };
    expect(await approve(id)).toMatchObject(refusal);
    await review();
  }
  expect(await approve(id)).toMatchObject({ status: 200, body: { status: 'sent' } });
  expect(graph.messages).toHaveLength(1);
  expect(await jobs()).toMatchObject([{ messageIds: [question.id] }]);
});

test('a reply that is outdated right before it leaves is written anew, and then it can leave', async () => {
  const { write, until, approve, graph, channels, reception, addProduct, messages } = await open();
  const say = (reply: string) =>
    models.answer({ content: { action: 'reply', reply, summary: '客户问灯具' } });
  say('Which lamp?');
  await write('Hello');
  const { id } = await until('review');
  channels.setReception({
    manualIntent: (...chat) => reception.manualIntent(...chat),
    legacyAllowed: (accountId) => reception.legacyAllowed(accountId),
    async receptionGuard(command, preflight) {
      if (!preflight) await addProduct({ model: 'L-9' });
      return reception.receptionGuard(command, preflight);
    },
  });
  expect(await approve(id)).toMatchObject({ status: 409 });
  channels.setReception(reception);
  say('Do you need the L-9?');
  await until('review');
  expect(await approve(id)).toMatchObject({ status: 200, body: { status: 'sent' } });
  expect(graph.messages).toMatchObject([{ text: { body: 'Do you need the L-9?' } }]);
  const said = (await messages()).map(({ body, status }) => [body, status]);
  expect(said.slice(1)).toEqual([
    ['Which lamp?', 'failed'],
    ['Do you need the L-9?', 'accepted'],
  ]);
});

test('a product is found by what the message was translated into, and a later translation outdates no reply', async () => {
  const { write, until, approve, addProduct, repository, settings } = await open();
  for (let index = 0; index < 21; index++) await addProduct({ model: `A-${index}` });
  const kettle = await addProduct({ model: 'Z-1', name: '电热水壶' });
  async function translate({ id: messageId }: Message) {
    const { id } = await repository.createPendingTranslation({
      messageId,
      sourceLanguage: 'es',
      targetLanguage: 'zh-CN',
      profileId: settings.providerId ?? '',
      model: 'm-1',
      trigger: 'automatic',
    });
    await repository.claimTranslation(id, 'attempt', false);
    await repository.completeTranslation(id, '有水壶吗？', 7, 'attempt');
  }
  await translate(await write('¿Tienen hervidores?'));
  const { id } = await until('review');
  expect(models.calls({ textIncludes: kettle.id })).toHaveLength(1);
  expect(await approve(id)).toMatchObject({ status: 200 });

  const late = await write('¿Tienen hervidores?', { from: randomPhone() });
  const job = await until('review');
  expect(models.calls({ textIncludes: kettle.id })).toHaveLength(1);
  await translate(late);
  expect(await approve(job.id)).toMatchObject({ status: 200, body: { status: 'sent' } });
});

test('whose reply is lost to new settings or to a restart waits for a person', async () => {
  const { write, until, saveSettings, state, reception, owner, conversation, jobs, start } = await open();
  const left = { paused: false, needsHuman: true, reason: '客户仍在等待回复，请人工处理' };
  await write('Hello');
  await until('review');
  await saveSettings();
  expect(await state()).toMatchObject(left);

  await reception.setPaused(owner, (await conversation()).id, false);
  await write('Hello again');
  await expect.poll(async () => (await jobs())[0]?.status).toBe('waiting');
  const next = await start();
  expect(await state()).toMatchObject(left);
  await next.stop?.();
});

test.each([400, 429])(
  'a reply that Meta refuses with %i has failed, and nobody doubts it',
  async (status) => {
    const { write, until, approve, graph, messages, state } = await open();
    await write('Hello');
    const job = await until('review');
    graph.answer = ({ resource }) => (resource.endsWith('/messages') ? { status } : undefined);
    expect(await approve(job.id)).toMatchObject({ status: 422 });
    expect((await messages()).at(-1)).toMatchObject({ direction: 'outbound', status: 'failed' });
    expect(await until('failed')).toMatchObject({ reason: '确认发送未完成' });
    expect(await state()).toMatchObject({ paused: true, reason: '确认发送未完成' });
  },
);
