import { randomUUID } from 'node:crypto';
import { afterAll, expect, test } from 'vitest';
import type { ConversationFollowUp } from '../../../shared/intelligence/conversation-analysis.ts';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { buildContact } from '../../../test/builders/contacts.ts';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { buildMessage } from '../../../test/builders/messages.ts';
import { serveRoutes } from '../../../test/builders/route-server.ts';
import { serverRoutes } from '../../../test/builders/server-routes.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { startModelServer } from '../../../test/stand-ins/model-server.ts';
import { automationSettings } from '../../db/automation/automation-settings.ts';
import { bindStores } from '../../db/bind-stores.ts';

const database = await testDatabase();
const models = await startModelServer();
afterAll(() => models.close());
const { repository, encryption, events, hooks, routes } = await serverRoutes(database, {
  allowPrivateAiEndpoints: true,
});

async function startChat(provider: 'demo' | 'meta' = 'demo') {
  const owner = randomUUID();
  const { id: accountId } = await buildAccount(database, { ownerUserId: owner, provider });
  const conversation = await buildConversation(database, await buildContact(database, { accountId }));
  const { ask } = await serveRoutes(routes, owner);
  const path = `/conversations/${conversation.id}/intelligence`;
  const write = (body: string, given = {}) => buildMessage(database, conversation, { body, ...given });
  return { owner, conversation, ask, path, write, read: async () => (await ask('GET', path)).body };
}

const statuses = (followups: ConversationFollowUp[]) =>
  Object.fromEntries(followups.map(({ title, status }) => [title, status]));

test('a chat is analysed again whenever it has changed, and never shows what was revoked', async () => {
  const { ask, read, write, conversation } = await startChat();
  const asked = await write('What is your price?');
  const first = await read();
  expect(first).toMatchObject({
    analysis: { buyingIntent: 'high', sourceMessageCount: 1, engine: 'rules' },
    keyPointEvidence: [{ text: '客户在对话中询问价格或报价', evidenceMessageIds: [asked.id] }],
    workflow: {
      stage: 'inquiry',
      nextAction: expect.stringContaining('补齐规格'),
      nextActionStatus: 'pending',
    },
    followups: [{ title: '准备并发送报价', status: 'pending' }],
    feedback: [],
  });
  await ask('PATCH', `/followups/${first.followups[0].id}`, { status: 'completed' });
  // Other windows hear of it.
  const { id: conversationId, accountId } = conversation;
  expect(events).toContainEqual(['conversation.workflow.updated', accountId, { conversationId }]);

  // As many messages as before.
  await write('A sample, please');
  await repository.markMessageRevoked(asked.id);
  const second = await read();
  expect(second.analysis.summary).toContain('A sample, please');
  expect(second.analysis.traits).toMatchObject([{ key: 'sample' }, { key: 'language', value: 'en' }]);
  expect(statuses(second.followups)).toEqual({ 准备并发送报价: 'completed', 确认样品或目录需求: 'pending' });
  expect((await read()).analysis).toEqual((await read()).analysis);
});

test('a verdict on a trait changes the analysis and withdraws its step, until it is taken back', async () => {
  const { ask, path, write } = await startChat();
  await write('A price for 500 pcs?');
  const reject = { traitKey: 'quote', traitLabel: '价格敏感', verdict: 'rejected' };
  const rejected = (await ask('PUT', `${path}/feedback`, reject)).body;
  expect(rejected.analysis.keyPoints).toHaveLength(1);
  expect(rejected.feedback).toMatchObject([reject]);
  expect(statuses(rejected.followups)).toEqual({ 确认数量与规格: 'pending' });

  const restored = (await ask('DELETE', `${path}/feedback/quote`)).body;
  expect(restored.analysis.keyPoints).toHaveLength(2);
  expect(statuses(restored.followups)).toEqual({ 准备并发送报价: 'pending', 确认数量与规格: 'pending' });
  await ask('PUT', `${path}/feedback`, reject);
  const { body } = await ask('POST', `${path}/analyze`);
  expect(statuses(body.followups)).toEqual({ 确认数量与规格: 'pending', 准备并发送报价: 'dismissed' });
  expect((await ask('DELETE', `${path}/feedback/other`)).body.code).toBe('TRAIT_FEEDBACK_NOT_FOUND');
});

test('a chat that was only imported has no analysis', async () => {
  const { ask, path, read, write } = await startChat();
  const { id } = await write('Your price?');
  await database.query('UPDATE messages SET imported = true WHERE id = $1', [id]);
  expect(await read()).toMatchObject({ analysis: null, followups: [], workflow: { stage: 'first_contact' } });
  expect(await ask('POST', `${path}/analyze`)).toMatchObject({
    status: 422,
    body: { code: 'IMPORTED_HISTORY_ONLY' },
  });
});

