/*
 * Runs the auto-chat, call-suggest, training and reception routes end to end against one database,
 * one server core and one model server, which all the tests share. Each test gets its own owner
 * from ownerWithQuestion, changes the settings through the `save` that comes with it, starts a run
 * or a request, and then reads the drafts and the stored outbound messages back. Tests stay apart
 * by owner: answers of the model are filed under the owner's id, and the account, contact and
 * conversation are built anew. Where two actions overlap, a test waits for a visible state in
 * between, so the outcome does not depend on timing.
 */
import { afterAll, expect, test } from 'vitest';
import { defaultReception } from '../../shared/reception/settings-schema.ts';
import { buildAccount } from '../../test/builders/accounts.ts';
import { buildContact } from '../../test/builders/contacts.ts';
import { buildConversation } from '../../test/builders/conversations.ts';
import { buildMessage } from '../../test/builders/messages.ts';
import { serveRoutes } from '../../test/builders/route-server.ts';
import { serverRoutes } from '../../test/builders/server-routes.ts';
import { storedMessages } from '../../test/builders/stored-chats.ts';
import { testDatabase } from '../../test/engines/test-database.ts';
import { startModelServer } from '../../test/stand-ins/model-server.ts';

const database = await testDatabase();
const core = await serverRoutes(database, { allowPrivateAiEndpoints: true, autoChatCache: true });
// Done while the module loads, so the queue is known to the channels before ownerWithQuestion
// connects the first account.
core.channels.setProtection(core.queue);
const models = await startModelServer();
// Both are shared by all tests, so they may close only after the last one. The queue goes first,
// while the model server still runs.
afterAll(async () => {
  await core.queue.close();
  await models.close();
});

/**
 * Taught to each owner as the only example of the profile. The rules engine answers this question
 * with this reply at confidence 0.9, the number that the threshold test turns on.
 */
const warranty = { inbound: 'What is the warranty period?', reply: 'It is covered by our usual warranty.' };

/**
 * Callers pass the owner's id as the API key. The model server files its answers under that key,
 * so one test cannot use up an answer meant for another.
 */
const modelOf = (apiKey: string) => ({ name: 'Models', baseUrl: models.url, apiKey, model: 'm-1' });

/** An owner whose style is known, with a customer who waits for an answer. */
async function ownerWithQuestion(body: string, settings: object = {}) {
  const account = await buildAccount(database, { provider: 'demo' });
  const owner = account.ownerUserId ?? '';
  // A draft leaves at once only through a connected account; the offline test disconnects it again
  // to hold a message back.
  await core.channels.connect(account.id);
  const contact = await buildContact(database, { accountId: account.id, source: 'demo' });
  const conversation = await buildConversation(database, contact);
  await buildMessage(database, conversation, { body });
  const { ask } = await serveRoutes(core.routes, owner);
  const { body: pushed } = await ask('POST', '/training/profiles/import', {
    name: 'Style',
    examples: [warranty],
  });
  // The same start and end hour leaves the day open, and an interval of 0 lets a second reply
  // follow straight after the first. Without both, results would depend on the time at which the
  // tests run.
  const always = { activeHoursStart: 0, activeHoursEnd: 0, minIntervalMinutes: 0 };
  // `more` is spread last, so a test can replace any default, even `enabled` or `profileId`. The
  // response is returned unchecked, because some tests expect a refusal.
  const save = (more: object = {}) =>
    ask('PUT', '/auto-chat/settings', {
      enabled: true,
      mode: 'draft',
      engine: 'rules',
      profileId: pushed.profile.id,
      ...always,
      ...more,
    });
  await save(settings);
  // Reads the store anew on each call and filters by direction only, so a message that failed to
  // leave is in the list too.
  const sent = async () =>
    (await storedMessages(core.repository, conversation.id)).filter(
      ({ direction }) => direction === 'outbound',
    );
  return { ask, save, owner, account, conversation, sent, profileId: pushed.profile.id };
}

