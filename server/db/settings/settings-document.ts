import { DomainError } from '../../../shared/domain-error.ts';
import {
  defaultWorkbenchSettings,
  fitsTextColumn,
  type WorkbenchSettings,
} from '../../../shared/settings/workbench-settings.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { retryTransaction } from '../engine/retry-transaction.ts';
import { now, requireOwner } from '../records.ts';

/** An owner's settings as their row keeps them. Rows from before a section existed lack it. */
export interface SettingsDocument extends Partial<Omit<WorkbenchSettings, 'model' | 'updatedAt'>> {
  model?: Omit<WorkbenchSettings['model'], 'hasApiKey'>;
  /** Whether model services may stand in private networks. */
  allowPrivateAiEndpoints?: boolean;
}

export const settingsDocuments = { getPrivateAiEndpointsAllowed, savePrivateAiEndpointsAllowed };

/** Null for an owner who never saved anything. */
export async function readSettingsDocument(
  handle: DatabaseTransaction,
  owner: string,
  lock: 'FOR UPDATE' | '' = '',
): Promise<SettingsDocument | null> {
  requireOwner(owner);
  return select(handle, owner, lock);
}

/**
 * The only writer of the document: replaces the sections given and keeps all others, those of other
 * writers and later versions included. Two first writers collide, so it belongs into `retryTransaction`.
 */
export async function changeSettingsDocument(
  transaction: DatabaseTransaction,
  owner: string,
  sections: SettingsDocument,
): Promise<SettingsDocument> {
  requireOwner(owner);
  const stored = await select(transaction, owner, 'FOR UPDATE');
  const current = stored ?? startingDocument();
  const document = { ...current, ...sections };
  if (!fitsTextColumn(document)) {
    throw new DomainError('SETTINGS_TOO_LARGE', 422, '设置内容过长，请缩短后保存');
  }
  await transaction.query(
    stored
      ? 'UPDATE workbench_settings SET settings_json = $2, updated_at = $3 WHERE owner_user_id = $1'
      : `INSERT INTO workbench_settings (owner_user_id, settings_json, created_at, updated_at)
         VALUES ($1, $2, $3, $3)`,
    [owner, JSON.stringify(document), now()],
  );
  return document;
}

async function select(
  handle: DatabaseTransaction,
  owner: string,
  lock: 'FOR UPDATE' | '',
): Promise<SettingsDocument | null> {
  const { rows } = await handle.query<{ settings_json: string }>(
    `SELECT settings_json FROM workbench_settings WHERE owner_user_id = $1 ${lock}`,
    [owner],
  );
  return rows[0] ? JSON.parse(rows[0].settings_json) : null;
}

function startingDocument(): SettingsDocument {
  const { updatedAt: _, model, ...sections } = defaultWorkbenchSettings;
  const { hasApiKey: __, ...storedModel } = model;
  return { model: storedModel, ...sections };
}

async function getPrivateAiEndpointsAllowed(handle: DatabaseTransaction, owner: string): Promise<boolean> {
  return (await readSettingsDocument(handle, owner))?.allowPrivateAiEndpoints === true;
}

async function savePrivateAiEndpointsAllowed(
  database: Database,
  owner: string,
  allowed: boolean,
): Promise<void> {
  await retryTransaction(database, (transaction) =>
    changeSettingsDocument(transaction, owner, { allowPrivateAiEndpoints: allowed }),
  );
}
