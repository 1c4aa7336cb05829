/*
 * Keeps one row of schedule settings for each owner, covering chat analysis, the daily to-do work
 * and the follow-up sync. The first read creates an ordinary owner's row, while the shared
 * preferences are answered from defaults without being stored. Separate writers handle the
 * cadence, the outcome of a run and the follow-up sync, so that saving one does not reset the
 * others; the cadence and the run outcome both set the next analysis and to-do times. Apart from
 * the defaults, the caller works out when work is next due, and the hours and minutes are only
 * stored here.
 */
import type { Conversation } from '../../../shared/types.ts';
import { conversations } from '../conversations/conversations.ts';
import { columnsOf, insertIfAbsent, updateRow, upsert } from '../engine/conditional-writes.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import { dbTime, now, SHARED_PREFERENCES, type Stored, toBoolean } from '../records.ts';

/** When an owner's scheduled work is due, and how it went. */
export const automationSettings = {
  getAutomationSettings,
  saveAutomationSettings,
  updateAutomationRun,
  saveFollowupSyncSettings,
  updateFollowupSyncState,
  listAutomationConversations,
};

interface AutomationSettings {
  analysisIntervalHours: number;
  /** How chats are analysed; `ai` needs the model service named beside it. */
  intelligenceMode: 'rules' | 'ai';
  intelligenceProviderId: string | null;
  /** Local time in `timezone`, as everywhere here. */
  dailyTodoHour: number;
  dailyTodoMinute: number;
  timezone: string;
  enabled: boolean;
  lastAnalysisAt: string | null;
  nextAnalysisAt: string | null;
  lastDailyTodoAt: string | null;
  nextDailyTodoAt: string | null;
  followupSyncEnabled: boolean;
  followupSyncHour: number;
  followupSyncMinute: number;
  lastFollowupSyncAt: string | null;
  nextFollowupSyncAt: string | null;
  lastRunStatus: string;
  lastRunSummary: string;
  updatedAt: string;
}

/**
 * Derives the primary key from the owner, so 'u1' gets 'settings_u1' and can have one row only.
 * The shared preferences use their own name unprefixed.
 */
const rowId = (owner: string) => (owner === SHARED_PREFERENCES ? owner : `settings_${owner}`);

/**
 * An hour has 3,600,000 milliseconds: called at 12:00 UTC, 6 gives 18:00 UTC.
 */
const hoursFromNow = (hours: number) => new Date(Date.now() + hours * 3_600_000).toISOString();

/**
 * A function rather than a constant, so that the next analysis is counted from each call and not
 * from the start of the process. The 6 in `nextAnalysisAt` repeats `analysisIntervalHours`; change
 * both together.
 */
const defaults = () => ({
  analysisIntervalHours: 6,
  intelligenceMode: 'rules' as const,
  intelligenceProviderId: null,
  dailyTodoHour: 9,
  dailyTodoMinute: 0,
  timezone: 'Asia/Shanghai',
  enabled: true,
  nextAnalysisAt: hoursFromNow(6),
});

/** An owner's settings are created when they are first asked for. */
async function getAutomationSettings(
  handle: DatabaseTransaction,
  owner: string,
): Promise<AutomationSettings> {
  const stored = await find(handle, owner);
  if (stored) return stored;
  // Reached only when the shared preferences have no stored row. Nothing is written, so
  // `nextAnalysisAt` and `updatedAt` are new on each call.
  if (owner === SHARED_PREFERENCES) {
    return {
      ...defaults(),
      lastAnalysisAt: null,
      lastDailyTodoAt: null,
      nextDailyTodoAt: null,
      followupSyncEnabled: false,
      followupSyncHour: 19,
      followupSyncMinute: 0,
      lastFollowupSyncAt: null,
      nextFollowupSyncAt: null,
      lastRunStatus: 'idle',
      lastRunSummary: '尚未运行',
      updatedAt: now(),
    };
  }
  // `defaults()` has no time for the next to-do, which `cadenceColumns` needs, so it is added
  // here: 24 hours from now.
  const cadence = cadenceColumns({ ...defaults(), nextDailyTodoAt: hoursFromNow(24) });
  // Two first reads may both get here. They use the same id, so one insert gives way, and the read
  // that follows returns the row that stands to both.
  await insertIfAbsent(handle, 'automation_settings', newRow(owner, cadence), ['id']);
  return existing(handle, owner);
}

