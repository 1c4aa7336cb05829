import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { buildAccount, buildMetaApp } from '../../../test/builders/accounts.ts';
import { buildContact } from '../../../test/builders/contacts.ts';
import { receptionSettings } from '../../../test/builders/reception.ts';
import { serveRoutes } from '../../../test/builders/route-server.ts';
import { serverRoutes } from '../../../test/builders/server-routes.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { saveMetaConfiguration } from '../../services/accounts/meta-access.ts';

const database = await testDatabase();

async function start(owner: string, switches?: Parameters<typeof serverRoutes>[1]) {
  const core = await serverRoutes(database, switches);
  return { ...core, ...(await serveRoutes(core.routes, owner)) };
}

test('links numbers of switched-on channels only, and of WhatsApp Web once its risk is accepted', async () => {
  const { ask } = await start('anna');
  const whatsApp = { name: ' Sales ', provider: 'whatsapp_web' };
  expect(await ask('POST', '/accounts', whatsApp)).toEqual({
    status: 400,
    body: { error: '创建 WhatsApp Web 账号前必须确认非官方通道风险' },
  });
  expect(await ask('POST', '/accounts', { ...whatsApp, riskAccepted: true })).toMatchObject({
    status: 201,
    body: { name: 'Sales', ownerUserId: 'anna', status: 'unconfigured', priority: 100 },
  });
  // Its answer was lost.
  const requested = { ...whatsApp, riskAccepted: true, requestId: randomUUID() };
  expect(await ask('POST', '/accounts', requested)).toEqual(await ask('POST', '/accounts', requested));

  const strict = await start('anna', { officialOnly: true, demoProviderEnabled: false });
  for (const [path, body, code] of [
    ['/accounts', whatsApp, 'UNOFFICIAL_PROVIDER_DISABLED'],
    ['/accounts', { ...whatsApp, provider: 'demo' }, 'DEMO_PROVIDER_DISABLED'],
  ] as const) {
    expect(await strict.ask('POST', path, body)).toMatchObject({ status: 403, body: { code } });
  }
  const preference = { strategy: 'hybrid', defaultProvider: 'whatsapp_web' };
  expect(await strict.ask('PUT', '/integration/preference', preference)).toMatchObject({
    status: 403,
    body: { code: 'UNOFFICIAL_PROVIDER_DISABLED' },
  });
  expect(
    await ask('PUT', '/integration/preference', { ...preference, strategy: 'official_first' }),
  ).toMatchObject({
    status: 400,
    body: {
      details: {
        fieldErrors: { defaultProvider: ['official_first requires meta as the default provider'] },
      },
    },
  });
});

test('leaves an account alone while it is being removed', async () => {
  const { ask, removal } = await start('ben');
  const { id } = await buildAccount(database, { ownerUserId: 'somebody' });
  removal.removing.add(id);
  expect(await ask('POST', `/accounts/${id}/connect`)).toMatchObject({
    status: 409,
    body: { code: 'ACCOUNT_REMOVING' },
  });
});

test('deletes an empty account for good, and refuses any other before it logs it out', async () => {
  const { ask, repository } = await start('cai');
  const { id } = await buildAccount(database, { ownerUserId: 'cai', provider: 'demo' });
  await ask('POST', `/accounts/${id}/connect`);
  const rule = { name: 'Europe', preferredAccountId: id };
  const { body } = await ask('POST', '/routing/rules', rule);
  expect(await ask('DELETE', `/accounts/${id}`)).toEqual({
    status: 409,
    body: { error: expect.stringContaining('路由规则'), routingReferences: 1 },
  });
  await ask('DELETE', `/routing/rules/${body.id}`);

  await buildContact(database, { accountId: id });
  expect(await ask('DELETE', `/accounts/${id}`)).toMatchObject({
    status: 409,
    body: { code: 'ACCOUNT_HAS_REFERENCES' },
  });
  expect(await repository.accountOfAnyOwner(id)).toMatchObject({ status: 'connected' });
  await database.query('DELETE FROM contacts WHERE account_id = $1', [id]);
  const settings = receptionSettings({ accountIds: [id] });
  expect(await ask('PUT', '/reception/settings', settings)).toMatchObject({ status: 200 });
  expect(await ask('DELETE', `/accounts/${id}`)).toMatchObject({ status: 204 });
  expect(await repository.accountOfAnyOwner(id)).toBeNull();
  // Settings that still named it could not be saved any more.
  expect((await ask('GET', '/reception')).body.settings.accountIds).toEqual([]);
});

