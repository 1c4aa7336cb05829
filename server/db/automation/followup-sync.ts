// Only stored so far: no feature calls this file yet.

import { randomUUID } from 'node:crypto';
import { columnsOf, updateRow, upsert } from '../engine/conditional-writes.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import type { SqlValue } from '../engine/parameter-values.ts';
import { dbTime, now, type Stored, toBoolean } from '../records.ts';
import { triggerColumn } from './trigger-column.ts';

/** The daily transfer of chats into the CRM: one run for each owner and day, with one item for each chat. */
export const followupSync = {
  claimFollowupSyncRun,
  getFollowupSyncRun,
  listFollowupSyncRuns,
  updateFollowupSyncRun,
  saveFollowupSyncItem,
  listFollowupSyncItems,
  findFollowupSyncItemByActivity,
};

/**
 * One row for each owner and day. Claiming the day again resets it in place, so the counts are
 * those of the latest attempt and not a sum.
 */
interface FollowupSyncRun {
  id: string;
  ownerUserId: string;
  /** The day "YYYY-MM-DD" in `timezone`. */
  runDate: string;
  trigger: string;
  /**
   * A claim sets 'running'; whatever follows comes from the caller of the update.
   */
  status: string;
  timezone: string;
  conversationsScanned: number;
  messageCount: number;
  customersMatched: number;
  activitiesWritten: number;
  leadsCreated: number;
  leadsExisting: number;
  skipped: number;
  ambiguous: number;
  engine: 'cli' | 'ai' | 'none';
  model: string | null;
  /**
   * Stored as 0 or 1 and turned into a boolean on the way out.
   */
  notificationSent: boolean;
  error: string | null;
  summary: string;
  /**
   * Moves forward when the day is claimed again.
   */
  startedAt: string;
  /**
   * Null from the claim until an update sets it.
   */
  finishedAt: string | null;
  updatedAt: string;
}

/** Old rows may still name an engine that is gone. */
const normalizeFollowupSyncEngine = (value: unknown): FollowupSyncRun['engine'] =>
  value === 'cli' || value === 'ai' ? value : 'none';

/**
 * Shared by the reads of runs. The condition becomes part of the SQL as it stands, so callers pass
 * fixed text with $1, $2 and so on, and hand over the values in `params` in the same order.
 */
async function selectRuns(
  handle: DatabaseTransaction,
  conditionAndOrder: string,
  params: readonly SqlValue[],
): Promise<FollowupSyncRun[]> {
  // `Stored` names the two fields whose database form differs from the interface; both are
  // converted below.
  const { rows } = await handle.query<Stored<FollowupSyncRun, 'engine' | 'notificationSent'>>(
    `SELECT id, owner_user_id AS "ownerUserId", run_date AS "runDate", ${triggerColumn(handle)} AS "trigger",
       status, timezone, conversations_scanned AS "conversationsScanned", message_count AS "messageCount",
       customers_matched AS "customersMatched", activities_written AS "activitiesWritten",
       leads_created AS "leadsCreated", leads_existing AS "leadsExisting", skipped, ambiguous, engine, model,
       notification_sent AS "notificationSent", error, summary, started_at AS "startedAt",
       finished_at AS "finishedAt", updated_at AS "updatedAt"
     FROM followup_sync_runs WHERE ${conditionAndOrder}`,
    params,
  );
  // The converted fields come after the spread, so that they replace the raw ones.
  return rows.map((row) => ({
    ...row,
    engine: normalizeFollowupSyncEngine(row.engine),
    notificationSent: toBoolean(row.notificationSent),
  }));
}

/** Starts the day's run, or starts it again: its items stay until the chats are recorded anew. */
async function claimFollowupSyncRun(
  handle: DatabaseTransaction,
  input: Pick<FollowupSyncRun, 'ownerUserId' | 'runDate' | 'trigger' | 'timezone'>,
): Promise<FollowupSyncRun> {
  const { ownerUserId, runDate, trigger, timezone } = input;
  // Read once, so that a claimed run has equal start and update times.
  const time = dbTime(now());
  // Serves twice: as the values of a new row and, through its keys, as the list of columns to
  // overwrite when the day already has one. A column added here is therefore reset by each new
  // claim, while one that has to survive belongs in `row` alone.
  const fresh = {
    [triggerColumn(handle)]: trigger,
    status: 'running',
    timezone,
    conversations_scanned: 0,
    message_count: 0,
    customers_matched: 0,
    activities_written: 0,
    leads_created: 0,
    leads_existing: 0,
    skipped: 0,
    ambiguous: 0,
    engine: 'none',
    model: null,
    notification_sent: 0,
    error: null,
    summary: '',
    started_at: time,
    finished_at: null,
    updated_at: time,
  };
  // This id counts only if the day has no run yet. An existing run keeps its own, and so its
  // items, which refer to it by `run_id`, still belong to it.
  const row: Record<string, SqlValue> = {
    id: `followup_sync_${randomUUID()}`,
    owner_user_id: ownerUserId,
    run_date: runDate,
    ...fresh,
  };
  // Owner and day decide whether this is an insert or a restart, so two claims at the same time
  // end in one row.
  await upsert(handle, 'followup_sync_runs', row, ['owner_user_id', 'run_date'], columnsOf(fresh));
  // Read back by owner and day, not by the id made above, because the stored row may have an older
  // id.
  const [run] = await selectRuns(handle, 'owner_user_id = $1 AND run_date = $2', [ownerUserId, runDate]);
  if (!run) throw new Error('Follow-up sync run was not persisted');
  return run;
}

