/*
 * Exercises the automation stores against one test database, with all four stores bound so that
 * calls leave out the handle. Each test makes its own random owner, so the rows of one test don't
 * turn up in the lists of another. Most steps write something and read it back, to show which
 * columns an update touches and which it leaves alone. Claims are also made concurrently through
 * Promise.all, because two callers must not both win or leave two rows.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { bindStores } from '../bind-stores.ts';
import { SHARED_PREFERENCES } from '../records.ts';
import { automationDeliveries } from './automation-deliveries.ts';
import { automationRuns } from './automation-runs.ts';
import { automationSettings } from './automation-settings.ts';
import { followupSync } from './followup-sync.ts';

const database = await testDatabase();
/**
 * Binding throws when two stores have a function of the same name, so a clash stops the file here,
 * before a test runs.
 */
const store = bindStores(database, automationDeliveries, automationRuns, automationSettings, followupSync);
const time = '2024-05-01T08:00:00.000Z';

test('settings, the last run and the follow-up sync leave each other alone', async () => {
  const owner = randomUUID();
  // Both reads must succeed for Promise.all to resolve, although nothing has been saved for this
  // owner yet.
  const [first] = await Promise.all([1, 2].map(() => store.getAutomationSettings(owner)));
  expect(first).toMatchObject({
    analysisIntervalHours: 6,
    intelligenceMode: 'rules',
    dailyTodoHour: 9,
    enabled: true,
    followupSyncEnabled: false,
    followupSyncHour: 19,
    lastRunStatus: 'idle',
    lastRunSummary: '已保存节奏设置',
  });
  // Rounding hides the moments between the read and this check: 5.9999 hours count as 6. A missing
  // date becomes NaN, which equals neither expected number.
  const hoursUntil = (due: string | null | undefined) =>
    Math.round((Date.parse(due ?? '') - Date.now()) / 3.6e6);
  // The analysis is due after its interval of 6 hours. The daily list is due a full 24 hours from
  // now, whatever hour of the day the test runs at.
  expect([first?.nextAnalysisAt, first?.nextDailyTodoAt].map(hoursUntil)).toEqual([6, 24]);
  // Only narrows the type; the expectations above have already failed if there is nothing.
  if (!first) return;

  const sync = { enabled: true, hour: 20, minute: 30, nextAt: time };
  await store.saveFollowupSyncSettings(owner, sync);
  await store.updateFollowupSyncState(owner, { lastFollowupSyncAt: time });
  await store.updateAutomationRun(owner, {
    status: 'success',
    summary: '3 条待办',
    lastAnalysisAt: time,
  });
  // The null doesn't erase the time of the last analysis: the result below still has the one from
  // the successful run, next to the failed status.
  await store.updateAutomationRun(owner, { status: 'failed', summary: '超时', lastAnalysisAt: null });
  const cadence = { nextAnalysisAt: time, nextDailyTodoAt: time, dailyTodoHour: 7, enabled: false };
  // `first` was read before the other writes and still says that the sync is off and the last run
  // idle. The result has the newer values, so saving the cadence must not write those stale
  // fields.
  const saved = await store.saveAutomationSettings({ ...first, ...cadence, ownerUserId: owner });
  expect(saved).toEqual({
    ...first,
    ...cadence,
    followupSyncEnabled: true,
    followupSyncHour: 20,
    followupSyncMinute: 30,
    nextFollowupSyncAt: time,
    lastFollowupSyncAt: time,
    lastAnalysisAt: time,
    lastRunStatus: 'failed',
    lastRunSummary: '超时',
    updatedAt: expect.any(String),
  });
  // Here null does clear the field, unlike the analysis time above, while the last sync time,
  // which isn't mentioned, stays.
  await store.updateFollowupSyncState(owner, { nextFollowupSyncAt: null });
  expect(await store.getAutomationSettings(owner)).toMatchObject({
    nextFollowupSyncAt: null,
    lastFollowupSyncAt: time,
  });
  expect(await store.getAutomationSettings(SHARED_PREFERENCES)).toMatchObject({
    nextDailyTodoAt: null,
    lastRunSummary: '尚未运行',
  });
});

test('a run reports its progress', async () => {
  const ownerUserId = randomUUID();
  const run = await store.createAutomationRun({ ownerUserId, trigger: 'manual', totalConversations: 3 });
  expect(run).toMatchObject({
    ownerUserId,
    trigger: 'manual',
    status: 'running',
    totalConversations: 3,
    skipped: 0,
  });
  // The second update doesn't mention `skipped`, so the 1 written here must still be there at the
  // end.
  await store.updateAutomationRunProgress(run.id, { currentConversation: 'Maria', skipped: 1 });
  const progress = { status: 'success', currentConversation: null, finishedAt: time } as const;
  const finished = await store.updateAutomationRunProgress(run.id, progress);
  expect(finished).toEqual({ ...run, ...progress, skipped: 1, updatedAt: expect.any(String) });
  expect(await store.updateAutomationRunProgress('missing', { skipped: 1 })).toBeNull();
  await store.createAutomationRun({ ownerUserId, trigger: 'scheduled', totalConversations: 0 });
  // A limit of 0 is treated as 1, since two runs exist by now and one comes back.
  expect(await store.listAutomationRuns(ownerUserId, 0)).toHaveLength(1);
  expect(await store.listAutomationRuns(ownerUserId)).toHaveLength(2);
});

