import { expect, test } from 'vitest';
import { buildAccount, buildMetaApp } from '../../../test/builders/accounts.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { Repository } from '../repository.ts';

const database = await testDatabase();
const repository = new Repository(database);

test('an app is found by its owner, and by the key in its webhook address', async () => {
  const app = await buildMetaApp(database, { ownerUserId: 'anna', appId: '1234', webhookKey: 'key' });
  expect(app).toMatchObject({ appId: '1234', webhookPath: '/api/webhooks/meta/key' });
  expect(JSON.stringify(await repository.listMetaApps('anna'))).not.toContain('sealed');
  expect(await repository.getMetaAppByAppId('anna', '1234')).toEqual(app);
  expect(await repository.getMetaAppByAppId('ben', '1234')).toBeNull();
  expect(await repository.getMetaApp('ben', app.id)).toBeNull();
  expect(await repository.getMetaAppSecretByWebhookKey('key')).toEqual({
    ...app,
    appSecretCipher: 'sealed',
    verifyTokenDigest: 'digest',
  });
  await expect(buildMetaApp(database, { appId: '1234' })).rejects.toThrow();
});

test('a credential is verified, and saved again starts unverified', async () => {
  const account = await buildAccount(database, { ownerUserId: 'anna', provider: 'meta' });
  const app = await buildMetaApp(database);
  const credential = {
    accountId: account.id,
    appConfigId: app.id,
    wabaId: 'business',
    phoneNumberId: 'number',
    accessTokenCipher: 'sealed token',
    accessTokenMask: '****oken',
    graphApiVersion: 'v23.0',
  };
  await expect(repository.updateMetaVerification({ accountId: account.id, enabled: true })).rejects.toThrow(
    'Meta configuration not found',
  );
  const saved = await repository.upsertMetaConfiguration(credential);
  expect(saved).toMatchObject({ appName: app.name, verifiedName: null, lastVerifiedAt: null });

  const verified = await repository.updateMetaVerification({
    accountId: account.id,
    enabled: true,
    verifiedName: 'Velmora',
  });
  expect(verified).toMatchObject({ verifiedName: 'Velmora', lastVerifiedAt: verified.updatedAt });
  await repository.touchMetaWebhook(account.id);
  await repository.updateMetaVerification({ accountId: account.id, enabled: false, error: 'Token expired' });
  const refused = await repository.getMetaCredentialSecret(account.id);
  expect(refused).toMatchObject({
    appId: app.appId,
    accessTokenCipher: 'sealed token',
    sendingEnabled: false,
    verifiedName: 'Velmora',
    lastVerifiedAt: verified.lastVerifiedAt,
    lastError: 'Token expired',
  });

  await repository.setMetaSendingEnabled(account.id, true);
  await repository.upsertMetaConfiguration({ ...credential, accessTokenCipher: 'newer token' });
  expect(await repository.getMetaCredentialByPhoneNumberId('number')).toMatchObject({
    accessTokenCipher: 'newer token',
    sendingEnabled: false,
    verifiedName: null,
    lastVerifiedAt: null,
    lastError: null,
    lastWebhookAt: refused?.lastWebhookAt,
  });

  const others = await buildAccount(database, { ownerUserId: 'ben', provider: 'meta' });
  await expect(
    repository.upsertMetaConfiguration({ ...credential, accountId: others.id, accessTokenCipher: 'stolen' }),
  ).rejects.toThrow();
  expect((await repository.getMetaCredentialSecret(account.id))?.accessTokenCipher).toBe('newer token');
  expect(await repository.listMetaConfigurations('ben')).toEqual([]);
  expect(await repository.getMetaConfiguration('ben', account.id)).toBeNull();
  expect(await repository.listMetaConfigurations('anna')).toHaveLength(1);
});
