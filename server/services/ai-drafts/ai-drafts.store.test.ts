import { randomUUID } from 'node:crypto';
import { afterAll, beforeEach, expect, test } from 'vitest';
import { emptyProduct } from '../../../shared/products/product.ts';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { buildContact } from '../../../test/builders/contacts.ts';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { buildMessage } from '../../../test/builders/messages.ts';
import { serveRoutes } from '../../../test/builders/route-server.ts';
import { buildSentQuotation } from '../../../test/builders/sent-quotation.ts';
import { serverRoutes } from '../../../test/builders/server-routes.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { startModelServer } from '../../../test/stand-ins/model-server.ts';
import { holdTimeLimits } from '../../../test/stand-ins/time-limits.ts';
import { aiDraftRepository } from '../../db/ai-drafts/ai-draft-repository.ts';
import { knowledgeRepository } from '../../db/knowledge/knowledge-repository.ts';
import { createProduct } from '../../db/products/product-rows.ts';

const database = await testDatabase();
const models = await startModelServer();
afterAll(() => models.close());
beforeEach(() => models.reset());
const { repository, encryption, routes } = await serverRoutes(database, { allowPrivateAiEndpoints: true });
const drafts = aiDraftRepository(database);

const answer = {
  stage: '询盘',
  stageReason: 'Anna Berg 在询价',
  concern: '价格',
  missing: ['数量'],
  drafts: [
    { tone: 'steady', text: 'Customer, which colour do you need for the A100? 😀', note: '确认' },
    { tone: 'push', text: 'Would you like to see a sample of the A100 first?', note: '推进' },
  ],
  refs: [],
};

/** An owner with a model, and a chat in which a customer has written so many messages. */
async function startChat(messages = 1, displayName = 'Anna Berg') {
  const owner = randomUUID();
  const { id: accountId } = await buildAccount(database, { ownerUserId: owner, provider: 'demo' });
  const contact = await buildContact(database, { accountId, displayName });
  const conversation = await buildConversation(database, contact);
  for (let index = 1; index <= messages; index++) {
    const occurredAt = new Date(Date.UTC(2026, 0, 1, 0, index)).toISOString();
    await buildMessage(database, conversation, {
      body: `Anna Berg here, ${contact.phone}: a price for the A100, please (${index})`,
      sourceLanguage: 'en',
      occurredAt,
    });
  }
  const key = randomUUID();
  await repository.createAiProfile({
    name: 'Ours',
    kind: 'openai',
    model: 'm-1',
    baseUrl: models.url,
    ownerUserId: owner,
    apiKeyCipher: encryption.encrypt(key),
  });
  const { ask, url } = await serveRoutes(routes, owner);
  const path = `/conversations/${conversation.id}/ai-draft`;
  const lastRun = async () => {
    const { rows } = await database.query(
      `SELECT status, error_message FROM conversation_ai_generations WHERE conversation_id = $1
       ORDER BY created_at DESC LIMIT 1`,
      [conversation.id],
    );
    return [rows[0]?.status, rows[0]?.error_message];
  };
  return { owner, accountId, contact, conversation, key, ask, url, path, lastRun };
}

