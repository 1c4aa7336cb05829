import type { AccountRemovalImpact } from '../../../shared/accounts/account-removal.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { parameterList } from '../engine/parameter-values.ts';
import { dbTime, now } from '../records.ts';

// Everything that is stored under an account, and the receipt of its removal, which stands in the audit log.

const ofAccount = 'account_id = $1';
const accountContacts = 'SELECT id FROM contacts WHERE account_id = $1';
const accountMessages = 'SELECT id FROM messages WHERE account_id = $1';
/** Those included that were deleted and could still come back. */
const accountConversations = `SELECT id FROM conversations WHERE account_id = $1
  UNION SELECT id FROM conversation_history_links WHERE account_id = $1`;
const accountTasks = `conversation_id IN (${accountConversations}) OR contact_id IN (${accountContacts})`;

const counted = {
  contacts: `contacts WHERE ${ofAccount}`,
  conversations: `conversations WHERE ${ofAccount}`,
  messages: `messages WHERE ${ofAccount}`,
  documents: `workbench_documents WHERE ${ofAccount}`,
  events: `followup_events WHERE ${ofAccount}`,
  sales: `customer_sales_records WHERE ${ofAccount}`,
  requirements: `customer_requirements WHERE ${ofAccount}`,
  tasks: `workbench_client_tasks WHERE ${accountTasks}`,
  media: `messages WHERE ${ofAccount} AND media_storage_key IS NOT NULL`,
};

type RecordCounts = Record<keyof typeof counted, number>;

export async function countRecords(handle: DatabaseTransaction, accountId: string): Promise<RecordCounts> {
  const columns = Object.entries(counted).map(([name, rows]) => `(SELECT COUNT(*) FROM ${rows}) AS ${name}`);
  const { rows } = await handle.query<RecordCounts>(`SELECT ${columns.join(', ')}`, [accountId]);
  const counts = Object.keys(counted).map((name) => [name, Number(rows[0]?.[name as keyof RecordCounts])]);
  return Object.fromEntries(counts);
}

export async function conversationIds(handle: DatabaseTransaction, accountId: string): Promise<string[]> {
  const { rows } = await handle.query<{ id: string }>(accountConversations, [accountId]);
  return rows.map(({ id }) => id);
}

/** What was to do in the account's conversations, and what was suggested there. */
export async function taskIds(handle: DatabaseTransaction, accountId: string): Promise<string[]> {
  const { rows } = await handle.query<{ id: string }>(
    `SELECT id FROM workbench_client_tasks WHERE ${accountTasks}
     UNION SELECT id FROM conversation_followups WHERE conversation_id IN (${accountConversations})`,
    [accountId],
  );
  return rows.map(({ id }) => id);
}

/** The routing rules of all owners that name the account. */
export async function referencingRules(
  handle: DatabaseTransaction,
  owner: string,
  accountId: string,
): Promise<AccountRemovalImpact['routingRules']> {
  const { rows } = await handle.query<{ id: string; name: string; owner: string | null }>(
    `SELECT id, name, owner_user_id AS owner FROM routing_rules
     WHERE preferred_account_id = $1 OR fallback_account_id = $1 ORDER BY id`,
    [accountId],
  );
  return rows.map((rule) => ({ id: rule.id, name: rule.name, owned: rule.owner === owner }));
}

/** Keeps others from adding records to the account until the transaction ends. False when it is gone. */
export async function lockAccount(
  transaction: DatabaseTransaction,
  owner: string,
  accountId: string,
): Promise<boolean> {
  const { rows } = await transaction.query(
    'SELECT id FROM channel_accounts WHERE id = $1 AND owner_user_id = $2 FOR UPDATE',
    [accountId, owner],
  );
  return rows.length > 0;
}

/** In this order: first what refers to others. */
const deleted: readonly (readonly [table: string, condition: string])[] = [
  ['customer_sales_revisions', `record_id IN (SELECT id FROM customer_sales_records WHERE ${ofAccount})`],
  ['customer_sales_records', ofAccount],
  [
    'customer_requirement_revisions',
    `record_id IN (SELECT id FROM customer_requirements WHERE ${ofAccount})`,
  ],
  ['customer_requirements', ofAccount],
  ['reception_jobs', ofAccount],
  ['reception_conversations', ofAccount],
  [
    'knowledge_references',
    `run_id IN (SELECT id FROM conversation_ai_generations WHERE conversation_id IN (${accountConversations}))`,
  ],
  ['conversation_ai_state', `conversation_id IN (${accountConversations})`],
  ['conversation_ai_generations', `conversation_id IN (${accountConversations})`],
  ['conversation_ai_summaries', `conversation_id IN (${accountConversations})`],
  ['conversation_trait_feedback', `conversation_id IN (${accountConversations})`],
  ['conversation_followups', `conversation_id IN (${accountConversations})`],
  ['workbench_client_tasks', accountTasks],
  ['ai_message_explanations', `message_id IN (${accountMessages})`],
  ['translations', `message_id IN (${accountMessages})`],
  ['followup_events', ofAccount],
  ['workbench_documents', ofAccount],
  ['auto_chat_drafts', `${ofAccount} OR conversation_id IN (${accountConversations})`],
  ['auto_chat_settings', ofAccount],
  ['training_library_entries', ofAccount],
  ['training_profiles', ofAccount],
  ['conversation_analyses', ofAccount],
  ['contact_avatar_cache', ofAccount],
  ['meta_account_credentials', ofAccount],
  ['provider_session_keys', ofAccount],
  ['channel_history_sync', ofAccount],
  ['messages', ofAccount],
  ['conversation_history_links', ofAccount],
  ['conversations', ofAccount],
  ['hidden_addresses', ofAccount],
  ['customer_identity_pending', `contact_id IN (${accountContacts})`],
  ['contacts', ofAccount],
];