test('an unanswered question gets one draft, and two presses of "send" one message', async () => {
  const { ask, sent } = await ownerWithQuestion(warranty.inbound);
  // Each call is a complete run, with nothing kept between calls but what the database and the
  // service hold.
  const run = async () => (await ask('POST', '/auto-chat/run')).body;
  expect(await run()).toMatchObject({ scanned: 1, drafted: 1, sent: 0 });
  // The question still counts as scanned because nobody has answered it, but its pending draft
  // stops a second one. That skip is silent: it is counted, with no entry in `reasons`.
  expect(await run()).toMatchObject({ scanned: 1, drafted: 0, skipped: 1, reasons: [] });
  const [draft] = (await ask('GET', '/auto-chat/drafts?status=pending')).body;
  expect(draft).toMatchObject({ body: warranty.reply, engine: 'rules', confidence: 0.9 });

  const send = () => ask('POST', `/auto-chat/drafts/${draft.id}/send`, { body: 'Two years, Maria.' });
  // Both requests overlap, and one of them may be refused while the other is sending. So only one
  // 200 is required here, and the count of stored messages below is the real proof.
  const answers = await Promise.all([send(), send()]);
  expect(answers.map(({ status }) => status)).toContain(200);
  // A send after the fact is not an error: it answers with the draft as it was sent. `edited` is
  // true because the text differs from the generated reply.
  expect((await send()).body).toMatchObject({ status: 'sent', body: 'Two years, Maria.', edited: true });
  expect((await sent()).map(({ body }) => body)).toEqual(['Two years, Maria.']);
});

test('a text that no database keeps as it is leaves as it was stored', async () => {
  const { ask, sent } = await ownerWithQuestion(warranty.inbound);
  await ask('POST', '/auto-chat/run');
  const [{ id }] = (await ask('GET', '/auto-chat/drafts')).body;
  const send = (body: string) => ask('POST', `/auto-chat/drafts/${id}/send`, { body });
  // Nothing is left of this text once the NUL is taken out, so it is refused. The draft stays
  // open, which the next send relies on.
  expect((await send('\0')).body.code).toBe('AUTO_CHAT_DRAFT_EMPTY');
  expect(await send('Two\0 years \ud83d!')).toMatchObject({ status: 200, body: { status: 'sent' } });
  expect((await sent()).map(({ body }) => body)).toEqual(['Two years \ufffd!']);
});

test('a draft that is dismissed while its account is offline never leaves', async () => {
  const { ask, sent, account, conversation } = await ownerWithQuestion(warranty.inbound);
  await ask('POST', '/auto-chat/run');
  const [{ id }] = (await ask('GET', '/auto-chat/drafts')).body;
  await core.channels.disconnect(account.id);
  // Not awaited, since the answer comes only once the message has left or was cancelled, and the
  // account is offline.
  const sending = ask('POST', `/auto-chat/drafts/${id}/send`);
  // The dismissal must find the message in the queue. Without this wait it could come first, and
  // there would be nothing to cancel.
  await expect.poll(() => core.queue.hasPendingSend(conversation.id)).toBe(true);
  await ask('POST', `/auto-chat/drafts/${id}/dismiss`);
  // Connecting again is what would release a waiting message, so only after this step does the
  // test show that the cancelled one stays behind.
  await core.channels.connect(account.id);
  expect(await sending).toMatchObject({ status: 409, body: { code: 'RECEPTION_CANCELLED' } });
  expect((await ask('GET', '/auto-chat/drafts')).body).toMatchObject([{ status: 'dismissed' }]);
  // The cancelled message is kept as an outbound record with status `failed`; it is not removed
  // from the chat.
  expect(await sent()).toMatchObject([{ status: 'failed' }]);
});

// A reason means that one draft is stored to tell people why; `undefined` means no draft at all.
// The first row also shows that case does not matter, as "REFUND" meets the keyword "refund",
// which no setting of this test supplies.
test.each([
  ['I want a REFUND now', {}, '命中升级关键词「refund」，已交给人工处理'],
  ['Hello', { profileId: null, mode: 'off', enabled: false }, undefined],
  ['[图片]', {}, undefined],
])('"%s" with %j is left to people', async (body, settings, reason) => {
  const { ask } = await ownerWithQuestion(body, settings);
  await ask('POST', '/auto-chat/run');
  const drafts = (await ask('GET', '/auto-chat/drafts')).body;
  expect(drafts.map((draft: { reason: string }) => draft.reason)).toEqual(reason ? [reason] : []);
});

test('a reply leaves by itself only when it is as sure as the owner wants it, at most as often as allowed', async () => {
  // The threshold is inclusive: a reply at 0.9 passes 0.9 and leaves by itself, while 0.91 further
  // down turns the same reply into a draft.
  const auto = { mode: 'auto', confidenceThreshold: 0.9, dailyLimit: 1 };
  const { ask, sent, conversation } = await ownerWithQuestion(warranty.inbound, auto);
  expect((await ask('POST', '/auto-chat/run')).body).toMatchObject({ sent: 1 });
  expect((await sent()).map(({ body }) => body)).toEqual([warranty.reply]);
  // The first question is answered by now, so a new one is needed before the daily limit can come
  // into play.
  await buildMessage(database, conversation, { body: warranty.inbound });
  expect((await ask('POST', '/auto-chat/run')).body.reasons).toEqual(['Maria：已达今日自动发送上限 1 条']);

  // A second owner starts with an unused daily limit, so only the higher threshold can hold this
  // reply back.
  const unsure = await ownerWithQuestion(warranty.inbound, { ...auto, confidenceThreshold: 0.91 });
  expect((await unsure.ask('POST', '/auto-chat/run')).body).toMatchObject({ drafted: 1, sent: 0 });
  expect(await unsure.sent()).toEqual([]);
});

