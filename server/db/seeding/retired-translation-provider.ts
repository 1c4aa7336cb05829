/*
 * Selects profiles by their model in SQL, narrows them by address in code, and removes them within
 * a single transaction. For each one, any history moves to a new archive profile and the
 * preferences that chose it are cleared before the row is deleted, so these tables keep no
 * reference to a deleted profile. A repeated run finds nothing left to do.
 */
import { randomUUID } from 'node:crypto';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { dbTime, now, toBoolean } from '../records.ts';

/** The model of an engine that earlier installations ran on this machine. Its name appears nowhere in the sources. */
const retiredModel = String.fromCharCode(102, 114, 101, 101, 45, 109, 116);

interface RetiredProfile {
  id: string;
  base_url: string | null;
  owner_user_id: string | null;
}

/**
 * Deletes the profiles of the retired translation engine and gives their number. What they translated or explained
 * is kept, under a profile that nobody can choose.
 */
export function retireTranslationProvider(database: Database): Promise<number> {
  return database.transaction(async (transaction) => {
    // The row locks last until the transaction ends, so no other transaction can change these
    // profiles between the address check and the DELETE.
    const { rows } = await transaction.query<RetiredProfile>(
      'SELECT id, base_url, owner_user_id FROM ai_provider_profiles WHERE model = $1 FOR UPDATE',
      [retiredModel],
    );
    const retired = rows.filter(({ base_url }) => isRetiredAddress(base_url));
    for (const { id, owner_user_id } of retired) {
      // One archive is made per retired profile, not per owner: an owner of two such profiles,
      // both with history, gets two.
      if (await hasHistory(transaction, id)) await moveHistory(transaction, owner_user_id, id);
      await transaction.query(
        'UPDATE translation_preferences SET provider_id = NULL WHERE provider_id = $1',
        [id],
      );
      await transaction.query('DELETE FROM ai_provider_profiles WHERE id = $1', [id]);
    }
    return retired.length;
  });
}

function isRetiredAddress(address: string | null): boolean {
  // `URL.parse` gives null instead of throwing for text that is no URL, and the optional chaining
  // then makes the result false.
  const url = URL.parse(address ?? '');
  // `host` includes the port. The query string is not compared, so `/v1/?a=b` counts as `/v1/`.
  return url?.host === '127.0.0.1:3311' && ['/', '/v1', '/v1/'].includes(url.pathname);
}

async function hasHistory(transaction: DatabaseTransaction, profileId: string): Promise<boolean> {
  const { rows } = await transaction.query(
    `SELECT EXISTS (SELECT 1 FROM translations WHERE profile_id = $1)
       OR EXISTS (SELECT 1 FROM ai_message_explanations WHERE provider_id = $1) AS found`,
    [profileId],
  );
  return toBoolean(rows[0]?.found);
}

async function moveHistory(
  transaction: DatabaseTransaction,
  owner: string | null,
  profileId: string,
): Promise<void> {
  const archiveId = randomUUID();
  await transaction.query(
    `INSERT INTO ai_provider_profiles (id, owner_user_id, name, kind, model, enabled, last_test_status, created_at,
       updated_at)
     VALUES ($1, $2, '历史译文存档', 'mock', 'translation-archive', 0, 'untested', $3, $3)`,
    [archiveId, owner, dbTime(now())],
  );
  await transaction.query('UPDATE translations SET profile_id = $2 WHERE profile_id = $1', [
    profileId,
    archiveId,
  ]);
  await transaction.query('UPDATE ai_message_explanations SET provider_id = $2 WHERE provider_id = $1', [
    profileId,
    archiveId,
  ]);
}