/** Leaves the account itself. */
export async function deleteRecordsUnder(transaction: DatabaseTransaction, accountId: string): Promise<void> {
  for (const [table, condition] of deleted) {
    await transaction.query(`DELETE FROM ${table} WHERE ${condition}`, [accountId]);
  }
}

/** Deletes the account with its records, and the routing rules that name it, which must all be the owner's. */
export async function deleteAccountRecords(
  transaction: DatabaseTransaction,
  owner: string,
  accountId: string,
): Promise<void> {
  await deleteRecordsUnder(transaction, accountId);
  await transaction.query(
    `DELETE FROM routing_rules
     WHERE owner_user_id = $2 AND (preferred_account_id = $1 OR fallback_account_id = $1)`,
    [accountId, owner],
  );
  await transaction.query('DELETE FROM channel_accounts WHERE id = $1', [accountId]);
}

const storedFiles = {
  media: { table: 'messages', column: 'media_storage_key' },
  avatars: { table: 'contact_avatar_cache', column: 'storage_key' },
} as const;

type FileKind = keyof typeof storedFiles;

export async function fileKeys(
  handle: DatabaseTransaction,
  kind: FileKind,
  accountId: string,
): Promise<string[]> {
  const { table, column } = storedFiles[kind];
  const { rows } = await handle.query<{ storage_key: string }>(
    `SELECT DISTINCT ${column} AS storage_key FROM ${table} WHERE ${ofAccount} AND ${column} IS NOT NULL`,
    [accountId],
  );
  return rows.map((row) => row.storage_key);
}

/** How many keys one statement looks for: each of them reads the whole table. */
const KEYS_AT_ONCE = 1000;

/** Those of the files that no row names any more. */
export async function unusedFiles(
  handle: DatabaseTransaction,
  kind: FileKind,
  keys: readonly string[],
): Promise<string[]> {
  const { table, column } = storedFiles[kind];
  const used = new Set<string>();
  for (let start = 0; start < keys.length; start += KEYS_AT_ONCE) {
    const some = keys.slice(start, start + KEYS_AT_ONCE);
    const { rows } = await handle.query<{ storage_key: string }>(
      `SELECT DISTINCT ${column} AS storage_key FROM ${table} WHERE ${column} IN (${parameterList(some, 1)})`,
      some,
    );
    for (const row of rows) used.add(row.storage_key);
  }
  return keys.filter((key) => !used.has(key));
}

const RECEIPT_ACTION = 'account.local-deleted';

/** Who removed what; until the files are gone too, also what is still to be cleaned up. */
interface RemovalDetails {
  owner: string;
  accountId: string;
  requestHash: string;
  conversations?: string[];
  tasks?: string[];
  media?: string[];
  avatars?: string[];
}

export interface RemovalReceipt {
  /** The id of the request. */
  id: string;
  result: 'cleanup_pending' | 'success' | 'restored';
  details: RemovalDetails;
}

/** Whatever the audit log has under the id; the details of other entries name no request. */
export async function findReceipt(handle: DatabaseTransaction, id: string): Promise<RemovalReceipt | null> {
  const [receipt] = await selectReceipts(handle, 'id = $1', id);
  return receipt ?? null;
}

export function pendingReceipts(handle: DatabaseTransaction): Promise<RemovalReceipt[]> {
  return selectReceipts(handle, `action = $1 AND result = 'cleanup_pending'`, RECEIPT_ACTION);
}

async function selectReceipts(
  handle: DatabaseTransaction,
  condition: string,
  value: string,
): Promise<RemovalReceipt[]> {
  const { rows } = await handle.query<Omit<RemovalReceipt, 'details'> & { details_json: string }>(
    `SELECT id, result, details_json FROM audit_logs WHERE ${condition} ORDER BY created_at`,
    [value],
  );
  return rows.map(({ details_json, ...row }) => ({ ...row, details: JSON.parse(details_json) }));
}

/** Written in the transaction that deletes, so that neither is ever there without the other. */
export async function insertReceipt(
  transaction: DatabaseTransaction,
  id: string,
  details: RemovalDetails,
): Promise<void> {
  await transaction.query(
    `INSERT INTO audit_logs (id, action, target_type, target_id, result, details_json, created_at)
     VALUES ($1, $2, 'account', $3, 'cleanup_pending', $4, $5)`,
    [id, RECEIPT_ACTION, details.accountId, JSON.stringify(details), dbTime(now())],
  );
}

export async function settleReceipt(
  database: Database,
  { id, details }: RemovalReceipt,
  result: 'success' | 'restored',
): Promise<void> {
  const { owner, accountId, requestHash } = details;
  await database.query('UPDATE audit_logs SET result = $2, details_json = $3 WHERE id = $1', [
    id,
    result,
    JSON.stringify({ owner, accountId, requestHash }),
  ]);
}