test('a day has one sync run, and the day is the same wherever the server runs', async () => {
  const ownerUserId = randomUUID();
  const day = { ownerUserId, trigger: 'scheduled', timezone: 'Asia/Shanghai' };
  const claim = (runDate: string) => store.claimFollowupSyncRun({ ...day, runDate });
  // Whichever claim inserts the row, both must come back with the same id.
  const [first, second] = await Promise.all([claim('2024-03-01'), claim('2024-03-01')]);
  expect(first).toMatchObject({
    ...day,
    id: second?.id,
    runDate: '2024-03-01',
    status: 'running',
    engine: 'none',
  });

  const item = {
    runId: first.id,
    ownerUserId,
    conversationKey: 'maria',
    contactName: 'Maria',
    contactPhone: '+4915112345678',
    kind: 'followup',
    status: 'written',
    customerId: null,
    leadId: null,
    activityId: randomUUID(),
    messageCount: 3,
    summary: '',
    error: null,
  };
  await store.saveFollowupSyncItem(item);
  // Same run and same chat, so this replaces the first item; the list below has one entry, with 4
  // messages.
  await store.saveFollowupSyncItem({ ...item, messageCount: 4 });
  const outcome = {
    status: 'success',
    messageCount: 4,
    engine: 'ai',
    notificationSent: true,
    finishedAt: time,
  } as const;
  await store.updateFollowupSyncRun(first.id, outcome);
  // Passes the summary alone; the status, count and engine of the update before must survive it.
  await store.updateFollowupSyncRun(first.id, { summary: '1 条跟进' });
  expect(await store.getFollowupSyncRun(ownerUserId, first.id)).toMatchObject({
    ...outcome,
    summary: '1 条跟进',
  });

  const again = await claim('2024-03-01');
  // Claiming a finished day again keeps its id but puts the counts, engine, summary and finish
  // time back to their initial values. Start and update time are the same reading of the clock.
  expect(again).toEqual({ ...first, startedAt: again.updatedAt, updatedAt: expect.any(String) });
  const items = await store.listFollowupSyncItems(ownerUserId, first.id);
  expect(items).toMatchObject([{ ...item, messageCount: 4 }]);
  expect(await store.findFollowupSyncItemByActivity(ownerUserId, item.activityId)).toEqual(items[0]);

  // Claimed out of order, so that the list has to sort. The leap day and the last day of the year
  // would show a date that shifted between time zones.
  for (const runDate of ['2024-12-31', '2024-02-29']) await claim(runDate);
  // Written by SQL because the type no longer admits this engine; reading must turn it into
  // 'none'.
  await database.query("UPDATE followup_sync_runs SET engine = 'rules' WHERE id = $1", [first.id]);
  const runs = await store.listFollowupSyncRuns(ownerUserId);
  expect(runs.map(({ runDate, engine }) => `${runDate} ${engine}`)).toEqual([
    '2024-12-31 none',
    '2024-03-01 none',
    '2024-02-29 none',
  ]);
});

test('a notice goes out once a day, and again only after a failure', async () => {
  // The tuple type lets the four parts of the key be spread into each call.
  const delivery = [randomUUID(), 'followup', '2024-03-01', 'todo'] as const;
  const claim = () => store.claimAutomationDelivery(...delivery);
  const fail = () => store.failAutomationDelivery(...delivery, 'x'.repeat(3000));
  // Two schedulers at once, each time.
  const claims = async () => (await Promise.all([claim(), claim(), claim()])).filter(Boolean).length;
  const stored = async () => (await store.listAutomationDeliveries(delivery[0]))[0];

  // One of the concurrent claims wins, and while that delivery is pending nobody gets it again.
  expect([await claims(), await claims()]).toEqual([1, 0]);
  await fail();
  expect(await stored()).toMatchObject({ status: 'failed', attempts: 1, lastError: 'x'.repeat(2000) });
  // The failure opens the delivery for exactly one more claim, which raises the attempts to 2 and
  // clears the error.
  expect(await claims()).toBe(1);
  expect(await stored()).toMatchObject({
    status: 'pending',
    attempts: 2,
    lastError: null,
    nextRetryAt: null,
  });
  await store.completeAutomationDelivery(...delivery, 'crm-7');
  expect(await claims()).toBe(0);
  expect(await stored()).toMatchObject({ runDate: '2024-03-01', status: 'success', externalId: 'crm-7' });
});
