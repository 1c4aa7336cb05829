import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { buildContact } from '../../../test/builders/contacts.ts';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { buildMessage } from '../../../test/builders/messages.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { Repository } from '../../db/repository.ts';
import { CrmOverviewService } from './crm-overview-service.ts';
import { CrmReminders } from './crm-reminders.ts';
import { crmWorkflow } from './crm-workflow-store.ts';
import { changeNextStep } from './next-step.ts';

const database = await testDatabase();
const repository = new Repository(database);
const workflow = crmWorkflow(database);
const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;

async function start() {
  const owner = randomUUID();
  const { id: accountId } = await buildAccount(database, { ownerUserId: owner });
  const chat = await buildConversation(database, await buildContact(database, { accountId }));
  const clock = { now: Date.now() };
  const needs = { database, workflow, now: () => clock.now };
  const reminders = new CrmReminders({ ...needs, overview: new CrmOverviewService(needs) });
  const list = () => reminders.list({ owner, accountId: null });
  const plan = (patch: object) => changeNextStep({ repository, workflow }, owner, chat.id, patch);
  const at = (time: number) => new Date(time).toISOString();
  return { owner, chat, clock, reminders, list, plan, at };
}

test('an overdue task is announced once, and again after a rest or once it was moved', async () => {
  const { owner, chat, clock, reminders, list, plan, at } = await start();
  const isAnnounced = async () => (await list()).map(({ notifiable }) => notifiable);
  const dueAt = at(clock.now + HOUR_MS);
  await plan({ nextAction: '寄样品', dueAt });
  expect(await list()).toMatchObject([{ type: 'task_due', notifiable: false }]);

  clock.now += HOUR_MS + MINUTE_MS / 2;
  const [overdue] = await list();
  expect(overdue).toMatchObject({ type: 'task_overdue', notifiable: true, taskId: chat.id });
  expect(overdue?.reason).toContain(`截止 ${dueAt}`);
  expect(overdue?.reason).toContain('已逾期 1 分钟');
  await reminders.acknowledge(owner, overdue?.id ?? '', 'an older version');
  expect(await isAnnounced()).toEqual([true]);
  await reminders.acknowledge(owner, overdue?.id ?? '', overdue?.version ?? '');
  expect(await isAnnounced()).toEqual([false]);
  clock.now += 24 * HOUR_MS;
  expect(await isAnnounced()).toEqual([true]);

  const [again] = await list();
  await reminders.acknowledge(owner, again?.id ?? '', again?.version ?? '');
  await plan({ dueAt: at(clock.now - HOUR_MS) });
  expect(await isAnnounced()).toEqual([true]);
  const snooze = { action: 'snooze', reason: '客户在路上' } as const;
  await workflow.task(owner, chat.id, { snoozeUntil: at(clock.now + HOUR_MS) }, snooze);
  expect(await isAnnounced()).toEqual([false]);
  clock.now += HOUR_MS;
  expect(await isAnnounced()).toEqual([true]);
  await plan({ nextActionStatus: 'completed' });
  expect(await list()).toEqual([]);
});

test('an answer is late only by a rule, to a customer, and until somebody wrote', async () => {
  const { owner, chat, clock, list, at } = await start();
  const { id } = await buildMessage(database, chat, { occurredAt: at(clock.now - 121 * MINUTE_MS) });
  const late = async () => (await list()).map(({ type, messageId }) => [type, messageId]);
  await workflow.set(owner, chat.id, { kind: 'customer' });
  expect(await late()).toEqual([]);
  await workflow.set(owner, 'rules', { responseHours: 2, cooldownHours: 24 });
  expect(await late()).toEqual([['reply_timeout', id]]);
  await workflow.set(owner, chat.id, { kind: 'contact' });
  expect(await late()).toEqual([]);
  await workflow.set(owner, chat.id, { kind: 'opportunity' });
  await buildMessage(database, chat, { direction: 'outbound', status: 'unknown' });
  expect(await late()).toHaveLength(1);
  await buildMessage(database, chat, { direction: 'outbound', status: 'sent' });
  expect(await late()).toEqual([]);
});
