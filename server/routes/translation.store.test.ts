import { afterAll, expect, test } from 'vitest';
import { buildConversation } from '../../test/builders/conversations.ts';
import { buildMessage } from '../../test/builders/messages.ts';
import { serveRoutes } from '../../test/builders/route-server.ts';
import { serverRoutes } from '../../test/builders/server-routes.ts';
import { sharedDatabase, testDatabase } from '../../test/engines/test-database.ts';
import type { ModelReply } from '../../test/stand-ins/model-answers.ts';
import { startModelServer } from '../../test/stand-ins/model-server.ts';

const database = await testDatabase();
const models = await startModelServer();
afterAll(() => models.close());

/** A message to an owner with a model, whose key is the owner's id. */
async function startTranslating(body = 'Can you send samples?') {
  const core = await serverRoutes(database, { allowPrivateAiEndpoints: true });
  const chat = await buildConversation(database);
  const owner = (await core.repository.accountOfAnyOwner(chat.accountId))?.ownerUserId ?? '';
  const message = await buildMessage(database, chat, { body });
  const { ask } = await serveRoutes(core.routes, owner);
  const model = { name: 'Models', baseUrl: models.url, apiKey: owner, model: 'm-1' };
  const { body: provider } = await ask('POST', '/ai/providers', model);
  const path = `/messages/${message.id}/translations`;
  const calls = () => models.calls({ key: owner }).length;
  return { ...core, owner, chat, message, ask, model, provider, path, calls };
}

test('however many ask for a translation, the model is asked once', async () => {
  const { ask, path, owner, calls, events } = await startTranslating();
  const other = await serverRoutes(await sharedDatabase(database), { allowPrivateAiEndpoints: true });
  const { ask: askOtherServer } = await serveRoutes(other.routes, owner);
  const answer = Promise.withResolvers<ModelReply>();
  models.answer(answer.promise, { key: owner });

  const here = Promise.all([ask('POST', path), ask('POST', path)]);
  await models.nextCall({ key: owner });
  const elsewhere = await askOtherServer('POST', path);
  answer.resolve({ content: '可以寄样品吗？' });
  const [first, second] = await here;
  expect(first).toMatchObject({ status: 201, body: { translatedText: '可以寄样品吗？', tokenUsage: 30 } });
  expect(second).toEqual(first);
  expect(elsewhere).toMatchObject({ status: 201, body: { id: first.body.id, status: 'pending' } });
  expect(await askOtherServer('POST', path)).toEqual(first);
  expect(calls()).toBe(1);
  expect(events.map(([type]) => type)).toEqual(['translation.started', 'translation.completed']);
  expect(models.calls({ key: owner })[0]?.body).toEqual({
    model: 'm-1',
    temperature: 0,
    messages: [
      { role: 'system', content: expect.stringContaining('Output the translation only') },
      { role: 'user', content: 'Translate from en to zh-CN:\n\nCan you send samples?' },
    ],
  });
});

test('what has failed is asked for again by the user alone, not by a page that did not know it yet', async () => {
  const { ask, path, owner, calls } = await startTranslating();
  models.answer({ status: 402 }, { key: owner });
  const failed = { status: 201, body: { status: 'failed' } };
  expect(await ask('POST', path)).toMatchObject(failed);
  expect(await ask('POST', path, { automatic: true })).toMatchObject(failed);
  expect(calls()).toBe(1);
  expect(await ask('POST', path)).toMatchObject({ status: 201, body: { status: 'translated' } });
  expect(calls()).toBe(2);
});

test('the many lines of one customer reach the model one after another', async () => {
  const { ask, chat, owner, calls, translation } = await startTranslating();
  await ask('PUT', '/translation/preferences', { autoTranslate: true });
  const lines = ['Hi', 'I need bolts', 'M8'];
  const messages = await Promise.all(lines.map((body) => buildMessage(database, chat, { body })));
  const answer = Promise.withResolvers<ModelReply>();
  models.answer(answer.promise, { key: owner });
  const all = Promise.all(messages.map((message) => translation.processIncoming(message)));
  await models.nextCall({ key: owner });
  // Whatever else there is would have come by then.
  await ask('POST', '/translation/draft', { text: '你好', targetLanguage: 'es' });
  expect(calls()).toBe(2);
  answer.resolve({});
  expect((await all).map((made) => made?.translatedText)).toEqual(lines.map((body) => `[译] ${body}`));
});

test('what the user has corrected, no other model translates again', async () => {
  const { ask, path, model, provider, calls, events } = await startTranslating();
  const { body: translated } = await ask('POST', path);
  const correct = (translatedText: string) => ask('PATCH', `${path}/${translated.id}`, { translatedText });
  expect(await correct(' ')).toMatchObject({ status: 400 });
  events.length = 0;
  const corrected = await correct('您能寄样品吗？');
  expect(corrected.body).toMatchObject({ translatedText: '您能寄样品吗？', editedByUser: true });
  expect(events).toMatchObject([['translation.completed', expect.any(String), { id: translated.id }]]);

  await ask('PUT', `/ai/providers/${provider.id}`, { ...model, model: 'm-2' });
  expect((await ask('POST', path)).body).toEqual(corrected.body);
  expect(calls()).toBe(1);
  const unknown = await ask('PATCH', `${path}/another`, { translatedText: '好' });
  expect(unknown).toMatchObject({ status: 409, body: { code: 'TRANSLATION_NOT_EDITABLE' } });
});