test('a chat twice as long brings about twice as much, to pages and into the database', async () => {
  const { conversation, read, write } = await startChat();
  const sizeAfter = async (messages: number) => {
    for (let index = 0; index < messages; index++) {
      await write('What is your price for 500 pcs? We need a sample and the lead time');
      await read();
    }
    const { rows } = await database.query('SELECT * FROM conversation_followups WHERE conversation_id = $1', [
      conversation.id,
    ]);
    const event = events.findLast(([type]) => type === 'conversation.analysis.completed');
    return [await read(), event, rows].map((records) => JSON.stringify(records).length);
  };
  const sizes = await sizeAfter(20);
  const doubled = await sizeAfter(20);
  for (const [index, size] of sizes.entries()) expect(doubled[index]).toBeLessThan(2.5 * size);
});

test('two analyses at the same moment leave the steps of one', async () => {
  const { ask, path, write } = await startChat();
  await write('Your price?');
  const results = await Promise.all(Array.from({ length: 4 }, () => ask('POST', `${path}/analyze`)));
  expect(results.map(({ status }) => status)).toEqual([200, 200, 200, 200]);
  expect(results.at(-1)?.body.followups).toHaveLength(1);
});

test('a next step is stored and answered while many read the chat and the customer writes', async () => {
  const { ask, path, write } = await startChat();
  await write('A price and a sample, please');
  const answers = await Promise.all(
    Array.from({ length: 40 }, async (_, index) => {
      if (index % 10 === 0) await write(`A price for ${index} pcs?`);
      return index % 5 ? ask('GET', path) : ask('PATCH', path, { nextAction: 'Send a sample' });
    }),
  );
  expect(new Set(answers.map(({ status }) => status))).toEqual(new Set([200]));
});

test('a model analyses what comes in on an official number, and must show a message for all it says', async () => {
  const { owner, conversation, write } = await startChat('meta');
  const profile = await repository.createAiProfile({
    name: 'Ours',
    kind: 'openai',
    model: 'm-1',
    baseUrl: models.url,
    ownerUserId: owner,
    apiKeyCipher: encryption.encrypt('key'),
  });
  const automation = bindStores(database, automationSettings);
  await automation.saveAutomationSettings({
    ...(await automation.getAutomationSettings(owner)),
    ownerUserId: owner,
    intelligenceMode: 'ai',
    intelligenceProviderId: profile.id,
    nextAnalysisAt: '2026-01-01T00:00:00.000Z',
    nextDailyTodoAt: '2026-01-01T00:00:00.000Z',
  });
  const message = await write(
    `We meet at the fair in Hanover, call ${conversation.contactPhone} or +49 170 1234567`,
  );
  const trait = { key: 'meeting', label: '会面', value: '汉诺威展会', confidence: 0.7 };
  const step = {
    intentKey: 'meeting',
    title: '确认会面',
    reason: '客户会参展',
    priority: 'normal',
    dueInHours: 2,
  };
  const answer = {
    summary: '客户将参展',
    keyPoints: [],
    buyingIntent: 'low',
    riskLevel: 'low',
    nextAction: '确认',
    traits: [
      { ...trait, evidenceMessageIds: [message.id, 'invented'] },
      { ...trait, key: 'invented', evidenceMessageIds: ['invented'] },
    ],
    followups: [{ ...step, evidenceMessageIds: [message.id] }],
  };
  const hear = () => {
    for (const told of hooks.inbound) told(message);
  };
  const analysis = () => repository.getConversationAnalysis(owner, conversation.id);

  models.answer({ content: `\`\`\`json\n${JSON.stringify(answer)}\n\`\`\`` });
  hear();
  await expect.poll(analysis).toMatchObject({
    engine: 'ai',
    model: 'm-1',
    error: null,
    traits: [{ ...trait, evidenceMessageIds: [message.id] }],
  });
  expect(await repository.listConversationFollowups(owner, conversation.id)).toMatchObject([
    { title: '确认会面', status: 'pending' },
  ]);
  expect(models.calls()[0]?.userJson).toMatchObject([
    { body: 'We meet at the fair in Hanover, call [联系方式] or [联系方式]' },
  ]);

  models.answer({ content: { ...answer, traits: 'none' } });
  hear();
  await expect.poll(analysis).toMatchObject({
    engine: 'rules',
    error: 'AI 深度分析失败，已使用规则结果：模型返回的分析格式不正确',
  });
});
