import {
  type DocumentSettings,
  defaultDocumentSettings,
  parseDocumentDefaults,
} from '../../../shared/documents/document-defaults.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import { insertIfAbsent, upsert } from '../engine/conditional-writes.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { retryTransaction } from '../engine/retry-transaction.ts';
import { now, requireOwner } from '../records.ts';

/** What an owner's new documents start with. */
export const documentSettings = { settings, saveSettings, patchSettings };

async function settings(
  handle: DatabaseTransaction,
  owner: string,
  lock: 'FOR UPDATE' | '' = '',
): Promise<DocumentSettings> {
  requireOwner(owner);
  const { rows } = await handle.query<{ data_json: string }>(
    `SELECT data_json FROM ${table} WHERE owner_user_id = $1 ${lock}`,
    [owner],
  );
  return rows[0] ? parseDocumentDefaults(JSON.parse(rows[0].data_json)) : defaultDocumentSettings();
}

async function saveSettings(
  handle: DatabaseTransaction,
  owner: string,
  value: DocumentSettings,
): Promise<DocumentSettings> {
  requireOwner(owner);
  await upsert(handle, table, rowOf(owner, value), ['owner_user_id'], ['data_json', 'updated_at']);
  return value;
}

const table = 'workbench_document_settings';

const rowOf = (owner: string, value: DocumentSettings) => ({
  owner_user_id: owner,
  data_json: JSON.stringify(value),
  updated_at: now(),
});

/** Changes single settings if they still are what the user saw, so that two windows don't undo each other's work. */
async function patchSettings(
  database: Database,
  owner: string,
  changes: Partial<DocumentSettings>,
  expected: Partial<DocumentSettings>,
): Promise<DocumentSettings> {
  return retryTransaction(database, async (transaction) => {
    // A row to lock: of two first writers the second has to see what the first one wrote.
    await insertIfAbsent(transaction, table, rowOf(owner, defaultDocumentSettings()), ['owner_user_id']);
    const current = await settings(transaction, owner, 'FOR UPDATE');
    const isAsSeen = (Object.keys(changes) as (keyof DocumentSettings)[]).every(
      (key) => key in expected && JSON.stringify(expected[key]) === JSON.stringify(current[key]),
    );
    if (!isAsSeen) {
      const message = '设置已在另一处修改，请重新读取后核对再保存；本次输入尚未保存';
      throw new DomainError('DOCUMENT_SETTINGS_CONFLICT', 409, message);
    }
    return saveSettings(transaction, owner, parseDocumentDefaults({ ...current, ...changes }));
  });
}
