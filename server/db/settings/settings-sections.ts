/*
 * Reads and writes an owner's settings row. Reading fills gaps in the stored JSON from the
 * defaults; writing goes through `changeSettingsDocument` in a retried transaction and then reads
 * the row again, so a save answers in the same shape as a read. The sealed model key has a column
 * of its own outside the JSON, and callers learn only whether there is one.
 */
import {
  businessPricingSchema,
  defaultWorkbenchSettings,
  themePreferenceSchema,
  type WorkbenchSettings,
} from '../../../shared/settings/workbench-settings.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { retryTransaction } from '../engine/retry-transaction.ts';
import { requireOwner } from '../records.ts';
import { changeSettingsDocument, type SettingsDocument } from './settings-document.ts';

export const settingsSections = { getSettings, saveSections, saveSettings };

interface SettingsRow {
  settings_json: string;
  model_api_key_cipher: string | null;
  updated_at: string;
}

/** The settings as a page may see them. What older rows lack reads as its default. */
async function getSettings(handle: DatabaseTransaction, owner: string): Promise<WorkbenchSettings> {
  requireOwner(owner);
  const { rows } = await handle.query<SettingsRow>(
    'SELECT settings_json, model_api_key_cipher, updated_at FROM workbench_settings WHERE owner_user_id = $1',
    [owner],
  );
  const [row] = rows;
  // This is the shared default object itself, not a copy, so a caller must not change it.
  if (!row) return defaultWorkbenchSettings;
  const stored: SettingsDocument = JSON.parse(row.settings_json);
  const { model, identity, privacy, pricing } = defaultWorkbenchSettings;
  // Stored values are spread over the defaults one level deep, so a stored list replaces the
  // default list whole. `hasApiKey` comes last and follows the key column, whatever the JSON says.
  // An invalid stored `appearance` reads as null, while an invalid `business` makes `parse` throw.
  return {
    model: { ...model, ...stored.model, hasApiKey: Boolean(row.model_api_key_cipher) },
    identity: { ...identity, ...stored.identity },
    privacy: { ...privacy, ...stored.privacy },
    pricing: { ...pricing, ...stored.pricing },
    business: businessPricingSchema.parse(stored.business ?? {}),
    appearance: themePreferenceSchema.safeParse(stored.appearance).data ?? null,
    ...(stored.aiProviderId && { aiProviderId: stored.aiProviderId }),
    updatedAt: row.updated_at,
  };
}

/** Replaces the sections given, and no other. */
async function saveSections(
  database: Database,
  owner: string,
  sections: Partial<Pick<WorkbenchSettings, 'identity' | 'privacy' | 'pricing' | 'business' | 'appearance'>>,
): Promise<WorkbenchSettings> {
  await retryTransaction(database, (transaction) => changeSettingsDocument(transaction, owner, sections));
  return getSettings(database, owner);
}

/** The whole document. The key comes sealed; null removes the stored one, and without a value it stays. */
async function saveSettings(
  database: Database,
  owner: string,
  document: SettingsDocument,
  modelKey?: string | null,
): Promise<WorkbenchSettings> {
  await retryTransaction(database, async (transaction) => {
    // Has to run first: for a new owner it inserts the row that the UPDATE below needs to find.
    // Sections absent from `document` keep their stored values.
    await changeSettingsDocument(transaction, owner, document);
    if (modelKey === undefined) return;
    await transaction.query(
      'UPDATE workbench_settings SET model_api_key_cipher = $2 WHERE owner_user_id = $1',
      [owner, modelKey],
    );
  });
  return getSettings(database, owner);
}
