import { channelAccounts } from '../accounts/channel-accounts.ts';
import { updateRow, upsert } from '../engine/conditional-writes.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { now, requireOwner } from '../records.ts';

export const contactAvatars = { getAvatarCache, saveAvatarCache };

/** The last lookup of the picture behind a WhatsApp address. */
interface AvatarCacheEntry {
  /** Null when there was none to be had. */
  storageKey: string | null;
  checkedAt: string;
}

async function getAvatarCache(
  handle: DatabaseTransaction,
  owner: string,
  accountId: string,
  jid: string,
): Promise<AvatarCacheEntry | null> {
  requireOwner(owner);
  const { rows } = await handle.query<AvatarCacheEntry>(
    `SELECT storage_key AS "storageKey", checked_at AS "checkedAt"
     FROM contact_avatar_cache WHERE owner_user_id = $1 AND account_id = $2 AND jid = $3`,
    [owner, accountId, jid],
  );
  return rows[0] ?? null;
}

/** Notes a lookup, and shows its picture wherever the address appears: as a contact or as the account's own number. */
async function saveAvatarCache(
  database: Database,
  owner: string,
  accountId: string,
  jid: string,
  storageKey: string | null,
): Promise<void> {
  const account = owner && (await channelAccounts.getAccount(database, owner, accountId));
  if (!account) throw new Error('Owner identity required');
  const checkedAt = now();
  const url = storageKey === null ? null : avatarUrl(accountId, jid, checkedAt);
  const phone = `+${jid.replace(/[@:].*$/s, '')}`;
  await database.transaction(async (transaction) => {
    await transaction.query('UPDATE channel_accounts SET avatar_url = $1 WHERE id = $2 AND phone = $3', [
      url,
      accountId,
      phone,
    ]);
    // By the id, which tells whoever follows the commits whose picture it is.
    const { rows } = await transaction.query<{ id: string }>(
      'SELECT id FROM contacts WHERE account_id = $1 AND provider_contact_id = $2',
      [accountId, jid],
    );
    for (const { id } of rows) await updateRow(transaction, 'contacts', id, { avatar_url: url });
    await upsert(
      transaction,
      'contact_avatar_cache',
      { owner_user_id: owner, account_id: accountId, jid, storage_key: storageKey, checked_at: checkedAt },
      ['owner_user_id', 'account_id', 'jid'],
      ['storage_key', 'checked_at'],
    );
  });
}

/** The time in the address makes pages load a new picture instead of the one they keep. */
function avatarUrl(accountId: string, jid: string, checkedAt: string): string {
  const [account, address, version] = [accountId, jid, checkedAt].map(encodeURIComponent);
  return `/api/v1/accounts/${account}/avatar?jid=${address}&v=${version}`;
}
