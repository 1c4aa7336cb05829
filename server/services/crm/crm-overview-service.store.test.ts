import { randomUUID } from 'node:crypto';
import { expect, onTestFinished, test } from 'vitest';
import { shanghaiPeriod } from '../../../shared/crm/analytics.ts';
import type { CrmWorkItem } from '../../../shared/crm/crm-overview.ts';
import { salesCreateSchema } from '../../../shared/crm/customer-sales.ts';
import type { Conversation } from '../../../shared/types.ts';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { buildAnalysis } from '../../../test/builders/analyses.ts';
import { buildContact, randomPhone } from '../../../test/builders/contacts.ts';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { buildMessage } from '../../../test/builders/messages.ts';
import { buildSentQuotation } from '../../../test/builders/sent-quotation.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { chatNow, tellChatTime } from '../../db/chat-time.ts';
import { conversationLists } from '../../db/conversations/conversation-lists.ts';
import { customerSales } from '../../db/crm/customer-sales-repository.ts';
import { Repository } from '../../db/repository.ts';
import { CrmOverviewService } from './crm-overview-service.ts';
import { CrmReminders } from './crm-reminders.ts';
import { crmWorkflow } from './crm-workflow-store.ts';
import { changeNextStep } from './next-step.ts';

const database = await testDatabase();
const repository = new Repository(database);
const workflow = crmWorkflow(database);
const HOUR_MS = 3_600_000;
const hours = (count: number) => new Date(Date.now() + count * HOUR_MS).toISOString();

/** An owner with two accounts, and a chat on the first one. */
async function start() {
  const owner = randomUUID();
  const { id: accountId } = await buildAccount(database, { ownerUserId: owner });
  const { id: otherId } = await buildAccount(database, { ownerUserId: owner });
  const phone = randomPhone();
  const newChat = async (given: object = {}) =>
    buildConversation(database, await buildContact(database, { accountId, ...given }));
  const chat = await newChat({ phone });
  const clock = { aheadMs: 0 };
  const overview = new CrmOverviewService({ database, workflow, now: () => Date.now() + clock.aheadMs });
  const scope = { owner, accountId: null };
  const rows = async () => (await overview.work(scope)).rows;
  const kinds = async () => (await rows()).map(({ kind }) => kind);
  return { owner, accountId, otherId, phone, newChat, chat, clock, overview, scope, rows, kinds };
}

test('a next step shows until it is done, and is overdue only while a person stands behind its time', async () => {
  const { owner, chat, clock, overview, scope, rows, kinds } = await start();
  expect(await kinds()).toEqual(['unplanned']);
  const change = (patch: object) => changeNextStep({ repository, workflow }, owner, chat.id, patch);
  await change({ nextAction: '寄样品', dueAt: hours(1) });
  expect(await rows()).toMatchObject([{ kind: 'workflow', nextAction: '寄样品', verification: 'confirmed' }]);

  const overdue = () => overview.current(scope, 'overdueIncompleteTasks');
  expect(await overdue()).toMatchObject({ count: 0, details: [] });
  clock.aheadMs = 2 * HOUR_MS;
  expect(await overdue()).toMatchObject({ count: 1, details: [{ conversationId: chat.id }] });
  expect(await overview.workPage(scope, 'due', 0)).toMatchObject({ total: 1, rows: [] });
  // Moved by something else than a person.
  await database.query('UPDATE conversations SET due_at = $2 WHERE id = $1', [chat.id, hours(-1)]);
  expect(await overdue()).toMatchObject({ count: 0 });
  expect(await rows()).toMatchObject([{ verification: 'unverified' }]);
  await change({ nextActionStatus: 'completed' });
  expect(await kinds()).toEqual(['unplanned']);
});

test('a chat that was only looked at stays without a plan; one that asks for something brings a suggestion', async () => {
  const { chat, kinds } = await start();
  await buildAnalysis(database, chat, 'qualification:1');
  expect(await kinds()).toEqual(['unplanned']);
  await buildAnalysis(database, chat, 'quote:1');
  expect(await kinds()).toEqual(['followup']);
});

test('a client task stands for the next step that it mirrors, and one that was cancelled is gone', async () => {
  const { owner, chat, rows, kinds } = await start();
  const taskId = randomUUID();
  await database.query(
    `INSERT INTO workbench_client_tasks (id, owner_user_id, contact_id, conversation_id, text, done, due_at,
       created_at, updated_at) VALUES ($1, $2, $3, $4, '回访', 0, NULL, '2026', '2026')`,
    [taskId, owner, chat.contactId, chat.id],
  );
  await repository.updateConversationWorkflow(owner, chat.id, { nextAction: ' 回访 ' });
  expect(await rows()).toMatchObject([{ id: taskId, kind: 'client-task', verification: 'unverified' }]);
  await workflow.task(owner, taskId, { status: 'cancelled' }, { action: 'cancel', reason: '不再需要' });
  expect(await kinds()).toEqual(['unplanned']);
});

