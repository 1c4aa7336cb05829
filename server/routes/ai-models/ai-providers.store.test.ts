import { randomUUID } from 'node:crypto';
import { afterAll, afterEach, expect, test, vi } from 'vitest';
import { serveRoutes } from '../../../test/builders/route-server.ts';
import { serverRoutes } from '../../../test/builders/server-routes.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { startModelServer } from '../../../test/stand-ins/model-server.ts';

const database = await testDatabase();
const models = await startModelServer();
afterAll(() => models.close());
afterEach(() => void vi.useRealTimers());

/** Model services of a new owner, with the credentials that they would give. */
async function startSetup({ allowPrivateAiEndpoints = true } = {}) {
  const core = await serverRoutes(database, { allowPrivateAiEndpoints });
  const owner = randomUUID();
  const credentials = { baseUrl: models.url, apiKey: `key-${owner}`, model: 'm-1' };
  const { ask } = await serveRoutes(core.routes, owner);
  const test = async () => (await ask('POST', '/ai/providers/test', credentials)).body.receipt as string;
  return { ...core, owner, credentials, ask, test };
}

test('only what has just passed its test is set up, and once', async () => {
  const { ask, test, credentials, routes, owner, repository } = await startSetup();
  const { ask: askAsOther } = await serveRoutes(routes, 'another');
  const refused = { status: 422, body: { code: 'AI_TEST_REQUIRED' } };
  const setup = { ...credentials, name: 'Ours', receipt: await test() };
  expect(await askAsOther('POST', '/ai/setup', setup)).toMatchObject(refused);
  for (const change of [{ model: 'm-2' }, { apiKey: 'other' }, { baseUrl: `${models.url}/v2` }]) {
    expect(await ask('POST', '/ai/setup', { ...setup, ...change })).toMatchObject(refused);
  }

  // Two at once, of which one has a key as it is copied from a web page.
  const answers = await Promise.all([
    ask('POST', '/ai/setup', { ...setup, apiKey: ` ${setup.apiKey}\u200b\n` }),
    ask('POST', '/ai/setup', setup),
  ]);
  expect(answers.map(({ status }) => status).sort()).toEqual([201, 422]);
  expect(await ask('POST', '/ai/setup', setup)).toMatchObject(refused);
  const { body: stored } = await ask('GET', '/ai/providers');
  expect([stored[0]]).toEqual(stored);
  expect(answers.find(({ status }) => status === 201)?.body).toEqual(stored[0]);
  expect(stored[0]).toMatchObject({ lastTestStatus: 'success', apiKeyMask: `****${owner.slice(-4)}` });
  expect(await repository.defaultAiProviderId(owner)).toBe(stored[0].id);

  const receipt = await test();
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 300_001 });
  expect(await ask('POST', '/ai/setup', { ...setup, receipt })).toMatchObject(refused);
  models.answer({ status: 401 }, { key: credentials.apiKey });
  const failure = { ok: false, error: '模型认证失败，请检查密钥与权限' };
  expect(await ask('POST', '/ai/providers/test', credentials)).toEqual({ status: 422, body: failure });
});

