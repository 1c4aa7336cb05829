import { expect, onTestFinished, test } from 'vitest';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { buildMetaChannel, buildMetaNumber, startMeta } from '../../../test/builders/meta-channel.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { trustStandIns } from '../../../test/stand-ins/certificate.ts';
import { type GraphAnswer, GraphApi } from '../../../test/stand-ins/graph-api.ts';
import { startHttpProxy } from '../../../test/stand-ins/proxies.ts';
import { NetworkProxyService } from '../../network/proxy-service.ts';
import { EncryptionService } from '../../security/encryption.ts';

const database = await testDatabase();

test('a number may send once Meta has confirmed it, until it is logged out', async () => {
  const { graph, meta, accountId, credential, account, events } = await startMeta(database);
  await meta.connect(accountId);
  const phone = `+${graph.number.display_phone_number.replace(/\D/g, '')}`;
  expect(await account()).toMatchObject({ status: 'connected', phone, lastError: null });
  expect(await credential()).toMatchObject({
    sendingEnabled: true,
    displayPhoneNumber: graph.number.display_phone_number,
    verifiedName: 'Velmora',
    qualityRating: 'GREEN',
  });
  expect(meta.activeConnectionCount()).toBe(1);
  expect(graph.requests.map(({ resource, query }) => `${resource}?${query}`)).toEqual([
    `${graph.phoneNumberId}?fields=id%2Cdisplay_phone_number%2Cverified_name%2Cquality_rating`,
    `${graph.wabaId}/phone_numbers?fields=id&limit=100`,
  ]);

  await meta.disconnect(accountId);
  expect(await account()).toMatchObject({ status: 'logged_out', phone });
  expect(await credential()).toMatchObject({ sendingEnabled: false });
  expect(meta.activeConnectionCount()).toBe(0);
  const statuses = events.map(({ data }) => (data as { status: string }).status);
  expect(statuses).toEqual(['connecting', 'connected', 'logged_out']);
});

const otherNumbers = Array.from({ length: 100 }, (_, index) => ({ id: String(index) }));

test.each<[part: 'number' | 'business', answer: GraphAnswer, code: string, words: string]>([
  ['number', { status: 401 }, 'META_CREDENTIAL_INVALID', 'Graph API validation failed (HTTP 401)'],
  ['number', { status: 403 }, 'META_CREDENTIAL_INVALID', 'Graph API validation failed (HTTP 403)'],
  ['number', { status: 400 }, 'META_GRAPH_UNAVAILABLE', 'Graph API validation failed (HTTP 400)'],
  ['number', { body: { id: '1' } }, 'META_PHONE_NUMBER_MISMATCH', 'Phone Number ID validation mismatch'],
  ['number', { body: '<html>' }, 'META_GRAPH_UNAVAILABLE', 'Graph API validation request failed'],
  ['number', 'cut', 'META_GRAPH_UNAVAILABLE', 'Graph API validation request failed'],
  ['business', { status: 403 }, 'META_CREDENTIAL_INVALID', 'WABA validation failed (HTTP 403)'],
  ['business', { status: 500 }, 'META_GRAPH_UNAVAILABLE', 'WABA validation failed (HTTP 500)'],
  [
    'business',
    { body: { data: otherNumbers } },
    'META_WABA_MISMATCH',
    'does not belong to the configured WABA',
  ],
])('a check of the %s answered with %o: %s', async (part, answer, code, words) => {
  const { graph, meta, accountId, credential, account } = await startMeta(database);
  await meta.connect(accountId);
  graph.answer = ({ resource }) =>
    resource.endsWith('/phone_numbers') === (part === 'business') ? answer : undefined;
  const isFault = code !== 'META_GRAPH_UNAVAILABLE';
  const message = expect.stringContaining(words);
  await expect(meta.connect(accountId)).rejects.toMatchObject({
    code,
    message,
    httpStatus: isFault ? 422 : 502,
  });
  expect(await account()).toMatchObject({
    status: isFault ? 'credential_invalid' : 'degraded',
    lastError: message,
  });
  // What an earlier check has learned of the number stays.
  expect(await credential()).toMatchObject({
    sendingEnabled: false,
    lastError: message,
    verifiedName: 'Velmora',
  });
  expect(meta.activeConnectionCount()).toBe(0);
});

