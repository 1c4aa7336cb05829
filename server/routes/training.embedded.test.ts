import { expect, test } from 'vitest';
import { buildAccount } from '../../test/builders/accounts.ts';
import { buildContact } from '../../test/builders/contacts.ts';
import { buildConversation } from '../../test/builders/conversations.ts';
import { buildMessage } from '../../test/builders/messages.ts';
import { serveRoutes } from '../../test/builders/route-server.ts';
import { serverRoutes } from '../../test/builders/server-routes.ts';
import { testDatabase } from '../../test/engines/test-database.ts';

const database = await testDatabase();
const { routes } = await serverRoutes(database);

/** An owner with one chat for each list of texts, the customer's first. */
async function ownerWithChats(...chats: string[][]) {
  const { id: accountId, ownerUserId } = await buildAccount(database);
  const { ask } = await serveRoutes(routes, ownerUserId ?? '');
  const ids: string[] = [];
  for (const [index, texts] of chats.entries()) {
    const conversation = await buildConversation(database, await buildContact(database, { accountId }));
    ids.push(conversation.id);
    for (const [line, body] of texts.entries()) {
      await buildMessage(database, conversation, {
        body,
        direction: line % 2 ? 'outbound' : 'inbound',
        status: 'delivered',
        occurredAt: new Date(Date.UTC(2025, 2, 1 + index, 23, 30 + line)).toISOString(),
      });
    }
  }
  return { ask, ids, accountId };
}

test('chats teach a style once, and again after a new message', async () => {
  const { ask, ids, accountId } = await ownerWithChats(
    ['What is your MOQ for bolts?', 'Our MOQ is 500 pcs. Which size do you need?'],
    ['Hello', 'Hello, how can I help you today?'],
  );
  const train = (more = {}) => ask('POST', '/training/profiles', { name: ' Anna ', ...more });
  const first = await train();
  expect(first).toMatchObject({
    status: 201,
    body: {
      reused: false,
      profile: {
        name: 'Anna',
        status: 'ready',
        engine: 'rules',
        model: null,
        error: null,
        accountId,
        sampleCount: 2,
        exchangeCount: 2,
        conversationCount: 2,
        messageCount: 4,
        languages: ['en'],
      },
    },
  });
  const { profile } = first.body;
  expect(profile.examples.map(({ conversationId }: { conversationId: string }) => conversationId)).toEqual(
    ids,
  );
  expect(await train()).toMatchObject({ status: 200, body: { reused: true, profile: { id: profile.id } } });
  await buildMessage(database, { id: ids[0] ?? '', accountId }, { body: '1000 pcs, please' });
  expect((await train()).body.reused).toBe(false);

  const refused = [
    [{ from: '2025-03-02', to: '2025-03-01' }, 'TRAINING_RANGE_INVALID'],
    [{ to: '2020-01-01' }, 'TRAINING_NO_DATA'],
    [{ conversationIds: [accountId] }, 'CONVERSATION_NOT_FOUND'],
    [{ accountId: ids[0] }, 'ACCOUNT_NOT_FOUND'],
  ] as const;
  for (const [scope, code] of refused) expect((await train(scope)).body.code).toBe(code);
});

test('chats leave as a file for people and for programs, in the chosen days', async () => {
  const { ask, ids } = await ownerWithChats(['Hi'], ['Price?', 'USD 5']);
  const [first, second] = ids;
  const fetch = async (body: object) => (await ask('POST', '/training/export', body)).body;

  const lines = await fetch({ to: '2025-03-02' });
  expect(lines).toMatchObject({
    format: 'jsonl',
    conversationCount: 2,
    messageCount: 3,
    sample: { length: 3 },
  });
  expect(lines.fileName).toMatch(/^velmora-whatsapp-训练数据-\d{8}-\d{4}\.jsonl$/);
  const records = lines.content.split('\n').map((line: string) => JSON.parse(line));
  expect(records.map(({ conversationId }: { conversationId: string }) => conversationId)).toEqual([
    second,
    first,
  ]);
  expect((await fetch({ conversationIds: [] })).conversationCount).toBe(2);
  // No such day: no bound.
  expect(await fetch({ from: '2025-03-02', to: '2025-02-30' })).toMatchObject({ skippedConversations: 1 });

  const { content } = await fetch({ format: 'json' });
  expect(JSON.stringify(JSON.parse(content), null, 2)).toBe(content);
  const text = (await fetch({ format: 'txt', conversationIds: [second] })).content;
  expect(text.split('\n').slice(1)).toEqual([
    `# 会话 ${second}`,
    '',
    '[02/03/2025, 23:30] Maria: Price?',
    '[02/03/2025, 23:31] 我方: USD 5',
  ]);
});

