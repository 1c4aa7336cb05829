import { sameAction } from '../../../shared/conversations/task-mirror.ts';
import { type CustomerEvent, followupKinds, oldestFirst } from '../../../shared/crm/analytics.ts';
import type { CustomerTask } from '../../../shared/crm/crm-customer.ts';
import { openQuestionKey } from '../../../shared/intelligence/conversation-analysis.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import { parameterList } from '../engine/parameter-values.ts';
import { dbTime, requireOwner } from '../records.ts';

/** Which messages count: those from a time on, and the newest of each conversation up to now. */
export interface MessageWindow {
  since: string;
  now: number;
}

const eventColumns = `e.id, e.customer_id AS "customerId", e.account_id AS "accountId",
  e.conversation_id AS "conversationId", e.kind, e.source, e.result, e.occurred_at AS "occurredAt",
  e.created_at AS "createdAt", e.quote_id AS "quoteId"`;

const withDocument = `${eventColumns}, d.number AS "quoteNumber", d.root_id AS "quoteRootId",
  d.type AS "documentType", d.currency, d.total AS amount`;

const withoutDocument = `${eventColumns}, NULL AS "quoteNumber", NULL AS "quoteRootId", NULL AS "documentType",
  NULL AS currency, NULL AS amount`;

const messageKinds = "'message_in', 'message_out'";
const otherKinds = followupKinds.filter((kind) => !messageKinds.includes(kind)).map((kind) => `'${kind}'`);

/**
 * The message that an event came from was not revoked. Its key ends with the message's id, such as "inbound:" or "quote:"
 * with the document's id and a colon, and then that one.
 */
const isStanding = `COALESCE(substr(e.source_key, CASE e.kind
    WHEN 'message_in' THEN 9 WHEN 'message_out' THEN 10 ELSE 8 + length(e.quote_id) END), '')
  NOT IN (SELECT r.id FROM messages r WHERE r.revoked_at IS NOT NULL)`;

/** What happened with these customers, the oldest first. */
export async function readCustomerEvents(
  handle: DatabaseTransaction,
  owner: string,
  accountId: string | null,
  customerIds: readonly string[],
  { since, now }: MessageWindow,
): Promise<CustomerEvent[]> {
  requireOwner(owner);
  if (customerIds.length === 0) return [];
  const from = dbTime(Math.min(Date.parse(since), now));
  const params = [owner, accountId, from, ...customerIds];
  const ofThose = `a.owner_user_id = $1 AND ($2::text IS NULL OR a.id = $2)
    AND e.customer_id IN (${parameterList(customerIds, 4)})`;
  const { rows: recent } = await handle.query<CustomerEvent>(
    `SELECT ${withDocument}
     FROM followup_events e
     JOIN channel_accounts a ON a.id = e.account_id
     LEFT JOIN workbench_documents d ON d.id = e.quote_id AND d.account_id = e.account_id
     WHERE ${ofThose} AND e.kind IN (${otherKinds.join(', ')}) AND ${isStanding}
     UNION ALL
     SELECT ${withoutDocument}
     FROM followup_events e JOIN channel_accounts a ON a.id = e.account_id
     WHERE ${ofThose} AND e.kind IN (${messageKinds}) AND e.occurred_at >= $3 AND ${isStanding}`,
    params,
  );
  // The last that each customer wrote in each conversation before that time, and the last that the owner did.
  const { rows: last } = await handle.query<CustomerEvent>(
    `SELECT ${withoutDocument}
     FROM (
       SELECT e.customer_id, e.account_id, e.conversation_id, e.kind, MAX(e.occurred_at) AS at
       FROM followup_events e JOIN channel_accounts a ON a.id = e.account_id
       WHERE ${ofThose} AND e.kind IN (${messageKinds}) AND e.occurred_at < $3 AND ${isStanding}
       GROUP BY e.customer_id, e.account_id, e.conversation_id, e.kind) newest
     JOIN followup_events e ON e.customer_id = newest.customer_id AND e.occurred_at = newest.at
       AND concat(e.account_id, '') = newest.account_id AND e.kind = newest.kind
       AND COALESCE(e.conversation_id, '') = COALESCE(newest.conversation_id, '')`,
    params,
  );
  return [...recent, ...last].sort(oldestFirst);
}

type TaskRow = Omit<CustomerTask, 'id' | 'kind' | 'done'> & { done?: number };

/** What is to do for these contacts, or was. A client task that stands for the next step of its conversation counts once. */
export async function readCustomerTasks(
  handle: DatabaseTransaction,
  owner: string,
  contactIds: readonly string[],
): Promise<CustomerTask[]> {
  requireOwner(owner);
  if (contactIds.length === 0) return [];
  const read = async (kind: CustomerTask['kind'], columns: string, from: string) => {
    const { rows } = await handle.query<TaskRow>(
      `SELECT ${columns}, p.id AS "contactId", p.customer_id AS "customerId" FROM ${from}
       JOIN channel_accounts a ON a.id = p.account_id
       WHERE a.owner_user_id = $1 AND p.id IN (${parameterList(contactIds, 2)})`,
      [owner, ...contactIds],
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
