import { sameAction } from '../../../shared/conversations/task-mirror.ts';
import type { CustomerEvent } from '../../../shared/crm/analytics.ts';
import type { CustomerFacts, CustomerTask } from '../../../shared/crm/crm-customer.ts';
import { openQuestionKey } from '../../../shared/intelligence/conversation-analysis.ts';
import { compareCodeUnits } from '../../../shared/text.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import type { DatabaseTimestamp } from '../engine/database-timestamp.ts';
import { dbTime, requireOwner } from '../records.ts';
import { listCustomers } from './customer-repository.ts';

export const customerFacts = { loadCustomerFacts };

/** Which messages count: those from a time on, and the newest of each conversation up to now. */
export interface MessageWindow {
  since: string;
  now: number;
}

/**
 * All that is counted of the owner's customers: as many statements for any number of them. They run one after the other,
 * so that on the embedded engine a message that comes in waits for one of them only.
 */
async function loadCustomerFacts(
  handle: DatabaseTransaction,
  owner: string,
  accountId: string | null,
  window: MessageWindow,
): Promise<CustomerFacts> {
  requireOwner(owner);
  return {
    customers: await listCustomers(handle, owner, accountId),
    events: await readEvents(handle, owner, accountId, window),
    tasks: await readTasks(handle, owner, accountId),
  };
}

interface EventRow extends Omit<CustomerEvent, 'currency' | 'amount'> {
  sourceKey: string | null;
  payload: string | null;
}

const isMessage = (alias: string) => `${alias}.kind IN ('message_in', 'message_out')`;

const eventColumns = `e.id, e.customer_id AS "customerId", e.account_id AS "accountId",
  e.conversation_id AS "conversationId", e.kind, e.source, e.result, e.occurred_at AS "occurredAt",
  e.created_at AS "createdAt", e.quote_id AS "quoteId", e.source_key AS "sourceKey"`;

const messageColumns = `${eventColumns}, NULL AS "quoteNumber", NULL AS "quoteRootId", NULL AS "documentType",
  NULL AS payload`;

/** Without those of revoked messages, the oldest first. */
async function readEvents(
  handle: DatabaseTransaction,
  owner: string,
  accountId: string | null,
  { since, now }: MessageWindow,
): Promise<CustomerEvent[]> {
  const from = Math.min(Date.parse(since), now);
  const { rows: noted } = await handle.query<EventRow>(
    `SELECT ${eventColumns}, d.number AS "quoteNumber", d.root_id AS "quoteRootId", d.type AS "documentType",
       d.payload_json AS payload
     FROM followup_events e
     JOIN channel_accounts a ON a.id = e.account_id
     LEFT JOIN workbench_documents d ON d.id = e.quote_id AND d.account_id = e.account_id
     WHERE a.owner_user_id = $1 AND ($2::text IS NULL OR e.account_id = $2) AND NOT ${isMessage('e')}`,
    [owner, accountId],
  );
  const recent = [...noted, ...(await readRecentMessages(handle, owner, accountId, { from, now }))];
  const { rows: revoked } = await handle.query<{ id: string }>(
    `SELECT m.id FROM messages m JOIN channel_accounts a ON a.id = m.account_id
     WHERE m.revoked_at IS NOT NULL AND a.owner_user_id = $1 AND ($2::text IS NULL OR m.account_id = $2)`,
    [owner, accountId],
  );
  const revokedIds = new Set(revoked.map(({ id }) => id));
  const standing = recent.filter(({ sourceKey }) => {
    // Such as "inbound:" or "quote:" with the document's id and a colon, and then the message's id.
    const messageId = sourceKey?.slice(sourceKey.lastIndexOf(':') + 1);
    return !messageId || !revokedIds.has(messageId);
  });
  return [...standing, ...(await readLastMessages(handle, owner, accountId, dbTime(from)))]
    .map(({ sourceKey, payload, ...event }) => ({ ...event, ...moneyOf(payload) }))
    .sort(
      (a, b) =>
        compareCodeUnits(a.occurredAt, b.occurredAt) ||
        compareCodeUnits(a.createdAt, b.createdAt) ||
        compareCodeUnits(a.id, b.id),
    );
}

/** A busy owner has thousands in two months: in parts, none of which holds up a message that comes in. */
const PARTS = 8;