test('keeps the secrets of Meta to itself, and one app and one number for one owner', async () => {
  const { ask, repository } = await start('dora');
  const app = { name: 'App', appId: '4711', appSecret: 's3cret-app', verifyToken: 's3cret-token' };
  const created = await ask('POST', '/meta/apps', app);
  expect(created).toMatchObject({
    status: 201,
    body: { appSecretMask: '****-app', verifyTokenMask: '****oken' },
  });
  expect(created.body.webhookPath).toMatch(/^\/api\/webhooks\/meta\/[\w-]{32}$/);
  const other = await start('eve');
  expect(await other.ask('POST', '/meta/apps', app)).toMatchObject({
    status: 409,
    body: { code: 'META_APP_EXISTS' },
  });

  const account = await buildAccount(database, { ownerUserId: 'dora', provider: 'meta' });
  const access = { appConfigId: created.body.id, wabaId: '1234', phoneNumberId: '5678' };
  const secret = { accessToken: 's3cret-access', graphApiVersion: 'v23.0' };
  const saved = await ask('PUT', `/accounts/${account.id}/meta`, { ...access, ...secret });
  expect(saved).toMatchObject({ status: 200, body: { accessTokenMask: '****cess', appName: 'App' } });
  expect(await ask('PUT', `/accounts/${account.id}/meta`, { ...access, ...secret })).toMatchObject({
    status: 200,
  });
  const { rows } = await database.query(
    'SELECT * FROM meta_account_credentials, meta_app_configs, audit_logs',
  );
  expect(JSON.stringify([created, saved, rows])).not.toContain('s3cret');

  const second = await buildAccount(database, { ownerUserId: 'dora', provider: 'meta' });
  const demo = await buildAccount(database, { ownerUserId: 'dora', provider: 'demo' });
  const foreignApp = await buildMetaApp(database, { ownerUserId: 'eve' });
  for (const [id, body, status, code] of [
    [second.id, { ...access, ...secret }, 409, 'META_PHONE_NUMBER_IN_USE'],
    [second.id, { ...access, ...secret, appConfigId: foreignApp.id }, 404, 'META_APP_NOT_FOUND'],
    [second.id, { ...access, ...secret, graphApiVersion: '23' }, 400, 'INVALID_REQUEST'],
    [demo.id, {}, 409, 'ACCOUNT_PROVIDER_MISMATCH'],
  ] as const) {
    expect(await ask('PUT', `/accounts/${id}/meta`, body)).toMatchObject({ status, body: { code } });
  }
  expect(await ask('GET', `/accounts/${second.id}/meta`)).toEqual({
    status: 404,
    body: { error: 'Meta configuration not found' },
  });
  expect(await repository.listMetaConfigurations('dora')).toHaveLength(1);
});

test('a connected account is disconnected before it gets another number', async () => {
  const { repository, encryption } = await start('finn');
  const { id } = await buildAccount(database, { ownerUserId: 'finn', provider: 'meta' });
  const connected = await repository.updateAccountStatus(id, 'connected');
  const app = await buildMetaApp(database, { ownerUserId: 'finn' });
  const disconnected: string[] = [];
  const disconnect = async (accountId: string) => {
    disconnected.push(accountId);
  };
  await saveMetaConfiguration({ repository, encryption, channels: { disconnect } }, 'finn', connected, {
    appConfigId: app.id,
    wabaId: '1234',
    phoneNumberId: '9876',
    accessToken: 'access token',
    graphApiVersion: 'v23.0',
  });
  expect(disconnected).toEqual([id]);
  expect(await repository.accountOfAnyOwner(id)).toMatchObject({ status: 'unconfigured' });
});
