import { randomUUID } from 'node:crypto';
import { afterAll, beforeEach, expect, test } from 'vitest';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { buildContact } from '../../../test/builders/contacts.ts';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { buildMessage } from '../../../test/builders/messages.ts';
import { serveRoutes } from '../../../test/builders/route-server.ts';
import { serverRoutes } from '../../../test/builders/server-routes.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { startModelServer } from '../../../test/stand-ins/model-server.ts';
import { holdTimeLimits } from '../../../test/stand-ins/time-limits.ts';
import { messageExplanationRepository } from '../../db/explanations/message-explanation-repository.ts';

const database = await testDatabase();
const models = await startModelServer();
afterAll(() => models.close());
beforeEach(() => models.reset());
const { repository, encryption, routes } = await serverRoutes(database, { allowPrivateAiEndpoints: true });
const explanations = messageExplanationRepository(database);

const answer = { question: '客户在问价格', subtext: '可能在比价', caution: '价格需与工厂确认' };

/** An owner with a model, and a chat of fifteen messages of which the fifth is to be explained. */
async function startChat() {
  const owner = randomUUID();
  const { id: accountId } = await buildAccount(database, { ownerUserId: owner });
  const contact = await buildContact(database, { accountId, displayName: 'Anna Berg' });
  const conversation = await buildConversation(database, contact);
  const messages = [];
  for (let index = 1; index <= 15; index++) {
    const direction = index % 2 ? 'inbound' : 'outbound';
    const occurredAt = new Date(Date.UTC(2026, 0, 1, 0, index)).toISOString();
    const body = `${index}: Anna, ${contact.phone}`;
    messages.push(await buildMessage(database, conversation, { direction, occurredAt, body }));
  }
  const profile = await repository.createAiProfile({
    name: 'Ours',
    kind: 'openai',
    model: 'm-1',
    baseUrl: models.url,
    ownerUserId: owner,
    apiKeyCipher: encryption.encrypt('key'),
  });
  const { ask } = await serveRoutes(routes, owner);
  const path = `/messages/${messages[4]?.id}/explain`;
  return { owner, conversation, profile, ask, path, explain: (body: object = {}) => ask('POST', path, body) };
}

test('a message is explained once, without names, until the user wants it anew', async () => {
  const { explain, profile } = await startChat();
  const long = { question: 'Anna Berg 在问 '.padEnd(60, '价'), subtext: 'He compares', caution: '需\n 确认' };
  models.answer({ content: long });

  const first = await explain();

  const question = '客户 在问 '.padEnd(25, '价');
  const caution = '需 确认';
  expect(first.body).toMatchObject({ question, subtext: '信息不足，建议直接问客户', caution, model: 'm-1' });
  expect(await explain({ providerId: profile.id })).toEqual(first);
  const [call, ...more] = models.calls();
  expect(more).toEqual([]);
  const said = (...numbers: number[]) =>
    numbers.map((index) => ({ speaker: index % 2 ? '客户' : '本人', text: `${index}: 客户, 客户` }));
  expect(call?.userJson).toEqual({
    target: said(5)[0],
    before: said(2, 3, 4),
    after: said(6, 7, 8),
    recent: said(6, 7, 8, 9, 10, 11, 12, 13, 14, 15),
  });

  models.answer({ content: answer });
  expect((await explain({ refresh: true })).body).toMatchObject(answer);
  expect(models.calls()).toHaveLength(2);
});

test('requests at the same moment share one call, which no wish for a new answer doubles', async () => {
  const { explain, owner, path, profile } = await startChat();
  const reply = Promise.withResolvers<object>();
  models.answer(reply.promise);
  const both = [explain(), explain()];
  await models.nextCall();
  const key = { owner, messageId: path.split('/')[2] ?? '', providerId: profile.id, model: 'm-1' };
  await explanations.invalidate(key);
  expect(await explanations.claim(key)).toBeNull();
  reply.resolve({ content: answer });
  const [first, second] = await Promise.all(both);
  expect(first?.body).toMatchObject(answer);
  expect(second).toEqual(first);
  expect(models.calls()).toHaveLength(1);
});

test('a request that waits learns that the other one failed, and the next one asks again', async () => {
  const { explain } = await startChat();
  const reply = Promise.withResolvers<object>();
  models.answer(reply.promise);
  const both = [explain(), explain()];
  await models.nextCall();
  reply.resolve({ status: 500 });
  const codes = (await Promise.all(both)).map(({ body }) => body.code);
  // The second may come so late that the first has already failed; then it asks for itself.
  expect(codes).toContain('AI_UPSTREAM_FAILED');
  expect((await explain()).status).toBe(200);
});

test.each([
  ['AI_AUTH_FAILED', 502, { status: 401 }],
  ['AI_RATE_LIMITED', 429, { status: 429 }],
  ['EXPLANATION_FORMAT', 502, { content: `\`\`\`json\n${JSON.stringify(answer)}\n\`\`\`` }],
  ['EXPLANATION_FORMAT', 502, { content: { ...answer, caution: '' } }],
  ['EXPLANATION_FORMAT', 502, { raw: '<html>' }],
  ['EXPLANATION_REQUEST_FAILED', 502, { content: null }],
  ['EXPLANATION_REQUEST_FAILED', 502, { redirect: '/elsewhere' }],
])('%s (%i) tells of %j, and nothing is kept', async (code, status, reply) => {
  const { explain } = await startChat();
  models.answer(reply);
  expect(await explain()).toMatchObject({ status, body: { code } });
  expect((await explain()).status).toBe(200);
});

test('a silent model is given up, and what cannot be explained never reaches one', async () => {
  const { explain, ask, conversation, profile, owner } = await startChat();
  const endTimeLimits = holdTimeLimits();
  models.answer({ hang: true });
  const waiting = explain();
  await models.nextCall();
  endTimeLimits();
  expect(await waiting).toMatchObject({ status: 504, body: { code: 'EXPLANATION_TIMEOUT' } });

  const revoked = await buildMessage(database, conversation);
  await database.query('UPDATE messages SET revoked_at = occurred_at WHERE id = $1', [revoked.id]);
  const empty = await buildMessage(database, conversation, { body: ' ' });
  const codeOf = async (id: string, body = {}) =>
    (await ask('POST', `/messages/${id}/explain`, body)).body.code;
  expect(await codeOf(revoked.id)).toBe('MESSAGE_REVOKED');
  expect(await codeOf(empty.id)).toBe('EXPLANATION_EMPTY');
  expect(await codeOf('17')).toBe('EXPLANATION_INPUT_INVALID');
  expect(await codeOf(empty.id, { other: 1 })).toBe('EXPLANATION_INPUT_INVALID');
  await repository.deleteAiProfile(owner, profile.id);
  expect((await explain({ providerId: profile.id })).body.code).toBe('AI_PROVIDER_UNAVAILABLE');
  expect(models.calls()).toHaveLength(1);
});

test('the claim of a server that has died holds nobody up', async () => {
  const { explain, owner, path, profile } = await startChat();
  await database.query(
    `INSERT INTO ai_message_explanations
       (id, owner_user_id, message_id, provider_id, model, question, subtext, caution, created_at)
     VALUES ($1, $2, $3, $4, 'm-1', '', '', '', '2026-01-01T00:00:00.000Z')`,
    [randomUUID(), owner, path.split('/')[2], profile.id],
  );
  expect((await explain()).status).toBe(200);
});
