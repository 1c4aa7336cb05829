import { randomUUID } from 'node:crypto';
import { deleteRecordsUnder } from '../accounts/account-removal-rows.ts';
import { audit } from '../audit-log.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import {
  buildInternalPlan,
  type DemoCleanupReport,
  isDemoCrmContact,
  isDemoRule,
} from './demo-cleanup-plan.ts';

interface DemoCleanupResult extends DemoCleanupReport {
  applied: true;
  /** Without what goes with its account. */
  deleted: { accounts: number; routingRules: number; crmContacts: number; mockProfiles: number };
  auditRecordsCreated: number;
}

/** Says what a cleanup would delete, and changes nothing. */
export async function planDemoCleanup(database: DatabaseTransaction): Promise<DemoCleanupReport> {
  return (await buildInternalPlan(database)).report;
}

/**
 * Deletes the demo data if it and the user's own records are still what the plan with this digest has seen. All or
 * nothing: it ends with a proof that every record of the user's own is unchanged.
 */
export async function applyDemoCleanup(
  database: Database,
  expectedPlanDigest: string,
): Promise<DemoCleanupResult> {
  if (!/^[0-9a-f]{64}$/.test(expectedPlanDigest)) throw new Error('A valid cleanup plan digest is required');
  return database.transaction(async (transaction) => {
    await lockTables(transaction);
    const { report } = await buildInternalPlan(transaction);
    if (report.planDigest !== expectedPlanDigest) {
      throw new Error('Cleanup plan changed; run a new dry-run before applying');
    }
    const { counts } = report;
    if (counts.blockedMixedRoutingRules > 0) {
      throw new Error(
        'Cleanup blocked: routing rules that mix Demo and non-Demo accounts must be resolved manually',
      );
    }
    if (!report.hasTargets) {
      const deleted = { accounts: 0, routingRules: 0, crmContacts: 0, mockProfiles: 0 };
      return { ...report, applied: true, deleted, auditRecordsCreated: 0 };
    }
    const deleted = await deleteDemoData(transaction);
    if (
      deleted.accounts !== counts.demoAccounts ||
      deleted.routingRules !== counts.demoRoutingRules ||
      deleted.crmContacts !== counts.demoCrmContacts ||
      deleted.mockProfiles !== counts.removableMockProfiles
    ) {
      throw new Error('Cleanup target counts changed during execution');
    }
    const { report: after } = await buildInternalPlan(transaction);
    if (after.protectedDigest !== report.protectedDigest) {
      throw new Error('Protected data changed during cleanup');
    }
    await audit(transaction, 'maintenance.demo_cleanup', 'system', randomUUID(), 'success', {
      planDigest: report.planDigest,
      deleted,
      cascadeCounts: counts,
    });
    return { ...report, applied: true, deleted, auditRecordsCreated: 1 };
  });
}

/** Keeps all other writers away until the cleanup ends. The embedded engine has no others. */
async function lockTables(transaction: DatabaseTransaction): Promise<void> {
  const tables = [
    'channel_accounts',
    'provider_session_keys',
    'contacts',
    'conversations',
    'messages',
    'translations',
    'routing_rules',
    'crm_contacts',
    'ai_provider_profiles',
    'translation_preferences',
    'meta_app_configs',
    'meta_account_credentials',
  ];
  if (transaction.kind === 'postgres') {
    await transaction.exec(`LOCK TABLE ${tables.join(', ')} IN SHARE ROW EXCLUSIVE MODE`);
  }
  if (transaction.kind === 'mysql') {
    for (const table of tables) await transaction.query(`SELECT COUNT(*) FROM ${table} FOR UPDATE`);
  }
}

async function deleteDemoData(transaction: DatabaseTransaction): Promise<DemoCleanupResult['deleted']> {
  const remove = (rows: string) =>
    deleteReturningCount(transaction, `DELETE FROM ${rows} RETURNING id`, `DELETE FROM ${rows}`);
  // Rules and CRM contacts are known by their accounts, and mock profiles are free once the accounts' messages are gone.
  const routingRules = await remove(`routing_rules WHERE ${isDemoRule}`);
  const crmContacts = await remove(`crm_contacts WHERE ${isDemoCrmContact}`);
  const { rows } = await transaction.query<{ id: string }>(
    `SELECT id FROM channel_accounts WHERE provider = 'demo'`,
  );
  for (const { id } of rows) await deleteRecordsUnder(transaction, id);
  const accounts = await remove(`channel_accounts WHERE provider = 'demo'`);
  const mockProfiles = await remove(`ai_provider_profiles WHERE kind = 'mock'
    AND id NOT IN (SELECT provider_id FROM translation_preferences WHERE provider_id IS NOT NULL)
    AND id NOT IN (SELECT profile_id FROM translations)
    AND id NOT IN (SELECT provider_id FROM ai_message_explanations)`);
  return { accounts, routingRules, crmContacts, mockProfiles };
}

/** Deletes, and gives the number of rows; each engine tells it in its own way. */
export async function deleteReturningCount(
  handle: DatabaseTransaction,
  postgresStatement: string,
  mysqlStatement: string,
): Promise<number> {
  if (handle.kind === 'mysql') return (await handle.query(mysqlStatement)).affectedRows ?? 0;
  return (await handle.query(postgresStatement)).rows.length;
}
