import { randomUUID } from 'node:crypto';
import { channelAccounts, type NewAccount } from '../../server/db/accounts/channel-accounts.ts';
import { metaApps, type NewMetaApp } from '../../server/db/accounts/meta-apps.ts';
import type { Database } from '../../server/db/engine/database.ts';
import type { MetaApp } from '../../shared/accounts/channel-access.ts';
import type { Account } from '../../shared/types.ts';

/** An account of an owner of its own. */
export function buildAccount(database: Database, given: Partial<NewAccount> = {}): Promise<Account> {
  return channelAccounts.createAccount(database, {
    name: 'Sales',
    provider: 'whatsapp_web',
    ownerUserId: randomUUID(),
    ...given,
  });
}

/** A Meta app, of nobody unless an owner is given. */
export function buildMetaApp(database: Database, given: Partial<NewMetaApp> = {}): Promise<MetaApp> {
  const sealed = { appSecretCipher: 'sealed', appSecretMask: '****cret', verifyTokenMask: '****oken' };
  const unique = { appId: randomUUID(), webhookKey: randomUUID(), verifyTokenDigest: 'digest' };
  return metaApps.createMetaApp(database, { name: 'Our app', ...sealed, ...unique, ...given });
}