test('a draft comes from products, quotations and knowledge, and is adopted, kept and sent', async () => {
  const { owner, accountId, contact, conversation, key, ask, path } = await startChat();
  await createProduct(database, owner, {
    ...emptyProduct,
    model: 'A100',
    name: 'Lamp',
    leadTime: '15 days',
    exwPrice: 1.23,
    specifications: 'Made for Anna Berg\n底价 4.44',
    specs: { 颜色: '红', 成本: '3.33', 底价: '2.22' },
    tierPrices: [
      { quantity: '500-999', unitPrice: 'USD 5.00' },
      { quantity: '1000+', unitPrice: '33元' },
    ],
  });
  await database.query(
    `INSERT INTO workbench_documents (id, owner_user_id, type, number, revision, root_id, quote_id, contact_id,
       conversation_id, account_id, payload_json, private_json, status, created_at)
     VALUES ($1, $2, 'QUOTATION', 'Q-17', 1, $1, $1, $3, $4, $5, $6, '{"profit":9.99}', 'sent', '2026-01-01')`,
    [
      ...[randomUUID(), owner, contact.id, conversation.id, accountId],
      '{"currency":"USD","validUntil":"","lines":[{"model":"A100","unitPrice":4.8,"quantity":2000,"cost":8.88}]}',
    ],
  );
  // Withdrawn from its chat, perhaps for this very price.
  const lines = [{ model: 'A100', unitPrice: 3.99, quantity: 500 }];
  const withdrawn = await buildSentQuotation(database, owner, conversation, {
    payload: { currency: 'USD', lines },
  });
  const { rows } = await database.query<{ message_id: string }>(
    'SELECT message_id FROM workbench_documents WHERE id = $1',
    [withdrawn],
  );
  await repository.markMessageRevoked(rows[0]?.message_id ?? '');
  const knowledge = knowledgeRepository(database);
  const data = { kind: 'term', term: 'A100 price', termZh: '价格', category: '术语', short: '说明' } as const;
  const source = { author: '', title: '个人编写', url: '' };
  const { id } = await knowledge.create(owner, { data: { ...data, detail: '说明', related: [], source } });

  const [steady, push] = answer.drafts;
  const priced =
    'The A100 is USD 5.00 for 500 pcs. We can also do USD 3.99 for 500 pcs. Shall we send a sample?';
  models.answer({
    content: {
      ...answer,
      drafts: [steady, { ...push, text: priced }],
      refs: [
        { type: 'knowledge', id, label: 'another' },
        { type: 'product', label: 'B200' },
      ],
    },
  });
  const drafted = await ask('POST', path, { trigger: 'manual' });
  expect(drafted).toMatchObject({
    status: 200,
    body: {
      status: 'completed',
      preference: { language: 'en', bilingual: false },
      result: {
        stageReason: '客户 在询价',
        missing: ['数量', expect.any(String)],
        drafts: [
          { text: 'Hello, which colour do you need for the A100?' },
          {
            text: 'The A100 is USD 5.00 for 500 pcs.\nShall we send a sample?\nLet me confirm with our factory and get back to you.',
          },
        ],
        refs: [{ type: 'knowledge', id }],
      },
    },
  });
  const [call] = models.calls({ key });
  expect(call?.userJson).toMatchObject({
    products: [{ specs: { 颜色: '红' }, tierPrices: [{}, { unitPrice: '33元' }], leadTime: '15 days' }],
    quotes: [{ status: 'void' }, { number: 'Q-17', status: 'sent', lines: [{ unitPrice: 4.8 }] }],
  });
  for (const secret of ['Anna', 'Berg', contact.phone, '1.23', '2.22', '3.33', '4.44', '8.88', '9.99']) {
    expect(call?.userText).not.toContain(secret);
  }

  const { runId, result } = drafted.body;
  const send = (clientMessageId: string) =>
    ask('POST', `/conversations/${conversation.id}/messages`, {
      accountId,
      clientMessageId,
      body: 'Hello',
      aiDraftRunId: runId,
    });
  expect(await send('before-insertion')).toMatchObject({
    status: 409,
    body: { code: 'AI_DRAFT_SOURCE_INVALID' },
  });
  const insert = (text: string) => ask('POST', `${path}/${runId}/insert`, { text, captureId: randomUUID() });
  expect(await insert('Something else')).toMatchObject({ body: { code: 'AI_DRAFT_CONTENT_CHANGED' } });
  expect(await insert(`EN: ${result.drafts[1].text}`)).toMatchObject({
    status: 200,
    body: { capture: { merged: false } },
  });
  const sent = await buildMessage(database, conversation, { direction: 'outbound', status: 'sent' });
  await drafts.attach(owner, conversation.id, runId, sent.id);
  expect((await repository.messageOfAnyOwner(sent.id))?.draftSource).toBe('ai');
  expect((await ask('GET', '/ai/draft-stats')).body).toMatchObject({
    generated: 1,
    adopted: 1,
    adoptionRate: 100,
  });
  // The conversation has moved on: the suggestion goes, what was done with it stays.
  expect((await ask('GET', path)).body).toMatchObject({ status: 'cancelled', result: null });
  await drafts.validRun(owner, conversation.id, runId);
});