async function find(handle: DatabaseTransaction, owner: string): Promise<AutomationSettings | null> {
  const { rows } = await handle.query<Stored<AutomationSettings, 'enabled' | 'followupSyncEnabled'>>(
    `SELECT analysis_interval_hours AS "analysisIntervalHours", intelligence_mode AS "intelligenceMode",
       intelligence_provider_id AS "intelligenceProviderId", daily_todo_hour AS "dailyTodoHour",
       daily_todo_minute AS "dailyTodoMinute", timezone, enabled, last_analysis_at AS "lastAnalysisAt",
       next_analysis_at AS "nextAnalysisAt", last_daily_todo_at AS "lastDailyTodoAt",
       next_daily_todo_at AS "nextDailyTodoAt", followup_sync_enabled AS "followupSyncEnabled",
       followup_sync_hour AS "followupSyncHour", followup_sync_minute AS "followupSyncMinute",
       last_followup_sync_at AS "lastFollowupSyncAt", next_followup_sync_at AS "nextFollowupSyncAt",
       last_run_status AS "lastRunStatus", last_run_summary AS "lastRunSummary", updated_at AS "updatedAt"
     FROM automation_settings WHERE id = $1`,
    [rowId(owner)],
  );
  const [row] = rows;
  if (!row) return null;
  // The two flags come back in the form in which the database stores them and must be converted;
  // the other fields pass through as read.
  return {
    ...row,
    enabled: toBoolean(row.enabled),
    followupSyncEnabled: toBoolean(row.followupSyncEnabled),
  };
}

/**
 * For use after a write, when a missing row is a failure and not, as in `find`, a normal answer.
 */
async function existing(handle: DatabaseTransaction, owner: string): Promise<AutomationSettings> {
  const settings = await find(handle, owner);
  if (!settings) throw new Error('Automation settings were not persisted');
  return settings;
}

interface AutomationCadence
  extends Pick<
    AutomationSettings,
    | 'analysisIntervalHours'
    | 'intelligenceMode'
    | 'intelligenceProviderId'
    | 'dailyTodoHour'
    | 'dailyTodoMinute'
    | 'timezone'
    | 'enabled'
  > {
  /**
   * Narrower than in `AutomationSettings`: whoever saves a cadence must supply both next times, so
   * saving cannot clear them.
   */
  nextAnalysisAt: string;
  nextDailyTodoAt: string;
}

/**
 * Its keys also decide what saving overwrites, because `saveAutomationSettings` passes them to the
 * upsert. A column added here is replaced on each save.
 */
function cadenceColumns(cadence: AutomationCadence) {
  return {
    analysis_interval_hours: cadence.analysisIntervalHours,
    intelligence_mode: cadence.intelligenceMode,
    intelligence_provider_id: cadence.intelligenceProviderId,
    daily_todo_hour: cadence.dailyTodoHour,
    daily_todo_minute: cadence.dailyTodoMinute,
    timezone: cadence.timezone,
    enabled: cadence.enabled ? 1 : 0,
    next_analysis_at: dbTime(cadence.nextAnalysisAt),
    next_daily_todo_at: dbTime(cadence.nextDailyTodoAt),
    updated_at: dbTime(now()),
  };
}

/**
 * The status and summary apply only to a row that is being created, since the upsert does not list
 * them for updating. The follow-up sync columns are absent and take the table's defaults.
 */
