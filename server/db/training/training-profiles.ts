import { columnsOf, upsert } from '../engine/conditional-writes.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import type { SqlValue } from '../engine/parameter-values.ts';
import { dbTime, now, parseJsonArray, type Stored } from '../records.ts';

/** How each owner writes to customers, as learned from their chats. */
export const trainingProfiles = {
  listTrainingProfiles,
  getTrainingProfile,
  saveTrainingProfile,
  deleteTrainingProfile,
  recordTrainingProfileHit,
};

export interface TrainingProfile {
  id: string;
  ownerUserId: string;
  /** Null for a profile learned from several accounts, or from none. */
  accountId: string | null;
  accountName: string | null;
  name: string;
  /** `empty` when there was nothing to learn from. */
  status: 'ready' | 'empty';
  engine: 'rules' | 'cli' | 'ai' | 'web-import';
  model: string | null;
  sampleCount: number;
  exchangeCount: number;
  conversationCount: number;
  messageCount: number;
  languages: string[];
  tone: string;
  summary: string;
  guidelines: string[];
  signaturePhrases: string[];
  guardrails: string[];
  examples: TrainingExample[];
  /** The first and the last message that it was learned from. */
  sourceFrom: string | null;
  sourceTo: string | null;
  /** Warnings of the training run. */
  error: string | null;
  trainedAt: string;
  createdAt: string;
  updatedAt: string;
  /** How many replies were written with it. */
  hitCount: number;
  lastHitAt: string | null;
  /** The same input gives the same one, and needs no second training. */
  inputFingerprint: string | null;
}

/** What a customer wrote, and our answer. */
interface TrainingExample {
  conversationId: string;
  occurredAt: string;
  inbound: string;
  reply: string;
  score?: number;
}

type ProfileRow = Stored<
  TrainingProfile,
  'languages' | 'guidelines' | 'signaturePhrases' | 'guardrails' | 'examples'
>;

async function select(
  handle: DatabaseTransaction,
  conditionAndOrder: string,
  params: readonly SqlValue[],
): Promise<TrainingProfile[]> {
  const { rows } = await handle.query<ProfileRow>(
    `SELECT p.id, p.owner_user_id AS "ownerUserId", p.account_id AS "accountId", a.name AS "accountName",
       p.name, p.status, p.engine, p.model, p.sample_count AS "sampleCount",
       p.exchange_count AS "exchangeCount", p.conversation_count AS "conversationCount",
       p.message_count AS "messageCount", p.languages_json AS languages, p.tone, p.summary,
       p.guidelines_json AS guidelines, p.signature_phrases_json AS "signaturePhrases",
       p.guardrails_json AS guardrails, p.examples_json AS examples, p.source_from AS "sourceFrom",
       p.source_to AS "sourceTo", p.error, p.trained_at AS "trainedAt", p.created_at AS "createdAt",
       p.updated_at AS "updatedAt", p.hit_count AS "hitCount", p.last_hit_at AS "lastHitAt",
       p.input_fingerprint AS "inputFingerprint"
     FROM training_profiles p
     LEFT JOIN channel_accounts a ON a.id = p.account_id
     WHERE ${conditionAndOrder}`,
    params,
  );
  return rows.map((row) => ({
    ...row,
    languages: parseJsonArray(row.languages),
    guidelines: parseJsonArray(row.guidelines),
    signaturePhrases: parseJsonArray(row.signaturePhrases),
    guardrails: parseJsonArray(row.guardrails),
    examples: parseJsonArray(row.examples),
  }));
}

/** The last trained first. */
function listTrainingProfiles(handle: DatabaseTransaction, owner: string): Promise<TrainingProfile[]> {
  return select(handle, 'p.owner_user_id = $1 ORDER BY p.trained_at DESC, p.created_at DESC', [owner]);
}

async function getTrainingProfile(
  handle: DatabaseTransaction,
  owner: string,
  id: string,
): Promise<TrainingProfile | null> {
  const condition = 'p.id = $1 AND p.owner_user_id = $2';
  const [profile] = await select(handle, condition, [id, owner]);
  return profile ?? null;
}

type Usage = 'hitCount' | 'lastHitAt' | 'inputFingerprint';

/** A profile as its writer gives it; the store knows the account's name and its own times. */
export type NewTrainingProfile = Omit<TrainingProfile, 'accountName' | 'createdAt' | 'updatedAt' | Usage> &
  Partial<Pick<TrainingProfile, Usage>>;

/** A known id gets new content, but stays with its owner. */
async function saveTrainingProfile(
  handle: DatabaseTransaction,
  profile: NewTrainingProfile,
): Promise<TrainingProfile> {
  const { id, ownerUserId, sourceFrom, sourceTo, lastHitAt } = profile;
  const time = dbTime(now());
  const content = {
    account_id: profile.accountId,
    name: profile.name,
    status: profile.status,
    engine: profile.engine,
    model: profile.model,
    sample_count: profile.sampleCount,
    exchange_count: profile.exchangeCount,
    conversation_count: profile.conversationCount,
    message_count: profile.messageCount,
    languages_json: JSON.stringify(profile.languages),
    tone: profile.tone,
    summary: profile.summary,
    guidelines_json: JSON.stringify(profile.guidelines),
    signature_phrases_json: JSON.stringify(profile.signaturePhrases),
    guardrails_json: JSON.stringify(profile.guardrails),
    examples_json: JSON.stringify(profile.examples),
    source_from: sourceFrom && dbTime(sourceFrom),
    source_to: sourceTo && dbTime(sourceTo),
    error: profile.error,
    trained_at: dbTime(profile.trainedAt),
    updated_at: time,
    input_fingerprint: profile.inputFingerprint,
  };
  // A profile that is written over keeps its hits.
  const hits = { hit_count: profile.hitCount ?? 0, last_hit_at: lastHitAt && dbTime(lastHitAt) };
  const row = { id, owner_user_id: ownerUserId, created_at: time, ...hits, ...content };
  await upsert(handle, 'training_profiles', row, ['id'], columnsOf(content));
  const [stored] = await select(handle, 'p.id = $1', [id]);
  if (!stored) throw new Error('Training profile was not persisted');
  return stored;
}

/** False when the owner has no such profile. */
async function deleteTrainingProfile(
  handle: DatabaseTransaction,
  owner: string,
  id: string,
): Promise<boolean> {
  if (!(await getTrainingProfile(handle, owner, id))) return false;
  await handle.query('DELETE FROM training_profiles WHERE id = $1 AND owner_user_id = $2', [id, owner]);
  return true;
}

/** Counts a reply that was written with the profile. */
async function recordTrainingProfileHit(
  handle: DatabaseTransaction,
  owner: string,
  id: string,
): Promise<void> {
  await handle.query(
    `UPDATE training_profiles SET hit_count = hit_count + 1, last_hit_at = $3
     WHERE id = $1 AND owner_user_id = $2`,
    [id, owner, dbTime(now())],
  );
}
