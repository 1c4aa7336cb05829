import { randomUUID } from 'node:crypto';
import { channelAccounts, type NewAccount } from '../../server/db/accounts/channel-accounts.ts';
import { metaApps, type NewMetaApp } from '../../server/db/accounts/meta-apps.ts';
import type { Database } from '../../server/db/engine/database.ts';
import type { MetaApp } from '../../shared/accounts/channel-access.ts';
import type { Account } from '../../shared/types.ts';

/** An account of an owner of its own. */
export async function buildAccount(
  database: Database,
  given: Partial<Omit<NewAccount, 'ownerUserId'>> & { ownerUserId?: string } = {},
): Promise<Account & { ownerUserId: string }> {
  const ownerUserId = given.ownerUserId ?? randomUUID();
  const input = { name: 'Sales', provider: 'whatsapp_web', ...given, ownerUserId } as const;
  return { ...(await channelAccounts.createAccount(database, input)), ownerUserId };
}

/** A Meta app of an owner of its own. */
export function buildMetaApp(database: Database, given: Partial<NewMetaApp> = {}): Promise<MetaApp> {
  const sealed = { appSecretCipher: 'sealed', appSecretMask: '****cret', verifyTokenMask: '****oken' };
  const unique = {
    ownerUserId: randomUUID(),
    appId: randomUUID(),
    webhookKey: randomUUID(),
    verifyTokenDigest: 'digest',
  };
  return metaApps.createMetaApp(database, { name: 'Our app', ...sealed, ...unique, ...given });
}