test('a model that fails leaves a stored answer, which only a person may send', async () => {
  const { ask, save, owner, account } = await ownerWithQuestion(warranty.inbound);
  const { body: provider } = await ask('POST', '/ai/providers', modelOf(owner));
  // Saved with mode `auto`, yet the run below reports `sent: 0`: the stored answer that replaces a
  // failed one waits as a draft.
  const saved = await save({ engine: 'ai', providerId: provider.id, mode: 'auto' });
  expect(saved.body).toMatchObject({ engine: 'ai', providerId: provider.id });
  // Must be set before the run, as the model is called within it. The status 500 returns in the
  // draft's reason, after the note that a template took over.
  models.answer({ status: 500 }, { key: owner });
  expect((await ask('POST', '/auto-chat/run')).body).toMatchObject({ drafted: 1, sent: 0 });
  const [draft] = (await ask('GET', '/auto-chat/drafts')).body;
  expect(draft).toMatchObject({ body: warranty.reply, error: draft.reason });
  expect(draft.reason).toBe('AI 生成失败已降级为模板回复（AI request failed (500)）');

  // Compose and call-suggest work on the messages in the request, not on a stored chat, and they
  // leave no draft behind.
  const chat = [{ direction: 'inbound', body: warranty.inbound }];
  const answer = { reply: 'Happy to help!', replyZh: '很高兴帮忙！', confidence: 0.8, language: 'en' };
  models.answer({ content: answer }, { key: owner });
  const composed = await ask('POST', '/auto-chat/compose', { messages: chat, accountId: account.id });
  expect(composed.body).toMatchObject({
    ...answer,
    action: 'reply',
    engine: 'ai',
    model: 'm-1',
    blocked: false,
  });
  const options = ['Sure!', 'Which size do you need?'].map((reply) => ({ reply }));
  models.answer({ content: { options } }, { key: owner });
  const suggested = await ask('POST', '/call-suggest', { messages: chat });
  expect(suggested.body).toMatchObject({ ok: true, engine: 'ai', dropped: 0, options });
  // The engine named in the request wins over the saved `ai`, so no model answer has to be
  // prepared for this call.
  const quick = await ask('POST', '/call-suggest', { messages: chat, engine: 'rules' });
  expect(quick.body).toMatchObject({ ok: true, quick: true, options: [{ reply: warranty.reply }] });
  // 1e30 is more than a safe integer; the route lowers it before it reaches the database. The
  // single row is the draft of the run above.
  expect((await ask('GET', '/auto-chat/drafts?limit=1e30')).body).toHaveLength(1);
});

test('a chat that is deleted while the model writes gets no draft, and holds nobody up', async () => {
  const { ask, save, owner, conversation } = await ownerWithQuestion(warranty.inbound);
  const { body: provider } = await ask('POST', '/ai/providers', modelOf(owner));
  await save({ engine: 'ai', providerId: provider.id });
  // Holds the model's answer back until the test resolves it, so the deletion falls in the middle
  // of the writing.
  const reply = Promise.withResolvers<object>();
  models.answer(reply.promise, { key: owner });
  const run = ask('POST', '/auto-chat/run');
  // Waits until the model has been asked. From here on the run has read the chat and hangs on the
  // answer.
  await models.nextCall({ key: owner });
  // A conversation that is still in the list cannot be deleted, so it is hidden first.
  await ask('PATCH', `/conversations/${conversation.id}/list`, { action: 'hide' });
  // Answered while the run still waits for the model, which shows that the run does not block the
  // deletion.
  expect(await ask('DELETE', `/conversations/${conversation.id}`)).toMatchObject({ status: 204 });
  reply.resolve({ content: { reply: 'Two years.', confidence: 0.8 } });
  // The late answer finds no conversation any more. The run counts that as a skip and still ends
  // with 200.
  expect(await run).toMatchObject({ status: 200, body: { scanned: 1, skipped: 1 } });
});

