import { createHash, randomUUID } from 'node:crypto';
import { TRANSLATION_LEASE_MS, TRANSLATION_REST_MS } from '../../../shared/translation/translation-lease.ts';
import type { Translation } from '../../../shared/types.ts';
import { insertIfAbsent } from '../engine/conditional-writes.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { mapTranslation, type TranslationRow, translationColumns } from '../messages/message-rows.ts';
import { dbTime, now } from '../records.ts';

/**
 * A translation is looked up before it is made, and made by one attempt at a time: that attempt holds a lease, and
 * only its holder may write the result. What the user has corrected, no machine touches again.
 */
export const translations = {
  createPendingTranslation,
  getTranslation,
  claimTranslation,
  completeTranslation,
  failTranslation,
  editTranslation,
};

interface TranslationRequest
  extends Pick<
    Translation,
    'messageId' | 'sourceLanguage' | 'targetLanguage' | 'profileId' | 'model' | 'trigger'
  > {}

/** The user's own version if there is one, else the one of this model, else a new one that waits for an attempt. */
async function createPendingTranslation(
  handle: DatabaseTransaction,
  request: TranslationRequest,
): Promise<Translation> {
  const { messageId, targetLanguage, profileId, model } = request;
  const version = promptVersion(model);
  const find = async () => {
    const [translation] = await select(
      handle,
      `t.message_id = $1 AND t.target_language = $2 AND t.profile_id = $3
         AND (t.edited_by_user = true OR t.prompt_version = $4)
       ORDER BY t.edited_by_user DESC, t.updated_at DESC LIMIT 1`,
      [messageId, targetLanguage, profileId, version],
    );
    return translation;
  };
  const stored = await find();
  if (stored) return stored;
  const time = dbTime(now());
  await insertIfAbsent(
    handle,
    'translations',
    {
      id: randomUUID(),
      message_id: messageId,
      source_language: request.sourceLanguage,
      target_language: targetLanguage,
      profile_id: profileId,
      model,
      trigger_type: request.trigger,
      status: 'pending',
      prompt_version: version,
      created_at: time,
      updated_at: time,
    },
    ['message_id', 'target_language', 'profile_id', 'prompt_version'],
  );
  const translation = await find();
  if (!translation) throw new Error('Translation was not persisted');
  return translation;
}

/** Another model translates anew. */
function promptVersion(model: string): string {
  return `translate-v2:${createHash('sha256').update(model).digest('hex').slice(0, 40)}`;
}

async function getTranslation(handle: DatabaseTransaction, id: string): Promise<Translation | null> {
  const [translation] = await select(handle, 't.id = $1', [id]);
  return translation ?? null;
}

async function select(
  handle: DatabaseTransaction,
  condition: string,
  params: readonly string[],
): Promise<Translation[]> {
  const { rows } = await handle.query<TranslationRow>(
    `SELECT ${translationColumns} FROM translations t WHERE ${condition}`,
    params,
  );
  return rows.map(mapTranslation);
}

/** Whether this attempt may now ask the model. `manual` says that the user wants it. */
async function claimTranslation(
  handle: DatabaseTransaction,
  id: string,
  attemptId: string,
  manual: boolean,
): Promise<boolean> {
  const time = Date.now();
  await handle.query(
    `UPDATE translations SET attempt_id = $2, status = 'pending', error = NULL, updated_at = $3
     WHERE id = $1 AND edited_by_user = false AND (
       (status <> 'translated' AND attempt_id IS NULL)
       OR (status = 'pending' AND updated_at < $4)
       OR (status = 'failed' AND ($5::boolean OR updated_at < $6)))`,
    [
      id,
      attemptId,
      dbTime(time),
      dbTime(time - TRANSLATION_LEASE_MS),
      manual,
      dbTime(time - TRANSLATION_REST_MS),
    ],
  );
  const { rows } = await handle.query(
    `SELECT id FROM translations
     WHERE id = $1 AND attempt_id = $2 AND status = 'pending' AND edited_by_user = false`,
    [id, attemptId],
  );
  return rows.length > 0;
}

/** The translation as it then stands, which is another than the given one if the attempt had lost its lease. */
function completeTranslation(
  handle: DatabaseTransaction,
  id: string,
  text: string,
  tokenUsage: number,
  attemptId?: string | null,
): Promise<Translation | null> {
  const result = `status = 'translated', translated_text = $4, error = NULL, token_usage = $5`;
  return finishAttempt(handle, id, attemptId, result, [text, tokenUsage]);
}

function failTranslation(
  handle: DatabaseTransaction,
  id: string,
  error: string,
  attemptId?: string | null,
): Promise<Translation | null> {
  return finishAttempt(handle, id, attemptId, `status = 'failed', error = $4`, [error]);
}

async function finishAttempt(
  handle: DatabaseTransaction,
  id: string,
  attemptId: string | null | undefined,
  result: string,
  values: (string | number)[],
): Promise<Translation | null> {
  await handle.query(
    `UPDATE translations SET updated_at = $3, ${result}
     WHERE id = $1 AND status = 'pending' AND edited_by_user = false AND ($2::text IS NULL OR attempt_id = $2)`,
    [id, attemptId, dbTime(now()), ...values],
  );
  return getTranslation(handle, id);
}

/** Replaces the text by the user's own; null for what is not translated, was revoked or belongs to somebody else. */
async function editTranslation(
  database: Database,
  owner: string,
  id: string,
  messageId: string,
  text: string,
): Promise<Translation | null> {
  const edited = await database.transaction(async (transaction) => {
    const { rows } = await transaction.query(
      `SELECT id FROM translations
       WHERE id = $1 AND message_id = $2 AND status = 'translated' AND EXISTS (
         SELECT 1 FROM messages m JOIN channel_accounts a ON a.id = m.account_id
         WHERE m.id = translations.message_id AND m.revoked_at IS NULL AND a.owner_user_id = $3)
       FOR UPDATE`,
      [id, messageId, owner],
    );
    if (rows.length === 0) return false;
    await transaction.query(
      'UPDATE translations SET translated_text = $2, edited_by_user = true, updated_at = $3 WHERE id = $1',
      [id, text, dbTime(now())],
    );
    return true;
  });
  return edited ? getTranslation(database, id) : null;
}