test('a style pushed twice is stored once, and offers its sentences once', async () => {
  const { ask } = await ownerWithChats();
  const push = (reply: string, more = {}) =>
    ask('POST', '/training/profiles/import', {
      name: 'Companion',
      guardrails: ['不承诺交期'],
      ...more,
      examples: [{ inbound: 'What is the warranty?', reply }],
    });
  // A button that is pressed twice.
  const pushes = [push('Two years from the invoice date'), push('Two years from the invoice date')];
  const [same, first] = (await Promise.all(pushes)).sort((left, right) => left.status - right.status);
  expect(same).toMatchObject({ status: 200, body: { updated: false } });
  expect(first).toMatchObject({ status: 201, body: { updated: true, library: { created: 2, skipped: 0 } } });
  const again = await push('Two years from the invoice date', { tone: '友好' });
  expect(again).toMatchObject({ status: 200, body: { updated: false, library: null } });
  const changed = await push('Three years from the invoice date');
  expect(changed.body).toMatchObject({
    profile: { id: first?.body.profile.id },
    library: { created: 1, skipped: 1 },
  });
  for (const from of ['soon', '+012025-01-01']) {
    expect((await push('Yes', { source: { from } })).status).toBe(400);
  }

  const candidates = (await ask('GET', '/training/library?status=candidate')).body;
  expect((await ask('GET', '/training/library')).body).toEqual([]);
  const ids = candidates.map(({ id }: { id: string }) => id);
  const review = (action: string) => ask('POST', '/training/library/confirm', { ids, action });
  expect((await review('drop')).body).toEqual({ changed: 3, status: 'archived' });
  await ask('DELETE', `/training/profiles/${first?.body.profile.id}`);
  expect((await push('Two years from the invoice date')).body.library.created).toBe(0);
});

test('an English question finds the Chinese answer, with the rules that hold for it', async () => {
  const { ask } = await ownerWithChats();
  const entry = { kind: 'qa', question: '质保期多久', answer: '质保两年', tags: ['售后'], priority: 500 };
  const add = (more: object = {}) => ask('POST', '/training/library', { ...entry, ...more });
  const { body: saved, status } = await add();
  expect([status, (await add({ answer: ' 质保两年 ', priority: 1 })).body]).toEqual([201, saved]);
  expect((await add({ kbId: 'after-sales' })).body.kbId).toBe('after-sales');
  expect((await add({ question: ' ' })).status).toBe(400);
  await add({ question: 'Send me the whole catalogue', answer: 'Here it is' });
  await add({ kind: 'policy', question: '', answer: '不谈竞争对手' });
  await add({ kind: 'forbidden', question: 'refund', answer: 'full refund' });

  const match = async (body: string) => (await ask('POST', '/training/library/match', { body })).body;
  const found = await match('What is the warranty period?');
  expect(found).toMatchObject({
    hits: [{ entry: { id: saved.id }, crossLanguage: true }],
    forbiddenPhrases: ['full refund'],
    citations: [
      { refId: saved.id, title: '质保期多久' },
      { kind: 'policy', score: 1 },
    ],
    warnings: [],
  });
  expect(found.verdict).toMatch(
    /^命中 1 条问答（最高相似度 0\.\d\d，含词典等价命中）；引用 0 条口径；1 条政策$/,
  );
  expect((await match('I want a REFUND!')).forbidden).toMatchObject([{ entry: { question: 'refund' } }]);

  // The list of knowledge bases names none: only what belongs to no base is left.
  await ask('PUT', '/training/kb-subscriptions', { kbIds: [] });
  expect(await match('What is the warranty period?')).toMatchObject({
    hits: [],
    kbScope: { configured: true, enabledKbIds: [], considered: 3, skippedByScope: 1 },
    warnings: [
      '当前账号一个知识库都没启用，本次只用未分组的自有语料',
      '另有 3 条未分组语料始终参与（它们不属于任何知识库）',
      '有 1 条语料因所属知识库未启用而未参与本次检索',
    ],
  });
});
