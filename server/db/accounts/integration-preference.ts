import type { IntegrationPreference } from '../../../shared/accounts/channel-access.ts';
import { insertIfAbsent } from '../engine/conditional-writes.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import { dbTime, now } from '../records.ts';

/** Which channels an owner prefers. */
export const integrationPreference = {
  getIntegrationPreference,
  updateIntegrationPreference,
  enforceOfficialIntegrationPreference,
};

async function getIntegrationPreference(
  handle: DatabaseTransaction,
  owner: string,
): Promise<IntegrationPreference> {
  const stored = await select(handle, owner);
  if (stored) return stored;
  await insertIfAbsent(
    handle,
    'integration_preferences',
    { id: owner, strategy: 'free_first', default_provider: 'whatsapp_web', updated_at: dbTime(now()) },
    ['id'],
  );
  const created = await select(handle, owner);
  if (!created) throw new Error('Integration preference was not persisted');
  return created;
}

async function select(handle: DatabaseTransaction, id: string): Promise<IntegrationPreference | null> {
  const { rows } = await handle.query<IntegrationPreference>(
    `SELECT strategy, default_provider AS "defaultProvider", updated_at AS "updatedAt"
     FROM integration_preferences WHERE id = $1`,
    [id],
  );
  return rows[0] ?? null;
}

async function updateIntegrationPreference(
  handle: DatabaseTransaction,
  input: Pick<IntegrationPreference, 'strategy' | 'defaultProvider'>,
  owner: string,
): Promise<IntegrationPreference> {
  await getIntegrationPreference(handle, owner);
  await handle.query(
    `UPDATE integration_preferences SET strategy = $2, default_provider = $3, updated_at = $4 WHERE id = $1`,
    [owner, input.strategy, input.defaultProvider, dbTime(now())],
  );
  return getIntegrationPreference(handle, owner);
}

/** For a server that accepts official channels only: takes the unofficial one out of every owner's preference. */
async function enforceOfficialIntegrationPreference(handle: DatabaseTransaction): Promise<void> {
  await handle.query(
    `UPDATE integration_preferences SET strategy = 'official_first', default_provider = 'meta', updated_at = $1
     WHERE strategy = 'free_first' OR default_provider = 'whatsapp_web'`,
    [dbTime(now())],
  );
}