test('gives up on a Graph API that does not answer', async () => {
  const limitsMs = { check: 50, upload: 50, send: 50, mediaSend: 50 };
  const { graph, meta, accountId, account } = await startMeta(database, { limitsMs });
  graph.answer = () => new Promise(() => {});
  await expect(meta.connect(accountId)).rejects.toMatchObject({ code: 'META_GRAPH_UNAVAILABLE' });
  expect(await account()).toMatchObject({ status: 'degraded' });
});

test('refuses a number that is in use through another account, and what is no Meta account', async () => {
  const { graph, meta, accountId, account, repository } = await startMeta(database);
  const other = await buildAccount(database, { name: 'My phone' });
  const phone = `+${graph.number.display_phone_number.replace(/\D/g, '')}`;
  await repository.updateAccountStatus(other.id, 'connected', { phone });
  await expect(meta.connect(accountId)).rejects.toMatchObject({
    code: 'PHONE_ACTIVE_ON_OTHER_ACCOUNT',
    message: expect.stringContaining('“My phone”'),
  });
  expect(await account()).toMatchObject({ status: 'degraded' });

  const notOurs = { code: 'META_ACCOUNT_NOT_FOUND' };
  await expect(meta.connect(other.id)).rejects.toMatchObject(notOurs);
  await expect(meta.disconnect(other.id)).rejects.toMatchObject(notOurs);
  const empty = await buildAccount(database, { provider: 'meta' });
  await expect(meta.connect(empty.id)).rejects.toMatchObject({ code: 'META_NOT_CONFIGURED' });
  expect(await repository.getAccount(empty.id)).toMatchObject({ status: 'unconfigured' });
});

test.each([
  ['the success', undefined],
  ['the failure', { status: 401 }],
])('%s of a connect that was overtaken by a logout leaves no trace', async (_outcome, answer) => {
  const { graph, meta, accountId, credential, account } = await startMeta(database);
  const asked = Promise.withResolvers<void>();
  const mayAnswer = Promise.withResolvers<void>();
  graph.answer = async () => {
    asked.resolve();
    await mayAnswer.promise;
    return answer;
  };
  const connecting = meta.connect(accountId);
  await asked.promise;
  await meta.disconnect(accountId);
  mayAnswer.resolve();
  await connecting;
  expect(await account()).toMatchObject({ status: 'logged_out', lastError: null });
  expect(await credential()).toMatchObject({ sendingEnabled: false, lastError: null });
});

test("Meta's own address is reached through the owner's proxy", async () => {
  trustStandIns();
  const graph = new GraphApi({ isSecure: true });
  const port = await graph.listen();
  const proxy = await startHttpProxy({ port });
  const network = new NetworkProxyService({
    path: undefined,
    encryption: new EncryptionService(Buffer.alloc(32, 1)),
    config: { waWebProxyUrl: undefined, metaProxyUrl: undefined },
    now: Date.now,
  });
  const { meta, repository } = buildMetaChannel(database, port, {
    network,
    config: { metaGraphBaseUrl: undefined },
  });
  onTestFinished(async () => {
    meta.shutdown();
    await network.close();
    graph.close();
  });
  const { accountId, owner } = await buildMetaNumber(database, graph);
  await network.save(owner, proxy.url);
  await meta.connect(accountId);
  expect(await repository.getAccount(accountId)).toMatchObject({ status: 'connected' });
  expect(new Set(proxy.targets)).toEqual(new Set(['graph.facebook.com:443']));
});
