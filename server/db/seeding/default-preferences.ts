import { insertIfAbsent } from '../engine/conditional-writes.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import { dbTime, now, SHARED_PREFERENCES } from '../records.ts';

/**
 * Restores what is missing of the installation's own preferences, with which every owner starts. It runs at each
 * start and never changes a row that is there.
 */
export async function seed(database: DatabaseTransaction): Promise<void> {
  const row = { id: SHARED_PREFERENCES, updated_at: dbTime(now()) };
  await insertIfAbsent(
    database,
    'integration_preferences',
    { ...row, strategy: 'free_first', default_provider: 'whatsapp_web' },
    ['id'],
  );
  await insertIfAbsent(database, 'media_retention_settings', { ...row, mode: 'days', retention_days: 90 }, [
    'id',
  ]);
  await insertIfAbsent(
    database,
    'translation_preferences',
    { ...row, auto_translate: 0, target_language: 'zh-CN', provider_id: null, crm_auto_create: 0 },
    ['id'],
  );
}
