import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { TaskChange } from '../../../shared/crm/crm-workflow.ts';
import { CrmWorkflowStore } from './crm-workflow-store.ts';

async function openStore() {
  const folder = await mkdtemp(join(tmpdir(), 'quorvel-workflow-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const path = join(folder, 'crm-workflow.json');
  const now = () => new Date('2026-01-05T08:00:00Z');
  return { store: new CrmWorkflowStore({ path, now }), reopened: new CrmWorkflowStore({ path, now }) };
}

const moved = (beforeDue: string | null, afterDue: string | null): TaskChange => ({
  action: 'rescheduled',
  reason: '业务员修改待办',
  beforeDue,
  afterDue,
});

test('notes who set a task and how it changed, beside what is known of the contact', async () => {
  const { store, reopened } = await openStore();
  expect(await store.get('anna', 'chat')).toEqual({});
  await store.set('anna', 'chat', { kind: 'customer' });
  const created = { action: 'created', reason: '业务员明确建立待办' } as const;
  await store.task('anna', 'chat', { snoozeUntil: '2026-01-06T00:00:00.000Z' }, created);
  await store.task('anna', 'chat', {}, moved(null, null));
  await store.task('anna', 'chat', {}, moved('2026-01-01T02:00:00.000Z', '2026-01-01T10:00:00+08:00'));
  await store.task(
    'anna',
    'chat',
    { snoozeUntil: undefined, status: 'completed' },
    { ...created, action: 'updated' },
  );

  const { kind, task } = await reopened.get('anna', 'chat');
  expect(kind).toBe('customer');
  expect(task).toEqual({
    confirmed: true,
    owner: 'anna',
    timeZone: Intl.DateTimeFormat().resolvedOptions().timeZone,
    source: '人工设置待办',
    createdAt: '2026-01-05T08:00:00.000Z',
    status: 'completed',
    changes: expect.any(Array),
    confirmedDueAt: '2026-01-01T10:00:00+08:00',
    dueVersion: 1,
  });
  expect(task?.changes.map(({ action }) => action)).toEqual([
    'created',
    'rescheduled',
    'rescheduled',
    'updated',
  ]);
  expect(await store.get('ben', 'chat')).toEqual({});
});

test('keeps the newest 100 changes', async () => {
  const { store } = await openStore();
  for (let count = 0; count <= 100; count++) {
    await store.task('anna', 'task', {}, { action: 'updated', reason: String(count) });
  }
  const reasons = (await store.get('anna', 'task')).task?.changes.map(({ reason }) => reason);
  expect([reasons?.length, reasons?.[0], reasons?.at(-1)]).toEqual([100, '1', '100']);
});
