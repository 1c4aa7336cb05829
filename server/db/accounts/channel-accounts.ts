import { DomainError } from '../../../shared/domain-error.ts';
import type { Account, AccountStatus, Provider } from '../../../shared/types.ts';
import { chatNow } from '../chat-time.ts';
import { insertIfAbsent } from '../engine/conditional-writes.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import type { SqlValue } from '../engine/parameter-values.ts';
import { dbTime, now, toBoolean } from '../records.ts';
import { requestedId } from '../requested-id.ts';

export const channelAccounts = {
  listAccounts,
  accountsOfAllOwners,
  getAccount,
  accountOfAnyOwner,
  findActiveAccountByPhone,
  createAccount,
  updateAccountStatus,
  lockNewChats,
  deleteAccount,
  accountRemovalImpact,
};

interface AccountRow {
  id: string;
  owner_user_id: string | null;
  name: string;
  provider: Provider;
  phone: string | null;
  avatar_url: string | null;
  status: AccountStatus;
  purpose_label: string;
  lead_types_json: string;
  region: string;
  priority: number;
  risk_accepted: unknown;
  last_connected_at: string | null;
  last_event_at: string | null;
  last_error: string | null;
  qr_data_url: string | null;
  new_chats_locked_until: string | null;
  created_at: string;
  updated_at: string;
}

export function mapAccount(row: AccountRow): Account {
  return {
    id: row.id,
    ownerUserId: row.owner_user_id,
    name: row.name,
    provider: row.provider,
    phone: row.phone,
    avatarUrl: row.avatar_url,
    status: row.status,
    purposeLabel: row.purpose_label,
    leadTypes: JSON.parse(row.lead_types_json),
    region: row.region,
    priority: row.priority,
    riskAccepted: toBoolean(row.risk_accepted),
    lastConnectedAt: row.last_connected_at,
    lastEventAt: row.last_event_at,
    lastError: row.last_error,
    qrDataUrl: row.qr_data_url,
    newChatsLockedUntil: stillToCome(row.new_chats_locked_until),
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  };
}

const stillToCome = (time: string | null) => (time && time > chatNow() ? time : null);

async function select(
  handle: DatabaseTransaction,
  condition: string,
  params: readonly SqlValue[],
): Promise<Account[]> {
  const { rows } = await handle.query<AccountRow>(
    `SELECT * FROM channel_accounts WHERE ${condition} ORDER BY priority, created_at`,
    params,
  );
  return rows.map(mapAccount);
}

function listAccounts(handle: DatabaseTransaction, owner: string): Promise<Account[]> {
  return select(handle, 'owner_user_id = $1', [owner]);
}

function accountsOfAllOwners(handle: DatabaseTransaction): Promise<Account[]> {
  return select(handle, 'TRUE', []);
}

async function getAccount(handle: DatabaseTransaction, owner: string, id: string): Promise<Account | null> {
  const [account] = await select(handle, 'id = $1 AND owner_user_id = $2', [id, owner]);
  return account ?? null;
}

async function accountOfAnyOwner(handle: DatabaseTransaction, id: string): Promise<Account | null> {
  const [account] = await select(handle, 'id = $1', [id]);
  return account ?? null;
}

/** The other account, of any owner, through which this number is in use already. */
async function findActiveAccountByPhone(
  handle: DatabaseTransaction,
  phone: string,
  exceptId: string,
): Promise<Account | null> {
  const { rows } = await handle.query<AccountRow>(
    `SELECT * FROM channel_accounts
     WHERE id <> $1 AND provider <> 'demo' AND phone = $2
       AND status IN ('connecting', 'waiting_qr', 'connected', 'reconnecting')
     ORDER BY updated_at DESC LIMIT 1`,
    [exceptId, phone],
  );
  return rows[0] ? mapAccount(rows[0]) : null;
}

export interface NewAccount {
  name: string;
  provider: Provider;
  phone?: string | null | undefined;
  purposeLabel?: string | undefined;
  leadTypes?: string[] | undefined;
  region?: string | undefined;
  priority?: number | undefined;
  riskAccepted?: boolean | undefined;
  /** Null makes one that only the program itself can see. */
  ownerUserId: string | null;
  requestId?: string | undefined;
}

