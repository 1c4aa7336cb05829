import { sameAction } from '../../../shared/conversations/task-mirror.ts';
import type { CustomerEvent } from '../../../shared/crm/analytics.ts';
import type { CustomerFacts, CustomerTask } from '../../../shared/crm/crm-customer.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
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

/** When each customer last wrote in each conversation, and when the owner did. */
const newestMessages = `
  SELECT n.customer_id, n.account_id, COALESCE(n.conversation_id, '') AS chat, n.kind, MAX(n.occurred_at) AS at
  FROM followup_events n JOIN channel_accounts o ON o.id = n.account_id
  WHERE o.owner_user_id = $1 AND n.occurred_at <= $3 AND ${isMessage('n')}
    AND n.source_key NOT IN (
      SELECT concat(r.direction, ':', r.id) FROM messages r WHERE r.revoked_at IS NOT NULL)
  GROUP BY n.customer_id, n.account_id, COALESCE(n.conversation_id, ''), n.kind`;

/** Without those of revoked messages. */
async function readEvents(
  handle: DatabaseTransaction,
  owner: string,
  accountId: string | null,
  { since, now }: MessageWindow,
): Promise<CustomerEvent[]> {
  const { rows } = await handle.query<EventRow>(
    `SELECT e.id, e.customer_id AS "customerId", e.account_id AS "accountId",
         e.conversation_id AS "conversationId", e.kind, e.source, e.result, e.occurred_at AS "occurredAt",
         e.created_at AS "createdAt", e.quote_id AS "quoteId", e.source_key AS "sourceKey",
         d.number AS "quoteNumber", d.root_id AS "quoteRootId", d.type AS "documentType",
         d.payload_json AS payload
       FROM followup_events e
       JOIN channel_accounts a ON a.id = e.account_id
       LEFT JOIN workbench_documents d ON d.id = e.quote_id AND d.account_id = e.account_id
       LEFT JOIN (${newestMessages}) newest ON newest.customer_id = e.customer_id
         AND newest.account_id = e.account_id AND newest.chat = COALESCE(e.conversation_id, '')
         AND newest.kind = e.kind AND newest.at = e.occurred_at
       WHERE a.owner_user_id = $1 AND ($2::text IS NULL OR e.account_id = $2)
         AND (NOT ${isMessage('e')} OR e.occurred_at >= $4 OR newest.at IS NOT NULL)
       ORDER BY e.occurred_at, e.created_at, e.id`,
    [owner, accountId, dbTime(now), dbTime(since)],
  );
  const revoked = await handle.query<{ id: string }>(
    `SELECT m.id FROM messages m JOIN channel_accounts a ON a.id = m.account_id
       WHERE m.revoked_at IS NOT NULL AND a.owner_user_id = $1 AND ($2::text IS NULL OR m.account_id = $2)`,
    [owner, accountId],
  );
  const revokedIds = new Set(revoked.rows.map(({ id }) => id));
  return rows.flatMap(({ sourceKey, payload, ...event }) => {
    // Such as "inbound:" or "quote:" with the document's id and a colon, and then the message's id.
    const messageId = sourceKey?.slice(sourceKey.lastIndexOf(':') + 1);
    return messageId && revokedIds.has(messageId) ? [] : { ...event, ...moneyOf(payload) };
  });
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
    `conversation_followups f JOIN conversations c ON c.id = f.conversation_id AND f.status = 'pending'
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
