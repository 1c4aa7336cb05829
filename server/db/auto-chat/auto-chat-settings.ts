import { randomUUID } from 'node:crypto';
import { columnsOf, insertIfAbsent, upsert } from '../engine/conditional-writes.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import type { SqlValue } from '../engine/parameter-values.ts';
import { dbTime, now, parseJsonArray, type Stored, toBoolean } from '../records.ts';

/** One row for each owner, and one for every account that differs from it. */
export const autoChatSettings = {
  getAutoChatSettings,
  saveAutoChatSettings,
  listEnabledAutoChatSettings,
  touchAutoChatSettings,
  clearAutoChatProfileReference,
  stopAutoChat,
};

export type AutoChatMode = 'off' | 'draft' | 'auto';

export interface AutoChatSettings {
  id: string;
  ownerUserId: string;
  /** Null for the owner's row, which serves every account without one of its own. */
  accountId: string | null;
  enabled: boolean;
  mode: AutoChatMode;
  engine: 'auto' | 'rules' | 'ai' | 'cli';
  /** The training profile whose style the replies follow. */
  profileId: string | null;
  /** The model service of the engine `ai`. */
  providerId: string | null;
  /** Empty means the command-line engine's own default, here and in the next field. */
  cliModel: string;
  cliEffort: string;
  language: string;
  tone: string;
  /** 0 means no limit, here and in the next field. */
  dailyLimit: number;
  minIntervalMinutes: number;
  activeHoursStart: number;
  activeHoursEnd: number;
  timezone: string;
  /** An empty list means the built-in one, here and in the next field. */
  escalateKeywords: string[];
  guardrails: string[];
  confidenceThreshold: number;
  lastRunAt: string | null;
  updatedAt: string;
}

/** Any other stored value means the automatic choice, so that a damaged row never stops auto-chat. */
export function autoChatEngine(value: unknown): AutoChatSettings['engine'] {
  const engine = String(value ?? '')
    .trim()
    .toLowerCase();
  return engine === 'rules' || engine === 'ai' || engine === 'cli' ? engine : 'auto';
}

type SettingsRow = Stored<
  AutoChatSettings,
  'enabled' | 'engine' | 'escalateKeywords' | 'guardrails' | 'confidenceThreshold'
>;

async function select(
  handle: DatabaseTransaction,
  conditionAndOrder: string,
  params: readonly SqlValue[],
): Promise<AutoChatSettings[]> {
  const { rows } = await handle.query<SettingsRow>(
    `SELECT id, owner_user_id AS "ownerUserId", NULLIF(account_id, '') AS "accountId", enabled, mode, engine,
       profile_id AS "profileId", provider_id AS "providerId", cli_model AS "cliModel",
       cli_effort AS "cliEffort", language, tone, daily_limit AS "dailyLimit",
       min_interval_minutes AS "minIntervalMinutes", active_hours_start AS "activeHoursStart",
       active_hours_end AS "activeHoursEnd", timezone, escalate_keywords_json AS "escalateKeywords",
       guardrails_json AS guardrails, confidence_threshold AS "confidenceThreshold",
       last_run_at AS "lastRunAt", updated_at AS "updatedAt"
     FROM auto_chat_settings WHERE ${conditionAndOrder}`,
    params,
  );
  return rows.map((row) => ({
    ...row,
    enabled: toBoolean(row.enabled),
    engine: autoChatEngine(row.engine),
    escalateKeywords: parseJsonArray(row.escalateKeywords),
    guardrails: parseJsonArray(row.guardrails),
    confidenceThreshold: Number(row.confidenceThreshold),
  }));
}

/** What holds for the account: its own settings, else those of the owner, which this creates, switched off. */
async function getAutoChatSettings(
  handle: DatabaseTransaction,
  owner: string,
  accountId?: string | null,
): Promise<AutoChatSettings> {
  const stored = await findInEffect(handle, owner, accountId);
  if (stored) return stored;
  const row = {
    id: randomUUID(),
    owner_user_id: owner,
    account_id: '',
    escalate_keywords_json: '[]',
    guardrails_json: '[]',
    updated_at: dbTime(now()),
  };
  await insertIfAbsent(handle, 'auto_chat_settings', row, ['owner_user_id', 'account_id']);
  return persisted(await findInEffect(handle, owner, accountId));
}

async function findInEffect(
  handle: DatabaseTransaction,
  owner: string,
  accountId: string | null | undefined,
): Promise<AutoChatSettings | undefined> {
  const [settings] = await select(
    handle,
    "owner_user_id = $1 AND account_id IN ('', $2) ORDER BY account_id DESC",
    [owner, accountId ?? ''],
  );
  return settings;
}

function persisted(settings: AutoChatSettings | undefined): AutoChatSettings {
  if (!settings) throw new Error('Auto chat settings were not persisted');
  return settings;
}

/** The id counts only for a row that is new, and must be a new one then. */
async function saveAutoChatSettings(
  handle: DatabaseTransaction,
  settings: Omit<AutoChatSettings, 'lastRunAt' | 'updatedAt'>,
): Promise<AutoChatSettings> {
  const { id, ownerUserId, accountId } = settings;
  const choices = {
    enabled: settings.enabled ? 1 : 0,
    mode: settings.mode,
    engine: settings.engine,
    profile_id: settings.profileId,
    provider_id: settings.providerId,
    cli_model: settings.cliModel,
    cli_effort: settings.cliEffort,
    language: settings.language,
    tone: settings.tone,
    daily_limit: settings.dailyLimit,
    min_interval_minutes: settings.minIntervalMinutes,
    active_hours_start: settings.activeHoursStart,
    active_hours_end: settings.activeHoursEnd,
    timezone: settings.timezone,
    escalate_keywords_json: JSON.stringify(settings.escalateKeywords),
    guardrails_json: JSON.stringify(settings.guardrails),
    confidence_threshold: settings.confidenceThreshold,
    updated_at: dbTime(now()),
  };
  await upsert(
    handle,
    'auto_chat_settings',
    { id, owner_user_id: ownerUserId, account_id: accountId ?? '', ...choices },
    ['owner_user_id', 'account_id'],
    columnsOf(choices),
  );
  return persisted(await findInEffect(handle, ownerUserId, accountId));
}

/** An owner's own row comes before those of the accounts. */
function listEnabledAutoChatSettings(
  handle: DatabaseTransaction,
  owner: string,
): Promise<AutoChatSettings[]> {
  return select(
    handle,
    `enabled = 1 AND mode <> 'off' AND owner_user_id = $1
     ORDER BY owner_user_id, account_id`,
    [owner],
  );
}

/** Notes a run that was started by hand. */
async function touchAutoChatSettings(
  handle: DatabaseTransaction,
  owner: string,
  accountId?: string | null,
): Promise<void> {
  await handle.query(
    `UPDATE auto_chat_settings SET last_run_at = $3, updated_at = $3
     WHERE owner_user_id = $1 AND account_id = $2`,
    [owner, accountId ?? '', dbTime(now())],
  );
}

/** Comes before the deletion of a training profile. */
async function clearAutoChatProfileReference(handle: DatabaseTransaction, profileId: string): Promise<void> {
  await handle.query(
    'UPDATE auto_chat_settings SET profile_id = NULL, updated_at = $2 WHERE profile_id = $1',
    [profileId, dbTime(now())],
  );
}

/** For the owner and each of their accounts. */
async function stopAutoChat(handle: DatabaseTransaction, owner: string): Promise<void> {
  await handle.query("UPDATE auto_chat_settings SET enabled = 0, mode = 'off' WHERE owner_user_id = $1", [
    owner,
  ]);
}