test('of a customer whose name holds words of the trade, a model reads question and products in full', async () => {
  const { owner, key, ask, path } = await startChat(7, 'Ahmed A100 Price');
  await createProduct(database, owner, { ...emptyProduct, model: 'A100', name: 'Lamp' });
  models.answer(
    { content: { ...answer, missing: ['A100 的数量', 'A100 的颜色'] } },
    { key, feature: 'draft' },
  );
  const { result } = (await ask('POST', path, {})).body;
  const [summary, draft] = models.calls({ key });
  expect(summary?.userText).toContain('a price for the A100, please (1)');
  expect(draft?.userText).toContain('a price for the A100, please (7)');
  expect(draft?.userJson).toMatchObject({ products: [{ model: 'A100' }] });
  expect(result).toMatchObject({
    missing: ['A100 的数量', 'A100 的颜色'],
    drafts: [{ text: 'Hello, which colour do you need for the A100?' }, answer.drafts[1]],
  });
});

test.each([
  [
    'without its second draft',
    { content: { ...answer, drafts: [answer.drafts[0]] } },
    502,
    'AI_DRAFT_FORMAT',
  ],
  ['with a stage of its own', { content: { ...answer, stage: '成交' } }, 502, 'AI_DRAFT_FORMAT'],
  ['with chatter around it', { content: `Sure! ${JSON.stringify(answer)}` }, 502, 'AI_RESPONSE_JSON'],
  ['cut off', { finish: 'length' }, 502, 'AI_DRAFT_RESPONSE'],
  ['refused for its key', { status: 401 }, 502, 'AI_DRAFT_UPSTREAM'],
  ['refused for too many', { status: 429 }, 429, 'AI_DRAFT_UPSTREAM'],
  ['redirected', { redirect: '/elsewhere' }, 502, 'AI_DRAFT_RESPONSE'],
])('an answer %s makes no draft', async (_, reply, status, code) => {
  const { key, ask, path, lastRun } = await startChat();
  models.answer(reply, { key });
  const refused = await ask('POST', path, {});
  expect(refused).toMatchObject({ status, body: { code } });
  expect(await lastRun()).toEqual(['failed', refused.body.error]);
  expect((await ask('GET', path)).body).toMatchObject({ status: 'failed', result: null });
});

/** Either the page's next look at the chat ends the run, or the run itself notices. */
const stale = expect.stringMatching(/^(消息或语言偏好已变化，请重新生成|已取消生成)$/);
test.each([
  ['a cancel', 'AI_DRAFT_CANCELLED', ['cancelled', null]],
  ['a new message', 'AI_DRAFT_CANCELLED', ['cancelled', '已取消生成']],
  ['another language', 'AI_DRAFT_CANCELLED', ['cancelled', stale]],
  ['the time limit', 'AI_DRAFT_TIMEOUT', ['failed', expect.stringContaining('卡在模型调用')]],
  ['a closed page', null, ['cancelled', '已取消生成']],
])('%s ends a generation, and its run has one ending', async (cause, code, ending) => {
  const chat = await startChat();
  const { key, ask, url, path, conversation, lastRun } = chat;
  const endTime = holdTimeLimits();
  models.answer({ hang: true }, { key });
  const page = new AbortController();
  const post = { method: 'POST', headers: { 'content-type': 'application/json' }, body: '{}' };
  const generation = fetch(url + path, { ...post, signal: page.signal }).then(
    (response) => response.json(),
    () => ({ code: null }),
  );
  const call = await models.nextCall({ key });
  expect(await ask('POST', path, {})).toMatchObject({ status: 409, body: { code: 'AI_DRAFT_BUSY' } });

  if (cause === 'a cancel') await ask('POST', `${path}/cancel`);
  if (cause === 'a new message') await buildMessage(database, conversation);
  if (cause === 'another language') {
    await ask('PATCH', `${path}/preferences`, { language: 'es', bilingual: false });
  }
  if (cause === 'the time limit') endTime();
  if (cause === 'a closed page') page.abort();

  expect(await generation).toMatchObject({ code });
  await expect.poll(() => call.abandonedAt).not.toBeNull();
  await expect.poll(lastRun).toEqual(ending);
  // The next one is free to begin.
  expect(await ask('POST', path, {})).toMatchObject({ status: 200, body: { status: 'completed' } });
});

