import { randomUUID } from 'node:crypto';
import type { RoutingResolution, RoutingRule } from '../../../shared/accounts/channel-access.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import type { SqlValue } from '../engine/parameter-values.ts';
import { dbTime, now, toBoolean } from '../records.ts';
import { channelAccounts } from './channel-accounts.ts';

export const routingRules = {
  listRoutingRules,
  createRoutingRule,
  getRoutingRule,
  updateRoutingRule,
  deleteRoutingRule,
  resolveRouting,
};

export type RoutingRuleInput = Omit<RoutingRule, 'id' | 'createdAt' | 'updatedAt'>;

interface RoutingRuleRow {
  id: string;
  name: string;
  lead_type: string;
  region: string;
  preferred_account_id: string;
  fallback_account_id: string | null;
  priority: number;
  enabled: unknown;
  created_at: string;
  updated_at: string;
}

function mapRoutingRule(row: RoutingRuleRow): RoutingRule {
  return {
    id: row.id,
    name: row.name,
    leadType: row.lead_type,
    region: row.region,
    preferredAccountId: row.preferred_account_id,
    fallbackAccountId: row.fallback_account_id,
    priority: row.priority,
    enabled: toBoolean(row.enabled),
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  };
}

async function select(
  handle: DatabaseTransaction,
  condition: string,
  params: readonly SqlValue[],
): Promise<RoutingRule[]> {
  const { rows } = await handle.query<RoutingRuleRow>(
    `SELECT * FROM routing_rules WHERE ${condition} ORDER BY priority, created_at`,
    params,
  );
  return rows.map(mapRoutingRule);
}

/** In the order in which they are tried. */
function listRoutingRules(handle: DatabaseTransaction, owner: string): Promise<RoutingRule[]> {
  return select(handle, 'owner_user_id = $1', [owner]);
}

async function getRoutingRule(
  handle: DatabaseTransaction,
  owner: string,
  id: string,
): Promise<RoutingRule | null> {
  const [rule] = await select(handle, 'id = $1 AND owner_user_id = $2', [id, owner]);
  return rule ?? null;
}

async function createRoutingRule(
  handle: DatabaseTransaction,
  input: RoutingRuleInput & { ownerUserId: string | null },
): Promise<RoutingRule> {
  const id = randomUUID();
  await handle.query(
    `INSERT INTO routing_rules (id, name, lead_type, region, preferred_account_id, fallback_account_id, priority,
       enabled, updated_at, created_at, owner_user_id)
     VALUES ($1, $2, $3, $4, $5, $6, $7, $8, $9, $9, $10)`,
    [id, ...changedValues(input), input.ownerUserId],
  );
  const [rule] = await select(handle, 'id = $1', [id]);
  if (!rule) throw new Error('Routing rule was not persisted');
  return rule;
}

/** Null when the owner has no such rule. */
async function updateRoutingRule(
  handle: DatabaseTransaction,
  owner: string,
  id: string,
  input: RoutingRuleInput,
): Promise<RoutingRule | null> {
  await handle.query(
    `UPDATE routing_rules SET name = $2, lead_type = $3, region = $4, preferred_account_id = $5,
       fallback_account_id = $6, priority = $7, enabled = $8, updated_at = $9
     WHERE id = $1 AND owner_user_id = $10`,
    [id, ...changedValues(input), owner],
  );
  return getRoutingRule(handle, owner, id);
}

const changedValues = (input: RoutingRuleInput) => [
  input.name,
  input.leadType,
  input.region,
  input.preferredAccountId,
  input.fallbackAccountId,
  input.priority,
  input.enabled ? 1 : 0,
  dbTime(now()),
];

/** False when there was none to delete. */
async function deleteRoutingRule(handle: DatabaseTransaction, owner: string, id: string): Promise<boolean> {
  if (!(await getRoutingRule(handle, owner, id))) return false;
  await handle.query('DELETE FROM routing_rules WHERE id = $1 AND owner_user_id = $2', [id, owner]);
  return true;
}

/** Which account takes a lead. The first rule that fits decides, also when neither of its accounts is connected. */
async function resolveRouting(
  handle: DatabaseTransaction,
  owner: string,
  leadType: string,
  region: string,
): Promise<RoutingResolution> {
  const rule = (await listRoutingRules(handle, owner)).find(
    (candidate) =>
      candidate.enabled &&
      ['', leadType].includes(candidate.leadType) &&
      ['', region].includes(candidate.region),
  );
  if (!rule) return { rule: null, preferred: null, fallback: null, account: null, selectionReason: null };
  const preferred = await channelAccounts.getAccount(handle, owner, rule.preferredAccountId);
  const fallback = rule.fallbackAccountId
    ? await channelAccounts.getAccount(handle, owner, rule.fallbackAccountId)
    : null;
  const found = { rule, preferred, fallback };
  if (preferred?.status === 'connected') {
    return { ...found, account: preferred, selectionReason: 'preferred_online' };
  }
  if (fallback?.status === 'connected') {
    return { ...found, account: fallback, selectionReason: 'fallback_online' };
  }
  return { ...found, account: null, selectionReason: 'no_online_account' };
}