test('other features ask the same models, and the demo has one of its own', async () => {
  const { ask, path, owner, provider, translation, repository, calls } = await startTranslating(
    'Can you send the latest catalog?',
  );
  models.answer({ content: { intent: 'buy' }, usage: { total_tokens: 2 ** 40 } }, { key: owner });
  const answer = await translation.completeStructuredJson(owner, provider.id, 'Answer in JSON.', 'Hello');
  expect(answer).toEqual({ content: '{"intent":"buy"}', tokenUsage: 0, model: 'm-1' });

  const demo = { name: 'Demo', kind: 'mock', model: 'demo', ownerUserId: owner } as const;
  const { id: providerId } = await repository.createAiProfile(demo);
  const { body } = await ask('POST', path, { providerId });
  expect(body).toMatchObject({ translatedText: '可以发送最新的产品目录吗？', tokenUsage: 15 });
  const answerOf = translation.completeStructuredJson(owner, providerId, 'Answer in JSON.', 'Hello');
  await expect(answerOf).rejects.toThrow('Mock Provider');
  expect(calls()).toBe(1);
});

test.each([
  ['价格不变', 'The user wants English.\n</think>\n\n"The price stays"', 'The price stays'],
  ['《报价单》', '"Quotation"', '"Quotation"'],
  ['“很好”', '“Good”', '“Good”'],
  [
    '请确认颜色',
    'Aquí está la traducción:\n\n**Por favor, confirme el color.**',
    'Por favor, confirme el color.',
  ],
  [
    '请看说明书',
    'Please see the manual.\n\n(Note: this is a literal translation.)',
    'Please see the manual.',
  ],
  ['请确认', '```\nPlease confirm\n```', 'Please confirm'],
  ['译文：很好', 'Translation: good', 'Translation: good'],
])(
  'of an answer to %s the customer gets the translation alone, with its own marks',
  async (text, content, sent) => {
    const { ask, owner } = await startTranslating();
    models.answer({ content }, { key: owner });
    const { body } = await ask('POST', '/translation/draft', { text, targetLanguage: 'en' });
    expect(body.text).toBe(sent);
  },
);

test('words around Chinese that a buyer has copied are translated', async () => {
  const { ask, chat } = await startTranslating();
  const { id } = await buildMessage(database, chat, { body: 'How much 蓝牙耳机?', sourceLanguage: 'zh' });
  const { body } = await ask('POST', `/messages/${id}/translations`);
  expect(body).toMatchObject({ sourceLanguage: 'en', translatedText: '[译] How much 蓝牙耳机?' });
});

test('nothing is asked of the model for what needs no translation', async () => {
  const { ask, chat, calls, repository } = await startTranslating();
  for (const [body, targetLanguage, sourceLanguage] of [
    ['12,5', 'zh-CN'],
    ['invoice.pdf', 'zh-CN'],
    ['How much?', 'en'],
    ['你好', 'zh-CN'],
    ['OK', 'zh-CN', 'zh'],
  ] as const) {
    const { id } = await buildMessage(database, chat, { body, ...(sourceLanguage && { sourceLanguage }) });
    const answer = await ask('POST', `/messages/${id}/translations`, { targetLanguage });
    expect([body, answer]).toEqual([body, { status: 204, body: '' }]);
  }
  const unchanged = { text: 'Hola', sourceLanguage: 'es', targetLanguage: 'es' };
  const draft = { text: ' Hola ', targetLanguage: 'es' };
  expect(await ask('POST', '/translation/draft', draft)).toEqual({ status: 200, body: unchanged });
  expect(calls()).toBe(0);
  const mixed = { text: '您好 محمد，价格不变', targetLanguage: 'ar' };
  expect((await ask('POST', '/translation/draft', mixed)).body.text).toBe(`[译] ${mixed.text}`);
  for (const [path, body] of [
    ['/translation/draft', { ...draft, targetLanguage: 'xx' }],
    ['/translation/draft', { ...draft, text: 'a'.repeat(10_001) }],
    [`/messages/${chat.id}/translations`, {}],
  ] as const) {
    expect((await ask('POST', path, body)).status).toBe(path.startsWith('/messages') ? 404 : 400);
  }
  const stranger = await repository.createAiProfile({
    name: 'Theirs',
    kind: 'openai',
    model: 'm',
    ownerUserId: null,
  });
  const foreign = { text: 'Hello', targetLanguage: 'es', providerId: stranger.id };
  expect(await ask('POST', '/translation/draft', foreign)).toMatchObject({
    status: 409,
    body: { code: 'AI_PROVIDER_UNAVAILABLE' },
  });
});
