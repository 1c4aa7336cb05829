import { randomUUID } from 'node:crypto';
import type { AiProfile } from '../../../shared/ai-models/ai-profile.ts';
import { chatCompletionsEndpoint } from '../../../shared/ai-models/chat-completions-endpoint.ts';
import { insertRow } from '../engine/conditional-writes.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import type { SqlValue } from '../engine/parameter-values.ts';
import { retryTransaction } from '../engine/retry-transaction.ts';
import { dbTime, now, requireOwner, toBoolean } from '../records.ts';
import { changeSettingsDocument, readSettingsDocument } from '../settings/settings-document.ts';

/** The model services of each owner. A deleted one keeps its row, since translations and explanations name it. */
export const aiProfiles = {
  listAiProfiles,
  aiProfilesOfAllOwners,
  getAiProfile,
  createAiProfile,
  editAiProfile,
  updateAiProfileTest,
  defaultAiProviderId,
  saveDefaultAiProvider,
  deleteAiProfile,
};

/** With the sealed key, for the server alone. */
export interface AiProfileSecret extends AiProfile {
  apiKeyCipher: string | null;
}

interface AiProfileRow {
  id: string;
  name: string;
  kind: AiProfile['kind'];
  base_url: string | null;
  api_key_cipher: string | null;
  api_key_mask: string | null;
  model: string;
  enabled: unknown;
  last_test_status: AiProfile['lastTestStatus'];
  last_test_error: string | null;
  created_at: string;
  updated_at: string;
}

export function mapAiProfile(row: AiProfileRow): AiProfile {
  return {
    id: row.id,
    name: row.name,
    kind: row.kind,
    baseUrl: row.base_url,
    apiKeyMask: row.api_key_mask,
    model: row.model,
    enabled: toBoolean(row.enabled),
    lastTestStatus: row.last_test_status,
    lastTestError: row.last_test_error,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  };
}

async function select(
  handle: DatabaseTransaction,
  condition: string,
  params: readonly SqlValue[],
): Promise<AiProfileSecret[]> {
  const { rows } = await handle.query<AiProfileRow>(
    `SELECT * FROM ai_provider_profiles WHERE enabled = 1 AND ${condition} ORDER BY created_at`,
    params,
  );
  return rows.map((row) => ({ ...mapAiProfile(row), apiKeyCipher: row.api_key_cipher }));
}

/** Oldest first. */
async function listAiProfiles(handle: DatabaseTransaction, owner: string): Promise<AiProfile[]> {
  return (await select(handle, 'owner_user_id = $1', [owner])).map(withoutKey);
}

async function aiProfilesOfAllOwners(handle: DatabaseTransaction): Promise<AiProfile[]> {
  return (await select(handle, 'TRUE', [])).map(withoutKey);
}

async function getAiProfile(
  handle: DatabaseTransaction,
  owner: string,
  id: string,
): Promise<AiProfileSecret | null> {
  const [profile] = await select(handle, 'id = $1 AND owner_user_id = $2', [id, owner]);
  return profile ?? null;
}

interface NewAiProfile {
  name: string;
  kind: AiProfile['kind'];
  model: string;
  baseUrl?: string | null | undefined;
  apiKeyCipher?: string | null | undefined;
  apiKeyMask?: string | null | undefined;
  ownerUserId: string | null;
}

/** The default in effect stays the default; an owner's first usable model service becomes it. */
async function createAiProfile(database: Database, input: NewAiProfile): Promise<AiProfileSecret> {
  const { ownerUserId: owner, kind } = input;
  const previousDefault = owner && kind === 'openai' ? await defaultAiProviderId(database, owner) : null;
  const id = randomUUID();
  const time = dbTime(now());
  await insertRow(database, 'ai_provider_profiles', {
    id,
    owner_user_id: owner,
    name: input.name,
    kind,
    base_url: input.baseUrl ? chatCompletionsEndpoint(input.baseUrl) : null,
    api_key_cipher: input.apiKeyCipher,
    api_key_mask: input.apiKeyMask,
    model: input.model,
    enabled: 1,
    last_test_status: 'untested',
    created_at: time,
    updated_at: time,
  });
  if (owner && kind === 'openai' && input.baseUrl) {
    await saveDefaultAiProvider(database, owner, previousDefault ?? id);
  }
  const [profile] = await select(database, 'id = $1', [id]);
  if (!profile) throw new Error('AI profile was not persisted');
  return profile;
}

/** Null when the owner has no such model service. A changed one counts as untested. */
async function editAiProfile(
  handle: DatabaseTransaction,
  owner: string,
  id: string,
  input: { name: string; baseUrl: string; model: string } & Pick<
    AiProfileSecret,
    'apiKeyCipher' | 'apiKeyMask'
  >,
): Promise<AiProfile | null> {
  requireOwner(owner);
  await handle.query(
    `UPDATE ai_provider_profiles SET name = $3, base_url = $4, model = $5, api_key_cipher = $6, api_key_mask = $7,
       last_test_status = 'untested', last_test_error = NULL, updated_at = $8
     WHERE id = $1 AND owner_user_id = $2 AND enabled = 1`,
    [
      id,
      owner,
      input.name,
      chatCompletionsEndpoint(input.baseUrl),
      input.model,
      input.apiKeyCipher,
      input.apiKeyMask,
      dbTime(now()),
    ],
  );
  const profile = await getAiProfile(handle, owner, id);
  return profile && withoutKey(profile);
}

/** As its owner may see it. */
export function withoutKey({ apiKeyCipher: _, ...profile }: AiProfileSecret): AiProfile {
  return profile;
}

async function updateAiProfileTest(
  handle: DatabaseTransaction,
  id: string,
  status: AiProfile['lastTestStatus'],
  error: string | null,
): Promise<void> {
  await handle.query(
    `UPDATE ai_provider_profiles SET last_test_status = $2, last_test_error = $3, updated_at = $4 WHERE id = $1`,
    [id, status, error, dbTime(now())],
  );
}

/** The owner's choice while it is usable, else the newest that passed its test, else the newest. */
async function defaultAiProviderId(handle: DatabaseTransaction, owner: string): Promise<string | null> {
  const chosen = (await readSettingsDocument(handle, owner))?.aiProviderId;
  const usable = (await listAiProfiles(handle, owner)).filter(
    ({ kind, baseUrl }) => kind === 'openai' && baseUrl,
  );
  const profile =
    usable.find(({ id }) => id === chosen) ??
    usable.findLast(({ lastTestStatus }) => lastTestStatus === 'success') ??
    usable.at(-1);
  return profile?.id ?? null;
}

async function saveDefaultAiProvider(database: Database, owner: string, id: string): Promise<void> {
  await retryTransaction(database, (transaction) =>
    changeSettingsDocument(transaction, owner, { aiProviderId: id }),
  );
}

/** Takes address and key out of the row and hides it. False when there was none to delete. */
async function deleteAiProfile(handle: DatabaseTransaction, owner: string, id: string): Promise<boolean> {
  if (!(await getAiProfile(handle, owner, id))) return false;
  await handle.query(
    `UPDATE ai_provider_profiles SET enabled = 0, base_url = NULL, api_key_cipher = NULL, api_key_mask = NULL,
       last_test_error = NULL, updated_at = $3
     WHERE id = $1 AND enabled = 1 AND owner_user_id = $2`,
    [id, owner, dbTime(now())],
  );
  return true;
}
