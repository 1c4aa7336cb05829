import { expect, onTestFinished, test } from 'vitest';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { buildMetaChannel, buildMetaNumber, startMeta } from '../../../test/builders/meta-channel.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { trustStandIns } from '../../../test/stand-ins/certificate.ts';
import { type GraphAnswer, GraphApi } from '../../../test/stand-ins/graph-api.ts';
import { ManualClock } from '../../../test/stand-ins/manual-clock.ts';
import { startHttpProxy } from '../../../test/stand-ins/proxies.ts';
import { holdTimeLimits } from '../../../test/stand-ins/time-limits.ts';
import { failureWords, refusalWords } from '../../../web/api/refusal-words.ts';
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

const [invalid, unavailable] = ['META_CREDENTIAL_INVALID', 'META_GRAPH_UNAVAILABLE'];

test.each<[part: 'number' | 'business', answer: GraphAnswer, code: string, words: string]>([
  ['number', { status: 401 }, invalid, 'Graph API validation failed (HTTP 401)'],
  ['number', { status: 403 }, invalid, 'Graph API validation failed (HTTP 403)'],
  ['number', { status: 400 }, unavailable, 'Graph API validation failed (HTTP 400)'],
  ['number', { body: { id: '1' } }, 'META_PHONE_NUMBER_MISMATCH', 'Phone Number ID validation mismatch'],
  ['business', { status: 403 }, invalid, 'WABA validation failed (HTTP 403)'],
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
  const isFault = code !== unavailable;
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
  // The account keeps no code, and its page says the same all the same.
  expect(failureWords((await account())?.lastError ?? '')).toBe(refusalWords({ code }));
  // What an earlier check has learned of the number stays.
  expect(await credential()).toMatchObject({
    sendingEnabled: false,
    lastError: message,
    verifiedName: 'Velmora',
  });
  expect(meta.activeConnectionCount()).toBe(0);
});

test('a number that was online stays open to its customers while Meta cannot be asked', async () => {
  const clock = new ManualClock();
  const { graph, meta, accountId, credential, account } = await startMeta(database, { clock });
  const endTimeLimits = holdTimeLimits();
  const silence = new Promise<undefined>(() => {});
  let answer: GraphAnswer | typeof silence | undefined = silence;
  graph.answer = () => {
    if (answer === silence) endTimeLimits();
    return answer;
  };
  await expect(meta.connect(accountId)).rejects.toMatchObject({ code: unavailable });
  expect(await account()).toMatchObject({ status: 'degraded' });
  answer = undefined;
  await meta.connect(accountId);

  answer = 'cut';
  await expect(meta.connect(accountId)).rejects.toMatchObject({ code: unavailable });
  for (const [seconds, next, lastError] of [
    [5, silence, 'request failed'],
    [10, { body: '<html>' }, 'request failed'],
    [20, { status: 429 }, 'failed (HTTP 429)'],
    [40, { status: 500 }, 'failed (HTTP 500)'],
  ] as const) {
    answer = next;
    const { length } = graph.requests;
    await clock.pass(seconds * 1000 - 1);
    expect(graph.requests).toHaveLength(length);
    await clock.pass(1);
    await expect.poll(() => graph.requests.length).toBe(length + 1);
    const open = { status: 'connecting', lastError: expect.stringContaining(lastError) };
    await expect.poll(account).toMatchObject(open);
    expect(await credential()).toMatchObject({ sendingEnabled: true });
  }
  answer = undefined;
  await clock.pass(80_000);
  await expect.poll(account).toMatchObject({ status: 'connected', lastError: null });

  answer = 'cut';
  await expect(meta.connect(accountId)).rejects.toMatchObject({ code: unavailable });
  await meta.disconnect(accountId);
  const { length } = graph.requests;
  await clock.pass(300_000);
  expect(await account()).toMatchObject({ status: 'logged_out' });
  expect(graph.requests).toHaveLength(length);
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
  expect(await repository.accountOfAnyOwner(empty.id)).toMatchObject({ status: 'unconfigured' });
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
  expect(await repository.accountOfAnyOwner(accountId)).toMatchObject({ status: 'connected' });
  expect(new Set(proxy.targets)).toEqual(new Set(['graph.facebook.com:443']));
});