async function getFollowupSyncRun(
  handle: DatabaseTransaction,
  owner: string,
  id: string,
): Promise<FollowupSyncRun | null> {
  // The owner is part of the condition, so the id of somebody else's run gives null, just like an
  // unknown one.
  const condition = 'id = $1 AND owner_user_id = $2';
  const [run] = await selectRuns(handle, condition, [id, owner]);
  return run ?? null;
}

/** The latest day first, at most 90. */
function listFollowupSyncRuns(
  handle: DatabaseTransaction,
  owner: string,
  limit = 20,
): Promise<FollowupSyncRun[]> {
  // Limits outside 1 to 90 are pulled in: 0 becomes 1 and 500 becomes 90. Days written as
  // YYYY-MM-DD have the same order as text and as dates.
  return selectRuns(handle, 'owner_user_id = $1 ORDER BY run_date DESC LIMIT $2', [
    owner,
    Math.min(Math.max(limit, 1), 90),
  ]);
}

/** Whose run it is, its day and how it started never change. */
async function updateFollowupSyncRun(
  handle: DatabaseTransaction,
  id: string,
  progress: Partial<FollowupSyncRun>,
): Promise<void> {
  // A field missing from `progress` arrives as undefined and its column keeps its value, whereas
  // null is written. That is why the notification flag is converted only when given:
  // Number(undefined) would be NaN. The finish time likewise passes null and undefined on without
  // converting them. The update time changes with each call.
  await updateRow(handle, 'followup_sync_runs', id, {
    status: progress.status,
    conversations_scanned: progress.conversationsScanned,
    message_count: progress.messageCount,
    customers_matched: progress.customersMatched,
    activities_written: progress.activitiesWritten,
    leads_created: progress.leadsCreated,
    leads_existing: progress.leadsExisting,
    skipped: progress.skipped,
    ambiguous: progress.ambiguous,
    engine: progress.engine,
    model: progress.model,
    notification_sent:
      progress.notificationSent === undefined ? undefined : Number(progress.notificationSent),
    error: progress.error,
    summary: progress.summary,
    finished_at: progress.finishedAt && dbTime(progress.finishedAt),
    updated_at: dbTime(now()),
  });
}

/**
 * How one chat fared in one run; `runId` and `conversationKey` together identify it.
 */
interface FollowupSyncItem {
  id: string;
  runId: string;
  ownerUserId: string;
  /** Names the chat within the run. */
  conversationKey: string;
  contactName: string;
  contactPhone: string;
  kind: string;
  status: string;
  /** What the sync found or wrote in the CRM, here and in the next two fields. */
  customerId: string | null;
  leadId: string | null;
  activityId: string | null;
  messageCount: number;
  summary: string;
  error: string | null;
  /**
   * When the chat was first stored in this run; a repetition doesn't change it.
   */
  createdAt: string;
}

/** Stores how the sync of one chat went; a repetition within the run takes its place. */
async function saveFollowupSyncItem(
  handle: DatabaseTransaction,
  item: Omit<FollowupSyncItem, 'id' | 'createdAt'>,
): Promise<void> {
  // What a repetition overwrites. The keys of this object are also the column list for the upsert,
  // so a new outcome field needs adding only here.
  const outcome = {
    contact_name: item.contactName,
    contact_phone: item.contactPhone,
    kind: item.kind,
    status: item.status,
    customer_id: item.customerId,
    lead_id: item.leadId,
    activity_id: item.activityId,
    message_count: item.messageCount,
    summary: item.summary,
    error: item.error,
  };
  // On a repetition the new id and creation time are dropped, because only the outcome columns are
  // updated. The item so keeps its identity and its place in the list.
  await upsert(
    handle,
    'followup_sync_items',
    {
      id: `followup_item_${randomUUID()}`,
      run_id: item.runId,
      owner_user_id: item.ownerUserId,
      conversation_key: item.conversationKey,
      created_at: dbTime(now()),
      ...outcome,
    },
    ['run_id', 'conversation_key'],
    columnsOf(outcome),
  );
}

/**
 * The counterpart of `selectRuns` for items, with the same rule: fixed text in the condition,
 * values in `params`. The rows need no conversion.
 */
async function selectItems(
  handle: DatabaseTransaction,
  conditionAndOrder: string,
  params: readonly SqlValue[],
): Promise<FollowupSyncItem[]> {
  const { rows } = await handle.query<FollowupSyncItem>(
    `SELECT id, run_id AS "runId", owner_user_id AS "ownerUserId", conversation_key AS "conversationKey",
       contact_name AS "contactName", contact_phone AS "contactPhone", kind, status,
       customer_id AS "customerId", lead_id AS "leadId", activity_id AS "activityId",
       message_count AS "messageCount", summary, error, created_at AS "createdAt"
     FROM followup_sync_items WHERE ${conditionAndOrder}`,
    params,
  );
  return rows;
}

/** In the order in which they were first stored, at most 500. */
function listFollowupSyncItems(
  handle: DatabaseTransaction,
  owner: string,
  runId: string,
): Promise<FollowupSyncItem[]> {
  // Items stored at the same moment are ordered by phone, which keeps the list steady between
  // reads.
  return selectItems(
    handle,
    `run_id = $1 AND owner_user_id = $2 ORDER BY created_at, contact_phone LIMIT 500`,
    [runId, owner],
  );
}

/** The latest item that wrote or found this activity of the CRM. */
async function findFollowupSyncItemByActivity(
  handle: DatabaseTransaction,
  owner: string,
  activityId: string,
): Promise<FollowupSyncItem | null> {
  // Several runs may have items with the same activity, so the newest one is taken.
  const [item] = await selectItems(
    handle,
    `activity_id = $1 AND owner_user_id = $2 ORDER BY created_at DESC LIMIT 1`,
    [activityId, owner],
  );
  return item ?? null;
}