test('an edited model keeps its key and waits for a new test; a deleted one leaves the translations', async () => {
  const { ask, credentials, repository, owner, events } = await startSetup();
  const add = async (name: string) => (await ask('POST', '/ai/providers', { ...credentials, name })).body;
  const [first, second] = [await add('First'), await add('Second')];
  expect((await ask('GET', '/ai/default-provider')).body).toEqual({ providerId: first.id });
  const choice = { providerId: second.id };
  expect(await ask('PUT', '/ai/default-provider', choice)).toEqual({ status: 200, body: choice });
  expect((await ask('GET', '/ai/default-provider')).body).toEqual(choice);
  expect(await ask('POST', `/ai/providers/${first.id}/test`)).toEqual({ status: 200, body: { ok: true } });

  const { apiKey: key, ...edit } = { ...credentials, name: 'Ours', baseUrl: `${models.url}/v2` };
  const edited = await ask('PUT', `/ai/providers/${first.id}`, { ...edit, apiKey: '' });
  const { apiKeyMask } = first;
  expect(edited.body).toMatchObject({ name: 'Ours', lastTestStatus: 'untested', apiKeyMask });
  expect(await ask('POST', `/ai/providers/${first.id}/test`)).toMatchObject({ status: 200 });
  expect(models.calls({ key }).map(({ path }) => path)).toEqual([
    '/v1/chat/completions',
    '/v2/chat/completions',
  ]);
  const answer = Promise.withResolvers<object>();
  models.answer(answer.promise, { key });
  const testing = ask('POST', `/ai/providers/${first.id}/test`);
  await expect.poll(() => models.calls({ key })).toHaveLength(3);
  await ask('PUT', `/ai/providers/${first.id}`, { ...edit, model: 'm-2' });
  answer.resolve({});
  expect(await testing).toMatchObject({ status: 200 });
  const untested = { id: first.id, model: 'm-2', lastTestStatus: 'untested' };
  expect((await ask('GET', '/ai/providers')).body).toContainEqual(expect.objectContaining(untested));

  const withQuery = await ask('PUT', `/ai/providers/${first.id}`, { ...edit, baseUrl: `${models.url}?a=1` });
  expect(withQuery).toMatchObject({ status: 409, body: { code: 'AI_ENDPOINT_INVALID' } });
  // Another service never gets the key of the first.
  const elsewhere = { ...edit, baseUrl: 'https://models.example/v1' };
  expect(await ask('PUT', `/ai/providers/${first.id}`, elsewhere)).toMatchObject({
    status: 422,
    body: { code: 'AI_KEY_REQUIRED' },
  });
  expect((await repository.getAiProfile(owner, first.id))?.baseUrl).toContain(models.url);
  await ask('PUT', `/ai/providers/${first.id}`, { ...edit, apiKey: 'a new key' });
  await ask('POST', `/ai/providers/${first.id}/test`);
  expect(models.calls({ key: 'a new key' })).toHaveLength(1);

  await ask('PUT', '/translation/preferences', { providerId: first.id });
  events.length = 0;
  expect(await ask('DELETE', `/ai/providers/${first.id}`)).toMatchObject({ status: 204 });
  expect(events).toMatchObject([['translation.preference.changed', null, { providerId: null }]]);
  expect(await ask('DELETE', `/ai/providers/${first.id}`)).toMatchObject({ status: 404 });
  expect(await repository.listAiProfiles(owner)).toMatchObject([{ id: second.id }]);
});

test('private addresses are reached only by owners who allow it', async () => {
  const { ask, credentials, test } = await startSetup({ allowPrivateAiEndpoints: false });
  const access = (allowPrivateAiEndpoints: boolean) => ({
    status: 200,
    body: { allowPrivateAiEndpoints, managedByDeployment: false },
  });
  const provider = (await ask('POST', '/ai/providers', { ...credentials, name: 'Ours' })).body;
  const draft = { text: 'Please wait', targetLanguage: 'es' };
  expect(await ask('GET', '/ai/endpoint-access')).toEqual(access(false));
  for (const [path, body] of [
    ['/ai/providers/test', credentials],
    [`/ai/providers/${provider.id}/test`, undefined],
    ['/translation/draft', draft],
  ] as const) {
    const { body: refusal } = await ask('POST', path, body);
    expect(refusal.error).toContain('这个地址指向内网（如 192.168.x.x），已拦截。');
  }
  expect(models.calls({ key: credentials.apiKey })).toEqual([]);
  expect(await ask('PUT', '/ai/endpoint-access', { allowPrivateAiEndpoints: true })).toEqual(access(true));
  expect(await test()).toEqual(expect.any(String));
});

test('refuses what is no model service', async () => {
  const { ask, credentials } = await startSetup();
  const setup = { ...credentials, name: 'Ours', receipt: randomUUID() };
  const problem = '请填写不含用户名或密码的 HTTP(S) 地址';
  for (const [method, path, body] of [
    ['POST', '/ai/providers/test', { ...credentials, baseUrl: 'https://me:secret@models.example' }],
    ['POST', '/ai/setup', { ...setup, baseUrl: 'ftp://models.example' }],
    ['PUT', `/ai/providers/${randomUUID()}`, { ...credentials, name: 'Ours', baseUrl: 'models.example' }],
  ] as const) {
    const { status, body: answer } = await ask(method, path, body);
    expect([path, status, answer.details.fieldErrors]).toEqual([path, 400, { baseUrl: [problem] }]);
  }
  for (const [method, path, body] of [
    ['POST', '/ai/setup', { ...setup, more: 1 }],
    ['POST', '/ai/setup', { ...setup, receipt: 'none' }],
    ['POST', '/ai/providers/test', { ...credentials, apiKey: ' ' }],
    ['POST', '/ai/providers', { ...credentials, name: 'a'.repeat(81) }],
    ['PUT', '/ai/default-provider', { providerId: 'first' }],
    ['PUT', '/ai/endpoint-access', { allowPrivateAiEndpoints: 'yes' }],
  ] as const) {
    expect([path, (await ask(method, path, body)).status]).toEqual([path, 400]);
  }
});