test('a cancel, a timeout and a completion at the same moment leave one ending', async () => {
  const { owner, conversation, lastRun } = await startChat();
  const { id } = conversation;
  for (let round = 0; round < 5; round++) {
    const run = (await drafts.claim(owner, id, 'manual')) ?? '';
    const result = { ...answer, stageReason: String(round) } as never;
    const done = { result, elapsedMs: 1, tokens: { prompt: 1, completion: 1 } };
    const [completion] = await Promise.allSettled([
      drafts.complete(owner, id, run, done),
      drafts.finish(owner, id, run, 'failed', 'late'),
      drafts.cancel(owner, id),
    ]);
    const { status, runId, result: shown } = await drafts.state(owner, id);
    expect((await lastRun())[0]).toBe(status);
    expect(runId).toBe(run);
    expect([status === 'completed', shown?.stageReason === String(round)]).toEqual(
      Array(2).fill(completion.status === 'fulfilled'),
    );
  }
});

test('older messages come down to two short blocks at most, twenty at a time', async () => {
  const { key, owner, conversation, ask, path } = await startChat(53);
  await ask('POST', path, {});
  const counts = models
    .calls({ key, feature: 'summary' })
    .map(({ userJson }) => (userJson as { messages: unknown[] }).messages.length);
  expect(counts).toEqual([20, 20, 7]);
  expect((await drafts.summaries(owner, conversation.id)).map((block) => block.message_count)).toEqual([47]);
});

test('the customer is answered in the language of their last message, until the user picks another', async () => {
  const { conversation, ask, path } = await startChat(0);
  const language = async () => (await ask('GET', path)).body.preference.language;
  const write = (sourceLanguage: string | null, direction: 'inbound' | 'outbound' = 'inbound') =>
    buildMessage(database, conversation, { sourceLanguage, direction });
  expect(await language()).toBe('en');
  await write('pt-BR');
  for (let reply = 0; reply < 10; reply++) await write(null, 'outbound');
  expect(await language()).toBe('pt');
  await ask('PATCH', `${path}/preferences`, { language: 'pt', bilingual: true });
  await write('nl');
  await write('zh-TW');
  expect(await language()).toBe('zh-CN');
  await ask('PATCH', `${path}/preferences`, { language: 'fr', bilingual: false });
  expect(await language()).toBe('fr');
});

test('a run whose process has stopped is given up after a minute', async () => {
  const { owner, conversation, ask, path, lastRun } = await startChat();
  const ago = (seconds: number) => new Date(Date.now() - seconds * 1000).toISOString();
  const age = async (seconds: number) => {
    await database.query('UPDATE conversation_ai_state SET updated_at = $2 WHERE conversation_id = $1', [
      conversation.id,
      ago(seconds),
    ]);
    await database.query(
      `UPDATE conversation_ai_generations SET created_at = $2 WHERE conversation_id = $1 AND status = 'running'`,
      [conversation.id, ago(seconds)],
    );
  };
  await drafts.claim(owner, conversation.id, 'manual');
  expect((await ask('GET', path)).body.status).toBe('running');
  await age(61);
  expect((await ask('GET', path)).body).toMatchObject({
    status: 'failed',
    error: '上次生成未完成，请重试',
  });
  await drafts.claim(owner, conversation.id, 'manual');
  await age(61);
  expect(await drafts.claim(owner, conversation.id, 'automatic')).toBeNull();
  expect(await drafts.claim(owner, conversation.id, 'manual')).not.toBeNull();
  expect(await lastRun()).toEqual(['running', null]);
});