test('a quotation waits until the customer answers or somebody notes how it ended', async () => {
  const { owner, chat, overview, scope, rows, kinds } = await start();
  const reminders = new CrmReminders({ database, workflow, overview, now: () => Date.now() });
  const reminded = async () => (await reminders.list(scope)).map(({ type }) => type);
  const [{ customer_id: customerId } = { customer_id: '' }] = (
    await database.query<{ customer_id: string }>('SELECT customer_id FROM contacts WHERE id = $1', [
      chat.contactId,
    ])
  ).rows;
  const place = { accountId: chat.accountId, conversationId: chat.id };
  const note = (quoteId: string, said: object) =>
    customerSales.createSalesRecord(
      database,
      owner,
      customerId,
      salesCreateSchema.parse({ requestId: randomUUID(), ...place, quoteId, occurredAt: hours(0), ...said }),
    );

  const rootId = await buildSentQuotation(database, owner, chat, { at: hours(-5) });
  const payload = { validUntil: '2026-03-01' };
  const quoteId = await buildSentQuotation(database, owner, chat, {
    rootId,
    revision: 2,
    at: hours(-4),
    payload,
  });
  await buildSentQuotation(database, owner, chat, { rootId, revision: 3, status: 'draft' });
  expect((await rows()).find(({ kind }) => kind === 'quote')).toMatchObject({
    quoteId,
    nextAction: '跟进报价答复',
    dueAt: '2026-03-01T15:59:59.000Z',
  });
  expect(await reminded()).toEqual(['waiting_customer']);
  // It is no plan of ours.
  expect((await kinds()).toSorted()).toEqual(['quote', 'unplanned']);

  await buildMessage(database, chat, { occurredAt: hours(-3) });
  expect(await kinds()).toEqual(['unplanned']);
  await note(quoteId, { kind: 'quote_feedback', feedback: 'needs_revision' });
  expect((await rows()).map(({ nextAction }) => nextAction)).toContain('按反馈修改报价');
  expect(await reminded()).toEqual(['unverified']);
  const { id } = await note(quoteId, { kind: 'outcome', outcome: 'lost' });
  expect(await kinds()).toEqual(['unplanned']);
  await customerSales.reviseSalesRecord(database, owner, customerId, id, {
    requestId: randomUUID(),
    expectedVersion: 1,
    action: 'retract',
    reason: '记错了',
  });
  expect((await kinds()).toSorted()).toEqual(['quote', 'unplanned']);
});

test('automatic notices make no customer, unless a person says so', async () => {
  const { owner, chat, overview, scope, kinds } = await start();
  await buildMessage(database, chat, { body: 'Your VERIFICATION code is 1234' });
  const replied = () =>
    overview.activity(scope, { metric: 'repliedCustomers', range: shanghaiPeriod('week'), period: 'week' });
  expect([await kinds(), (await replied()).count]).toEqual([[], 0]);
  await workflow.set(owner, chat.id, { kind: 'customer' });
  expect([await kinds(), (await replied()).count]).toEqual([['unplanned'], 1]);
  await workflow.set(owner, chat.id, {});
  // Only the 20 newest messages speak for the figures.
  for (let count = 0; count < 20; count++) await buildMessage(database, chat, { body: 'Hello' });
  expect([await kinds(), (await replied()).count]).toEqual([[], 1]);
});