async function readRecentMessages(
  handle: DatabaseTransaction,
  owner: string,
  accountId: string | null,
  { from, now }: { from: number; now: number },
): Promise<EventRow[]> {
  const parts: EventRow[][] = [];
  for (let part = 0; part < PARTS; part++) {
    const bound = (index: number) => dbTime(Math.round(from + ((now - from) / PARTS) * index));
    // Clocks of phones run ahead: the last part has no end.
    const isLast = part === PARTS - 1;
    const { rows } = await handle.query<EventRow>(
      `SELECT ${messageColumns}
       FROM followup_events e JOIN channel_accounts a ON a.id = e.account_id
       WHERE a.owner_user_id = $1 AND ($2::text IS NULL OR e.account_id = $2) AND ${isMessage('e')}
         AND e.occurred_at >= $3 ${isLast ? '' : 'AND e.occurred_at < $4'}`,
      [owner, accountId, bound(part), ...(isLast ? [] : [bound(part + 1)])],
    );
    parts.push(rows);
  }
  return parts.flat();
}

/**
 * The last that each customer wrote in each conversation before a time, and the last that the owner did. The call keeps
 * PostgreSQL from looking them up by account and time, at which many may stand together.
 */
async function readLastMessages(
  handle: DatabaseTransaction,
  owner: string,
  accountId: string | null,
  before: DatabaseTimestamp,
): Promise<EventRow[]> {
  const { rows } = await handle.query<EventRow>(
    `SELECT ${messageColumns}
     FROM (
       SELECT n.customer_id, n.account_id, n.conversation_id, n.kind, MAX(n.occurred_at) AS at
       FROM followup_events n JOIN channel_accounts a ON a.id = n.account_id
       WHERE a.owner_user_id = $1 AND ($2::text IS NULL OR n.account_id = $2) AND n.occurred_at < $3
         AND ${isMessage('n')} AND n.source_key NOT IN (
           SELECT concat(r.direction, ':', r.id) FROM messages r WHERE r.revoked_at IS NOT NULL)
       GROUP BY n.customer_id, n.account_id, n.conversation_id, n.kind) newest
     JOIN followup_events e ON e.customer_id = newest.customer_id AND e.occurred_at = newest.at
       AND concat(e.account_id, '') = newest.account_id AND e.kind = newest.kind
       AND COALESCE(e.conversation_id, '') = COALESCE(newest.conversation_id, '')`,
    [owner, accountId, before],
  );
  return rows;
}

function moneyOf(payload: string | null): Pick<CustomerEvent, 'currency' | 'amount'> {
  const { currency, total } = payload ? JSON.parse(payload) : ({} as Record<string, unknown>);
  return {
    currency: typeof currency === 'string' ? currency : null,
    amount: typeof total === 'number' ? total : null,
  };
}

type TaskRow = Omit<CustomerTask, 'id' | 'kind' | 'done'> & { done?: number };

/** A client task that stands for the next step of its conversation counts once. */
async function readTasks(
  handle: DatabaseTransaction,
  owner: string,
  accountId: string | null,
): Promise<CustomerTask[]> {
  const read = async (kind: CustomerTask['kind'], columns: string, from: string) => {
    const { rows } = await handle.query<TaskRow>(
      `SELECT ${columns}, p.customer_id AS "customerId" FROM ${from}
       JOIN channel_accounts a ON a.id = p.account_id
       WHERE a.owner_user_id = $1 AND ($2::text IS NULL OR p.account_id = $2)`,
      [owner, accountId],
    );
    const prefix = kind === 'client-task' ? '' : `${kind}:`;
    return rows.map((row) => ({
      ...row,
      kind,
      id: prefix + row.taskId,
      done: row.done === 1,
      dueAt: row.dueAt && new Date(row.dueAt).toISOString(),
    }));
  };
  const tasks = await read(
    'client-task',
    't.id AS "taskId", t.conversation_id AS "conversationId", t.text, t.due_at AS "dueAt", t.done',
    'workbench_client_tasks t JOIN contacts p ON p.id = t.contact_id AND t.owner_user_id = $1',
  );
  const followups = await read(
    'followup',
    'f.id AS "taskId", f.conversation_id AS "conversationId", f.reason AS text, f.due_at AS "dueAt"',
    // That nothing is known of a chat yet is no work: it stays among those without a plan.
    `conversation_followups f JOIN conversations c ON c.id = f.conversation_id AND f.status = 'pending'
       AND f.source_key NOT LIKE '${openQuestionKey}:%'
     JOIN contacts p ON p.id = c.contact_id`,
  );
  const steps = await read(
    'workflow',
    'c.id AS "taskId", c.id AS "conversationId", c.next_action AS text, c.due_at AS "dueAt"',
    `conversations c JOIN contacts p ON p.id = c.contact_id
       AND c.next_action <> '' AND c.next_action_status = 'pending'`,
  );
  const open = Map.groupBy(
    tasks.filter(({ done }) => !done),
    ({ conversationId }) => conversationId,
  );
  const isMirrored = (step: CustomerTask) =>
    open.get(step.conversationId)?.some((task) => sameAction(task, step)) ?? false;
  return [...tasks, ...followups, ...steps.filter((step) => !isMirrored(step))];
}