test('auto-chat needs a style to write in', async () => {
  const { ask, save } = await ownerWithQuestion('Hello');
  // Each call is refused for one changed field; the other fields are the defaults of `save`, which
  // are accepted.
  const codeOf = async (settings: object) => (await save(settings)).body.code;
  expect(await codeOf({ engine: 'ai' })).toBe('AI_PROVIDER_REQUIRED');
  expect(await codeOf({ engine: 'cli' })).toBe('CLI_ENGINE_UNAVAILABLE');
  expect(await codeOf({ timezone: 'Mars/Base' })).toBe('INVALID_REQUEST');
  // `save` asks for mode `draft`, but settings that are not enabled come back with mode `off`.
  expect((await save({ enabled: false })).body).toMatchObject({ mode: 'off', guardrails: [] });
  expect((await ask('GET', '/auto-chat/settings')).body.guardrails).toHaveLength(5);
  // A run for an owner who has auto-chat switched off is not an error; it answers normally and
  // gives the reason.
  expect((await ask('POST', '/auto-chat/run')).body.reasons).toEqual(['自动聊未启用']);
});

test('a message that comes in gets a draft by itself, until AI reception answers in its place', async () => {
  const { ask, save, owner, account } = await ownerWithQuestion('Hello');
  const customer = { accountId: account.id, displayName: 'Ben', phone: '+4915112345678' };
  await ask('POST', '/demo/inbound', { ...customer, body: warranty.inbound });
  const drafts = async () => (await ask('GET', '/auto-chat/drafts')).body;
  // The draft is made in the background after the inbound request, hence the polling. Exactly one
  // entry is expected, so the older "Hello" of the other customer gets none.
  await expect.poll(drafts).toMatchObject([{ contactName: 'Ben', status: 'pending', body: warranty.reply }]);

  const { body: provider } = await ask('POST', '/ai/providers', modelOf(owner));
  // `revision` and `enabledAt` are taken out of the defaults; what remains is sent as the new
  // settings.
  const { revision: _, enabledAt: _at, ...reception } = defaultReception();
  const choices = { providerId: provider.id, accountIds: [account.id], companyInfo: 'We sell bolts.' };
  const saved = await ask('PUT', '/reception/settings', { ...reception, ...choices, enabled: true });
  expect(saved.status).toBe(200);
  // Turning reception on switches auto-chat off by itself, and the next line shows that it cannot
  // be turned on again beside it.
  expect((await ask('GET', '/auto-chat/settings')).body).toMatchObject({ enabled: false, mode: 'off' });
  expect(await save()).toMatchObject({ status: 409, body: { code: 'RECEPTION_EXCLUSIVE' } });
});

test('a chat that is opened again gets a new reply, and the reason why the CRM tells nothing', async () => {
  const { ask, save, owner } = await ownerWithQuestion('Hello');
  const { body: provider } = await ask('POST', '/ai/providers', modelOf(owner));
  await save({ engine: 'ai', providerId: provider.id });
  const messages = [{ direction: 'inbound', body: 'Do you have a showroom?' }];
  const compose = async () => (await ask('POST', '/auto-chat/compose', { messages })).body;
  // Answers under one key are used in the order they were given: the first compose gets the reply,
  // the second the 500. If the second compose reused the first reply, it would not come out
  // blocked.
  models.answer({ content: { reply: 'Yes, we do.', confidence: 0.8 } }, { key: owner });
  models.answer({ status: 500 }, { key: owner });
  // Missing CRM access does not stop a reply; the error is only listed in its evidence.
  const errors = ['CRM 签名密钥未配置（CRM_JWT_SECRET）'];
  expect(await compose()).toMatchObject({ reply: 'Yes, we do.', evidence: { crm: { errors } } });
  // The only example is about the warranty, so nothing stored fits the showroom question and the
  // failed model leaves an empty, blocked reply.
  expect(await compose()).toMatchObject({ reply: '', blocked: true });
});

// The customer's message carries an English text and a Chinese one. The first row forbids the
// subject in English, the second in Chinese, and each must be found in its own text.
test.each([
  ['lifetime guarantee', '终身保证怎么算'],
  ['终身保证', undefined],
])('the forbidden subject "%s" stops a reply in either language of the chat', async (question, known) => {
  const { ask } = await ownerWithQuestion('Hello');
  const add = (entry: object) => ask('POST', '/training/library', entry);
  await add({ kind: 'forbidden', question, answer: 'guaranteed for life' });
  // In the first row an ordinary entry fits the Chinese text as well. The forbidden one has to win
  // over it.
  if (known) await add({ kind: 'qa', question: known, answer: '请看合同' });
  const asked = { body: 'Do you give a lifetime guarantee?', zh: '你们提供终身保证吗' };
  const { body } = await ask('POST', '/auto-chat/compose', {
    messages: [{ direction: 'inbound', ...asked }],
  });
  // Quotes the library entry as it was taught, not the words of the customer.
  const reason = `训练库禁用场景「${question}」命中，已转人工处理`;
  expect(body).toMatchObject({ action: 'skip', blocked: true, reason });
});
