import { setTimeout as delay } from 'node:timers/promises';
import { afterAll, expect, test } from 'vitest';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { buildMessage } from '../../../test/builders/messages.ts';
import { serveRoutes } from '../../../test/builders/route-server.ts';
import { serverRoutes } from '../../../test/builders/server-routes.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import type { ModelReply } from '../../../test/stand-ins/model-answers.ts';
import { startModelServer } from '../../../test/stand-ins/model-server.ts';
import { holdTimeLimits } from '../../../test/stand-ins/time-limits.ts';

const database = await testDatabase();
const models = await startModelServer();
afterAll(() => models.close());

const marker = 'the words of the model service';
const unreachable = '无法连接模型服务，请检查地址、网络与代理设置';
const incompatible = '服务返回格式不兼容，未收到有效聊天内容';
const noContent = 'AI response did not contain message content';

/** With what the user reads after a test, what the translation then says, and how often it has asked. */
const table: [fault: string, reply: ModelReply, tested: string, translated: string, asked?: number][] = [
  ['400', { status: 400 }, '模型不接受当前请求，请检查接口与模型兼容性', 'AI request failed (400)'],
  ['401', { status: 401 }, '模型认证失败，请检查密钥与权限', 'AI request failed (401)'],
  ['402', { status: 402 }, '模型额度或余额不足，请检查服务商账户', 'AI request failed (402)'],
  ['429', { status: 429 }, '模型请求受到限流，请稍后重试', 'AI request failed (429)', 3],
  ['500', { status: 500 }, '模型服务暂时不可用', 'AI request failed (500)'],
  ['503', { status: 503 }, '模型服务暂时不可用', 'AI request failed (503)', 3],
  ['an error inside a 200', { error: { code: 'overloaded', message: marker } }, incompatible, noContent],
  ['a redirect', { redirect: '/v1/elsewhere/chat/completions' }, unreachable, 'AI request failed'],
  ['a body of 100,001 bytes', { content: '好', bytes: 100_001 }, '模型响应过大，已停止解析', '好'],
  ['a cut body', { cut: 60 }, unreachable, 'AI request failed'],
  ['a body that is no JSON', { raw: `<p>${marker}</p>` }, incompatible, noContent],
  ['a blank answer', { content: ' \n' }, incompatible, noContent],
  [
    'an answer cut by its limit',
    { content: '您好，我', finish: 'length' },
    '',
    '您好，我…\n（模型回复被截断，译文不完整）',
  ],
  ['nothing but thoughts', { content: '', finish: 'length' }, '', noContent],
  ['thoughts and quotation marks', { content: '<think>Well,\n…</think>\n\n“好”' }, '', '好'],
  ['a dropped connection', { reset: true }, unreachable, 'AI request failed'],
  ['no answer', { hang: true }, '连接超时（20 秒），请重试', 'AI request timed out', 3],
  ['a body that stalls', { stallAfter: 30 }, '连接超时（20 秒），请重试', 'AI request timed out', 3],
];

test('whatever a model service does, the user reads what is wrong, and nobody reads its secrets', async () => {
  const outputs: unknown[] = [];
  const endTimeLimits = holdTimeLimits();
  async function loseTime(key: string, calls: number) {
    for (let call = 0; call < calls; call++) {
      await models.nextCall({ key });
      // An answer that stalls has begun by then.
      await delay(20);
      endTimeLimits();
    }
  }
  for (const [fault, reply, tested, translated, asked = 1] of table) {
    const { routes, repository } = await serverRoutes(database, { allowPrivateAiEndpoints: true });
    const chat = await buildConversation(database);
    const owner = (await repository.accountOfAnyOwner(chat.accountId))?.ownerUserId ?? '';
    const { id: messageId } = await buildMessage(database, chat);
    const { ask, log } = await serveRoutes(routes, owner);
    const key = `secret-key-${owner}`;
    models.always(reply.status ? { ...reply, error: { message: marker } } : reply, { key });
    // A test, the translation of a message and that of a draft.
    if (reply.hang || reply.stallAfter !== undefined) void loseTime(key, 1 + asked + 1);

    const profile = { name: 'Models', baseUrl: `${models.url}/secret-path/`, apiKey: key, model: 'm-1' };
    const { body: provider } = await ask('POST', '/ai/providers', profile);
    const test = await ask('POST', `/ai/providers/${provider.id}/test`);
    const passed = { status: 200, body: { ok: true } };
    const failed = { status: 422, body: { ok: false, error: tested } };
    expect([fault, test]).toEqual([fault, tested ? failed : passed]);
    const [stored] = await repository.listAiProfiles(owner);
    expect(stored).toMatchObject({
      lastTestStatus: tested ? 'failed' : 'success',
      lastTestError: tested || null,
    });

    const answer = await ask('POST', `/messages/${messageId}/translations`);
    const isFailure = translated.startsWith('AI ');
    const row = isFailure
      ? { status: 'failed', error: translated }
      : { translatedText: translated, error: null };
    expect([fault, answer]).toMatchObject([fault, { status: 201, body: row }]);
    expect([fault, models.calls({ key, feature: 'translation' }).length]).toEqual([fault, asked]);

    const draft = { text: 'Please wait', targetLanguage: 'es' };
    const translation = await ask('POST', '/translation/draft', draft);
    // A customer would get what was cut off as if it were the whole.
    const problem = isFailure ? translated : reply.finish === 'length' && '模型回复被截断';
    const refused = { status: 502, body: { error: `草稿翻译失败：${problem}` } };
    expect(translation).toMatchObject(problem ? refused : { status: 200, body: { text: translated } });
    outputs.push(test, answer, translation, log);
  }
  expect(models.calls(({ path }) => path.includes('elsewhere'))).toEqual([]);

  const schema = database.kind === 'mysql' ? 'DATABASE()' : 'current_schema()';
  const { rows: tables } = await database.query<{ name: string }>(
    `SELECT table_name AS name FROM information_schema.tables WHERE table_schema = ${schema}`,
  );
  for (const { name } of tables) {
    const { rows } = await database.query<Record<string, unknown>>(`SELECT * FROM ${name}`);
    outputs.push(rows.map(({ base_url: _, ...row }) => row));
  }
  const written = JSON.stringify(outputs);
  expect(written).toContain('AI request timed out');
  for (const secret of ['secret-key', 'secret-path', new URL(models.url).host, marker, 'Translate from']) {
    expect([secret, written.includes(secret)]).toEqual([secret, false]);
  }
});
