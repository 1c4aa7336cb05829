import { BackupRefusal } from '../../../tools/data-safety/backup-error.ts';
import { HISTORY_CONFLICT } from '../../../tools/data-safety/copied-database.ts';

// What the histories of sales and of requirements have in common: a record, and revisions that are only ever added,
// each with the request that made it.

export interface HistoryRecord {
  id: string;
  owner_user_id: string;
  customer_id: string;
  account_id: string;
  conversation_id: string;
}

export interface HistoryRevision {
  id: string;
  record_id: string;
  owner_user_id: string;
  version: number;
  action: string;
  reason: string | null;
  actor_user_id: string;
  created_at: string;
  request_id: string;
  request_json: string;
}

export type Refuse = (detail: string) => Error;

/** An object that was stored as JSON text; nothing is known of its fields. */
export type StoredObject = Record<string, unknown>;

/** The message names the record, so that support can find what disagrees. */
export function historyConflict(subject: '销售' | '需求', recordId: string, detail: string): Error {
  return new BackupRefusal(
    `${subject}合并冲突 ${recordId}: ${detail}；整次数据库合并已回滚，请处理冲突或使用覆盖恢复`,
    HISTORY_CONFLICT,
  );
}

/** The revisions of each record in the order of their versions. */
export function recordHistories<History extends HistoryRecord, Revision extends HistoryRevision>(
  records: readonly History[],
  revisions: readonly Revision[],
  conflict: (recordId: string, detail: string) => Error,
  details: { noRevisions: string; noRecord: string },
): Map<History, Revision[]> {
  const byRecord = Map.groupBy(revisions, (revision) => revision.record_id);
  const histories = new Map<History, Revision[]>();
  for (const record of records) {
    const history = byRecord.get(record.id);
    if (!history) throw conflict(record.id, details.noRevisions);
    histories.set(
      record,
      history.sort((a, b) => a.version - b.version),
    );
    byRecord.delete(record.id);
  }
  for (const recordId of byRecord.keys()) throw conflict(recordId, details.noRecord);
  return histories;
}

export function parseJson(text: string, invalid: () => Error): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw invalid();
  }
}

/** Anything but an object counts as one without fields. */
export function asObject(value: unknown): StoredObject {
  return typeof value === 'object' && value !== null ? { ...value } : {};
}