const newRow = (owner: string, cadence: ReturnType<typeof cadenceColumns>) => ({
  id: rowId(owner),
  owner_user_id: owner,
  last_run_status: 'idle',
  last_run_summary: '已保存节奏设置',
  ...cadence,
});

/** Leaves alone how the last run went, and all of the follow-up sync. */
async function saveAutomationSettings(
  handle: DatabaseTransaction,
  input: AutomationCadence & { ownerUserId: string },
): Promise<AutomationSettings> {
  const cadence = cadenceColumns(input);
  const row = newRow(input.ownerUserId, cadence);
  await upsert(handle, 'automation_settings', row, ['id'], columnsOf(cadence));
  return existing(handle, input.ownerUserId);
}

/**
 * Undefined leaves a stored time alone. What null does differs: `updateAutomationRun` ignores it,
 * `updateFollowupSyncState` clears the column.
 */
type Time = string | null | undefined;

/** Notes how a run went. A time that is not given stays, and none can be cleared. */
async function updateAutomationRun(
  handle: DatabaseTransaction,
  owner: string,
  run: {
    status: string;
    summary: string;
    lastAnalysisAt?: Time;
    nextAnalysisAt?: Time;
    lastDailyTodoAt?: Time;
    nextDailyTodoAt?: Time;
  },
): Promise<void> {
  // Called for its side effect: an ordinary owner without a row gets one, which the update below
  // needs since it only changes existing rows.
  await getAutomationSettings(handle, owner);
  // Turns null and an empty string into undefined too, which is why a caller that passes null here
  // leaves the stored time as it was.
  const given = (time: Time) => (time ? dbTime(time) : undefined);
  await updateRow(handle, 'automation_settings', rowId(owner), {
    last_run_status: run.status,
    last_run_summary: run.summary,
    last_analysis_at: given(run.lastAnalysisAt),
    next_analysis_at: given(run.nextAnalysisAt),
    last_daily_todo_at: given(run.lastDailyTodoAt),
    next_daily_todo_at: given(run.nextDailyTodoAt),
    updated_at: dbTime(now()),
  });
}

/** For settings that were read before: nothing is created here. */
async function saveFollowupSyncSettings(
  handle: DatabaseTransaction,
  owner: string,
  input: { enabled: boolean; hour: number; minute: number; nextAt?: Time },
): Promise<void> {
  // Describes the sync as a whole, so a missing `nextAt` becomes null and clears the planned time,
  // for instance when the sync is switched off. The time of the last sync is not touched.
  await updateRow(handle, 'automation_settings', rowId(owner), {
    followup_sync_enabled: input.enabled ? 1 : 0,
    followup_sync_hour: input.hour,
    followup_sync_minute: input.minute,
    next_followup_sync_at: input.nextAt ? dbTime(input.nextAt) : null,
    updated_at: dbTime(now()),
  });
}

/** A time that is not given stays; null clears it. */
async function updateFollowupSyncState(
  handle: DatabaseTransaction,
  owner: string,
  state: { lastFollowupSyncAt?: Time; nextFollowupSyncAt?: Time },
): Promise<void> {
  await getAutomationSettings(handle, owner);
  // `&&` hands null and undefined through unconverted and formats only real times. Passing `{
  // nextFollowupSyncAt: null }` therefore clears the next time and keeps the last one.
  await updateRow(handle, 'automation_settings', rowId(owner), {
    last_followup_sync_at: state.lastFollowupSyncAt && dbTime(state.lastFollowupSyncAt),
    next_followup_sync_at: state.nextFollowupSyncAt && dbTime(state.nextFollowupSyncAt),
    updated_at: dbTime(now()),
  });
}

/** The chats that a run goes through. */
function listAutomationConversations(handle: DatabaseTransaction, owner: string): Promise<Conversation[]> {
  return conversations.listConversations(handle, owner, null);
}