test('a customer with two accounts and one number counts once, and each figure is as long as its list', async () => {
  const { owner, otherId, phone, newChat, chat, overview, scope } = await start();
  const other = await newChat({ accountId: otherId, phone });
  const stranger = await newChat();
  const chats: Conversation[] = [chat, other, stranger];
  for (const one of chats)
    await buildMessage(database, one, { occurredAt: hours(-0.01), body: 'Any sample?' });
  await buildSentQuotation(database, owner, stranger, { payload: { currency: 'USD', total: 5 } });

  const period = { range: { start: hours(-1), end: hours(1) }, period: 'custom' } as const;
  const counts = { newCustomers: 2, repliedCustomers: 2, followedCustomers: 1, quotedCustomers: 1 } as const;
  for (const metric of Object.keys(counts) as (keyof typeof counts)[]) {
    const { count, details, previous, change } = await overview.activity(scope, { metric, ...period });
    expect([metric, count, details.length, previous, change]).toEqual([
      metric,
      counts[metric],
      counts[metric],
      0,
      null,
    ]);
  }
  const waiting = await overview.current(scope, 'waitingForMeCustomers');
  expect(waiting).toMatchObject({ count: 1, details: [{ phone, waitingConversations: [{}, {}] }] });
  const onOne = await overview.current({ owner, accountId: otherId }, 'waitingForMeCustomers');
  expect(onOne.details).toMatchObject([{ waitingConversations: [{ conversationId: other.id }] }]);

  const { weeks } = await overview.trend(scope);
  expect(weeks).toHaveLength(8);
  expect(weeks.flatMap(({ replied }) => replied)).toHaveLength(2);
  const figures = (await overview.trendFigures(scope)).weeks;
  expect(figures.map(({ replied }) => replied)).toEqual(weeks.map(({ replied }) => replied.length));
  expect((await overview.trend({ owner: 'ben', accountId: null })).weeks.at(-1)?.replied).toEqual([]);
});

test('each customer stands under one stage, the one that a person set before the one that messages tell', async () => {
  const { owner, otherId, phone, newChat, chat, overview, scope } = await start();
  const other = await newChat({ accountId: otherId, phone });
  await buildMessage(database, chat, { body: 'Could you give a discount?' });
  await repository.updateConversationWorkflow(owner, other.id, { stageOverride: 'sample' });
  await database.query('UPDATE contacts SET client_blocker = $2 WHERE id = $1', [other.contactId, '等预算']);
  // Known by name only.
  const silent = await buildContact(database, { accountId: otherId });
  await database.query('UPDATE contacts SET client_stage_override = $2 WHERE id = $1', [silent.id, '已报价']);

  const { stages, contactStages, rows } = await overview.work(scope);
  const placed = stages.map(({ stage, customers }) => [stage, customers.map((one) => one.phone)]);
  expect(placed).toEqual([
    ['已报价', [silent.phone]],
    ['样品评估', [phone]],
  ]);
  expect(await overview.stages(scope)).toEqual(placed.map(([stage]) => ({ stage, count: 1 })));
  expect(await overview.customersIn(scope, '样品评估')).toMatchObject([{ phone }]);
  expect(contactStages).toHaveLength(3);
  const stageOf = (id: string) =>
    rows.find(({ conversationId }: CrmWorkItem) => conversationId === id)?.stage;
  expect([stageOf(chat.id), stageOf(other.id)]).toEqual(['商务确认', '样品评估']);
});

test('whoever wrote weeks ago still waits, unless that message was taken back', async () => {
  const { chat, clock, overview, scope, rows } = await start();
  const waiting = async () => (await overview.current(scope, 'waitingForMeCustomers')).count;
  const day = 24;
  await buildMessage(database, chat, { occurredAt: hours(-30 * day) });
  await buildMessage(database, chat, { occurredAt: hours(-25 * day), direction: 'outbound', status: 'sent' });
  const thumb = { messageType: 'system', body: '[回应 w1] 👍' } as const;
  await buildMessage(database, chat, { occurredAt: hours(-24 * day), ...thumb });
  expect(await waiting()).toBe(0);
  const { id } = await buildMessage(database, chat, { occurredAt: hours(-20 * day) });
  expect(await waiting()).toBe(1);
  const silence = async () => (await rows())[0]?.interaction.silenceDays;
  expect(await silence()).toBe(20);
  clock.aheadMs = day * HOUR_MS;
  expect(await silence()).toBe(21);
  await database.query('UPDATE messages SET revoked_at = created_at WHERE id = $1', [id]);
  expect(await waiting()).toBe(0);
});

test('whoever has just written waits, also on a clock that is slow', async () => {
  const { chat, overview, scope } = await start();
  onTestFinished(() => tellChatTime(Date.now()));
  tellChatTime(Date.now() + HOUR_MS);
  await buildMessage(database, chat, { occurredAt: chatNow() });
  expect(await overview.current(scope, 'waitingForMeCustomers')).toMatchObject({ count: 1 });
});

test('a customer whose old number is somebody else’s waits until they are answered at the new one', async () => {
  const { owner, accountId, phone, chat, overview, scope } = await start();
  const waiting = async () => (await overview.current(scope, 'waitingForMeCustomers')).details;
  await buildMessage(database, chat, { occurredAt: hours(-3) });
  const present = randomPhone();
  await repository.updateContactDetails(owner, chat.contactId, { phone: present, company: '' });
  await buildContact(database, { accountId, phone, origin: 'manual' });
  const next = await repository.ensureConversationForContact(chat.contactId, present.slice(1));
  expect(await waiting()).toMatchObject([{ phone: present, conversationId: chat.id }]);
  await buildMessage(database, next, { occurredAt: hours(-2), direction: 'outbound', status: 'sent' });
  expect(await waiting()).toEqual([]);
});

