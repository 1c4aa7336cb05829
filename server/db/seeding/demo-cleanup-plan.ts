import { createHash } from 'node:crypto';
import type { DatabaseTransaction } from '../engine/database.ts';
import { isDemoAccount } from './demo-data.ts';

const demoMessages = `SELECT id FROM messages WHERE account_id ${isDemoAccount}`;
const demoContacts = `SELECT id FROM contacts WHERE account_id ${isDemoAccount}`;

export const isDemoCrmContact = `(source = 'demo' OR source_contact_id IN (${demoContacts}))`;

/** A rule of demo accounts alone; without a fallback, its preferred account decides. */
export const isDemoRule = `(preferred_account_id ${isDemoAccount}
  AND COALESCE(fallback_account_id, preferred_account_id) ${isDemoAccount})`;

const isMixedRule = `(preferred_account_id ${isDemoAccount} AND fallback_account_id NOT ${isDemoAccount}
  OR preferred_account_id NOT ${isDemoAccount} AND fallback_account_id ${isDemoAccount})`;

/** A model service that a preference names, or that translated or explained a message of the user's own. */
const isInUse = `(id IN (SELECT provider_id FROM translation_preferences WHERE provider_id IS NOT NULL)
  OR id IN (SELECT profile_id FROM translations WHERE message_id NOT IN (${demoMessages}))
  OR id IN (SELECT provider_id FROM ai_message_explanations WHERE message_id NOT IN (${demoMessages})))`;

const removableMockProfiles = `ai_provider_profiles WHERE kind = 'mock' AND NOT ${isInUse}`;

// Every set gives the rows' ids and their version stamps, which show that a row has changed.
const rows = (source: string, marker = 'updated_at') => `SELECT id, ${marker} AS marker FROM ${source}`;

const ruleMarker = [
  'updated_at::text',
  'name',
  'lead_type',
  'region',
  'preferred_account_id',
  `COALESCE(fallback_account_id, '')`,
  'priority::text',
  'enabled::text',
].join(` || ':' || `);

/** What the cleanup deletes, and the mock profiles that stay because they are in use. */
const targetSets = {
  accounts: rows(`channel_accounts WHERE provider = 'demo'`),
  contacts: rows(`contacts WHERE account_id ${isDemoAccount}`),
  conversations: rows(`conversations WHERE account_id ${isDemoAccount}`),
  messages: rows(`messages WHERE account_id ${isDemoAccount}`, 'created_at'),
  translations: rows(`translations WHERE message_id IN (${demoMessages})`),
  routingRules: rows(`routing_rules WHERE ${isDemoRule}`),
  crmContacts: rows(`crm_contacts WHERE ${isDemoCrmContact}`, 'created_at'),
  removableMockProfiles: rows(removableMockProfiles),
  removableMockTranslations: rows(
    `translations WHERE message_id IN (${demoMessages}) AND profile_id IN (SELECT id FROM ${removableMockProfiles})`,
  ),
  blockedMockProfiles: rows(`ai_provider_profiles WHERE kind = 'mock' AND ${isInUse}`),
};

/** What the cleanup must leave as it is. */
const protectedSets = {
  accounts: rows(`channel_accounts WHERE provider <> 'demo'`),
  contacts: rows(`contacts WHERE account_id NOT ${isDemoAccount}`),
  conversations: rows(`conversations WHERE account_id NOT ${isDemoAccount}`),
  messages: rows(`messages WHERE account_id NOT ${isDemoAccount}`, 'created_at'),
  translations: rows(`translations WHERE message_id NOT IN (${demoMessages})`),
  sessionKeys: `SELECT account_id || ':' || key_type || ':' || key_id AS id,
      updated_at::text || ':' || cipher_text AS marker
    FROM provider_session_keys WHERE account_id NOT ${isDemoAccount}`,
  crmContacts: rows(`crm_contacts WHERE NOT ${isDemoCrmContact}`, 'created_at'),
  aiProfiles: rows(`ai_provider_profiles WHERE kind <> 'mock' OR ${isInUse}`),
  metaApps: rows('meta_app_configs'),
  metaCredentials: `SELECT account_id AS id, updated_at AS marker
    FROM meta_account_credentials WHERE account_id NOT ${isDemoAccount}`,
  routingRules: rows(`routing_rules WHERE NOT ${isDemoRule}`, ruleMarker),
  blockedMixedRoutingRules: rows(`routing_rules WHERE ${isMixedRule}`, ruleMarker),
};

type Snapshot<SetName extends string> = Record<SetName, { id: string; marker: string }[]>;

/** What the person who cleans up reads and confirms; its digest is the confirmation. */
export type DemoCleanupReport = Awaited<ReturnType<typeof buildInternalPlan>>['report'];

/** Reads everything that the cleanup would delete or has to leave alone. Each change there changes the plan's digest. */
export async function buildInternalPlan(handle: DatabaseTransaction) {
  const targetSnapshot = await takeSnapshot(handle, targetSets);
  const protectedSnapshot = await takeSnapshot(handle, protectedSets);
  const protectedDigest = digest(protectedSnapshot);
  const counts = {
    demoAccounts: targetSnapshot.accounts.length,
    demoContacts: targetSnapshot.contacts.length,
    demoConversations: targetSnapshot.conversations.length,
    demoMessages: targetSnapshot.messages.length,
    demoTranslations: targetSnapshot.translations.length,
    demoRoutingRules: targetSnapshot.routingRules.length,
    blockedMixedRoutingRules: protectedSnapshot.blockedMixedRoutingRules.length,
    demoCrmContacts: targetSnapshot.crmContacts.length,
    removableMockProfiles: targetSnapshot.removableMockProfiles.length,
    removableMockTranslations: targetSnapshot.removableMockTranslations.length,
    blockedMockProfiles: targetSnapshot.blockedMockProfiles.length,
  };
  const report = {
    planDigest: digest({ targetSnapshot, protectedDigest }),
    protectedDigest,
    counts,
    protectedCounts: Object.fromEntries(
      Object.entries(protectedSnapshot).map(([name, entries]) => [name, entries.length]),
    ) as Record<keyof typeof protectedSets, number>,
    hasTargets:
      counts.demoAccounts + counts.demoRoutingRules + counts.demoCrmContacts + counts.removableMockProfiles >
      0,
  };
  return { targetSnapshot, protectedSnapshot, report };
}

async function takeSnapshot<SetName extends string>(
  handle: DatabaseTransaction,
  sets: Record<SetName, string>,
): Promise<Snapshot<SetName>> {
  const snapshot: Partial<Snapshot<string>> = {};
  for (const [name, statement] of Object.entries<string>(sets)) {
    const { rows } = await handle.query<{ id: string; marker: string | null }>(`${statement} ORDER BY id`);
    snapshot[name] = rows.map(({ id, marker }) => ({ id, marker: marker ?? '' }));
  }
  return snapshot as Snapshot<SetName>;
}

function digest(value: object): string {
  return createHash('sha256').update(JSON.stringify(value)).digest('hex');
}