/** The same request again gives the account as it stands. */
async function createAccount(
  handle: DatabaseTransaction,
  { requestId, ...input }: NewAccount,
): Promise<Account> {
  const id = requestedId(input.ownerUserId ?? '', requestId, input);
  const time = dbTime(now());
  await insertIfAbsent(handle, 'channel_accounts', {
    id,
    owner_user_id: input.ownerUserId,
    name: input.name,
    provider: input.provider,
    phone: input.phone ?? null,
    status: 'unconfigured',
    purpose_label: input.purposeLabel ?? '',
    lead_types_json: JSON.stringify(input.leadTypes ?? []),
    region: input.region ?? '',
    priority: input.priority ?? 100,
    risk_accepted: input.riskAccepted ? 1 : 0,
    created_at: time,
    updated_at: time,
  });
  return existingAccount(handle, id);
}

/** Every status replaces QR code and error of the one before; a known phone number stays. */
async function updateAccountStatus(
  handle: DatabaseTransaction,
  id: string,
  status: AccountStatus,
  details: {
    phone?: string | null | undefined;
    qrDataUrl?: string | null | undefined;
    error?: string | null | undefined;
  } = {},
): Promise<Account> {
  const time = dbTime(now());
  await handle.query(
    `UPDATE channel_accounts SET status = $2, phone = COALESCE($3, phone), qr_data_url = $4, last_error = $5,
       last_connected_at = COALESCE($6, last_connected_at), last_event_at = $7, updated_at = $7
     WHERE id = $1`,
    [id, status, details.phone, details.qrDataUrl, details.error, status === 'connected' ? time : null, time],
  );
  return existingAccount(handle, id);
}

/** Gives whether that is new. */
async function lockNewChats(handle: DatabaseTransaction, id: string, until: string | null): Promise<boolean> {
  const earlier = await accountOfAnyOwner(handle, id);
  await handle.query('UPDATE channel_accounts SET new_chats_locked_until = $2 WHERE id = $1', [id, until]);
  return earlier?.newChatsLockedUntil !== until;
}

async function existingAccount(handle: DatabaseTransaction, id: string): Promise<Account> {
  const account = await accountOfAnyOwner(handle, id);
  if (!account) throw new Error('Account not found');
  return account;
}

/** Deletes an empty account; one with records is refused. */
async function deleteAccount(database: Database, owner: string, id: string): Promise<void> {
  await database.transaction(async (transaction) => {
    await transaction.query(
      'SELECT id FROM channel_accounts WHERE owner_user_id = $1 AND id = $2 FOR UPDATE',
      [owner, id],
    );
    const { canDelete, routingReferences } = await accountRemovalImpact(transaction, owner, id);
    if (!canDelete) {
      throw new DomainError(
        'ACCOUNT_HAS_REFERENCES',
        409,
        routingReferences > 0
          ? '此账号被路由规则引用，请先调整规则。'
          : '此账号已有业务记录，请停用并保留记录；仅空账号可永久删除。',
      );
    }
    await transaction.query('DELETE FROM channel_accounts WHERE owner_user_id = $1 AND id = $2', [owner, id]);
  });
}

/** What stands in the way of deleting the account. */
async function accountRemovalImpact(handle: DatabaseTransaction, owner: string, id: string) {
  const count = async (table: string, reference = 'r.account_id = a.id') => {
    const { rows } = await handle.query(
      `SELECT COUNT(*) AS total FROM channel_accounts a JOIN ${table} r ON ${reference}
       WHERE a.owner_user_id = $1 AND a.id = $2`,
      [owner, id],
    );
    return Number(rows[0]?.total);
  };
  const counts = {
    contacts: await count('contacts'),
    conversations: await count('conversations'),
    messages: await count('messages'),
    documents: await count('workbench_documents'),
    events: await count('followup_events'),
    routingReferences: await count(
      'routing_rules',
      'a.id IN (r.preferred_account_id, r.fallback_account_id)',
    ),
  };
  return { ...counts, canDelete: Object.values(counts).every((total) => total === 0) };
}