test('whoever writes while our own message is still leaving waits for an answer', async () => {
  const { chat, overview, scope } = await start();
  const waiting = async () => (await overview.current(scope, 'waitingForMeCustomers')).count;
  const film = { direction: 'outbound', status: 'sending', clientMessageId: randomUUID() } as const;
  const { id } = await buildMessage(database, chat, {
    ...film,
    providerMessageId: null,
    occurredAt: hours(-0.02),
  });
  await buildMessage(database, chat, { body: 'I take 500', occurredAt: hours(-0.01) });
  await repository.updateMessageStatus(id, 'accepted', randomUUID());
  expect(await waiting()).toBe(1);
  await buildMessage(database, chat, { direction: 'outbound', status: 'sent' });
  expect(await waiting()).toBe(0);
});

test('a customer with whom there is business counts, also when they write of a security code', async () => {
  const { owner, chat, overview, scope } = await start();
  const waiting = async () => (await overview.current(scope, 'waitingForMeCustomers')).count;
  await buildMessage(database, chat, { body: 'The security code for the warehouse is 4711' });
  expect(await waiting()).toBe(0);
  await buildSentQuotation(database, owner, chat, { at: hours(-2) });
  expect(await waiting()).toBe(1);
});

test('who hides their number waits like everybody else, and nobody waits in a chat that was deleted', async () => {
  const { owner, newChat, chat, overview, scope } = await start();
  const waiting = async () => (await overview.current(scope, 'waitingForMeCustomers')).details;
  const hidden = await newChat({ phone: null, providerContactId: 'ES.3', displayName: 'Lucía' });
  await buildMessage(database, hidden, { body: 'Hola', occurredAt: hours(-2) });
  await buildMessage(database, chat, { occurredAt: hours(-1) });
  const place = { conversationId: hidden.id, contactId: hidden.contactId, accountId: hidden.accountId };
  expect(await waiting()).toMatchObject([
    { name: 'Lucía', phone: '—', ...place, waitingConversations: [place] },
    { conversationId: chat.id },
  ]);

  await buildMessage(database, hidden, { direction: 'outbound', status: 'sent' });
  expect(await waiting()).toMatchObject([{ conversationId: chat.id }]);
  await conversationLists.changeConversationList(database, owner, chat.id, 'hide');
  expect(await waiting()).toMatchObject([{ conversationId: chat.id }]);
  await conversationLists.removeConversationRecord(database, owner, chat.id);
  expect(await waiting()).toEqual([]);
});

test('who hides their number has their work listed by themselves, with the time of the last word', async () => {
  const { owner, newChat, rows } = await start();
  const chats = [];
  for (const providerContactId of ['ES.1', 'ES.2']) {
    const chat = await newChat({ phone: null, providerContactId });
    await buildMessage(database, chat, { direction: 'inbound', body: 'Hola', occurredAt: hours(-0.5) });
    chats.push(chat);
  }
  const hidden = (await rows()).filter(({ customerId }) => customerId === null);
  expect(hidden).toMatchObject([{ phone: '—' }, { phone: '—' }]);
  for (const { lastAt } of hidden) expect(Date.parse(lastAt ?? '')).toBeGreaterThan(Date.now() - HOUR_MS);

  const [quoted] = chats as [Conversation, Conversation];
  await buildSentQuotation(database, owner, quoted, { at: hours(-0.2) });
  const waiting = async () =>
    (await rows()).filter(({ kind }) => kind === 'quote').map(({ conversationId }) => conversationId);
  expect(await waiting()).toEqual([quoted.id]);
  await buildMessage(database, quoted, { direction: 'inbound', body: 'Gracias', occurredAt: hours(-0.1) });
  expect(await waiting()).toEqual([]);
});

test('a price is a quote whatever blank stands before its figures', async () => {
  const { newChat, rows } = await start();
  for (const blank of ['', ' ', '\u00a0', '\u202f', '\u3000']) {
    const body = `USD${blank}1200`;
    await buildMessage(database, await newChat(), { body, direction: 'outbound', status: 'sent' });
  }
  const stages = (await rows()).map(({ stage }) => stage).sort();
  expect(stages).toEqual([...Array(5).fill('已报价'), '未标注']);
});
