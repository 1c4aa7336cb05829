import {
  businessPricingSchema,
  defaultWorkbenchSettings,
  type ThemePreference,
  themePreferenceSchema,
  type WorkbenchSettings,
} from '../../../shared/settings/workbench-settings.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { retryTransaction } from '../engine/retry-transaction.ts';
import { requireOwner } from '../records.ts';
import { changeSettingsDocument, type SettingsDocument } from './settings-document.ts';

interface SettingsRow {
  settings_json: string;
  model_api_key_cipher: string | null;
  updated_at: string;
}

/** The settings as a page may see them. What older rows lack reads as its default. */
export async function getSettings(handle: DatabaseTransaction, owner: string): Promise<WorkbenchSettings> {
  requireOwner(owner);
  const { rows } = await handle.query<SettingsRow>(
    'SELECT settings_json, model_api_key_cipher, updated_at FROM workbench_settings WHERE owner_user_id = $1',
    [owner],
  );
  const [row] = rows;
  if (!row) return defaultWorkbenchSettings;
  const stored: SettingsDocument = JSON.parse(row.settings_json);
  const { model, identity, privacy, pricing } = defaultWorkbenchSettings;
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

export async function saveAppearance(
  database: Database,
  owner: string,
  appearance: ThemePreference,
): Promise<WorkbenchSettings> {
  await retryTransaction(database, (transaction) =>
    changeSettingsDocument(transaction, owner, () => ({ appearance })),
  );
  return getSettings(database, owner);
}
