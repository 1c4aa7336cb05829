import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import type { ClientPanelSnapshot } from '../../../shared/crm/client-panel.ts';
import { productInputSchema } from '../../../shared/products/product.ts';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { buildContact } from '../../../test/builders/contacts.ts';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { buildMessage } from '../../../test/builders/messages.ts';
import { serveRoutes } from '../../../test/builders/route-server.ts';
import { buildSentQuotation } from '../../../test/builders/sent-quotation.ts';
import { serverRoutes } from '../../../test/builders/server-routes.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { createProduct } from '../../db/products/product-rows.ts';

const database = await testDatabase();

const monday = '2026-01-05T08:00:00.000Z';
const tuesday = '2026-01-06T08:00:00.000Z';

async function openChat() {
  const owner = randomUUID();
  const { id: accountId } = await buildAccount(database, { ownerUserId: owner });
  const contact = await buildContact(database, { accountId, phone: `+8613${String(Date.now()).slice(-9)}` });
  const conversation = await buildConversation(database, contact);
  const { routes, repository, workflow } = await serverRoutes(database);
  const { ask } = await serveRoutes(routes, owner);
  const chat = `/conversations/${conversation.id}`;
  const tasks = `${chat}/client-tasks`;
  return {
    owner,
    conversation,
    chat,
    tasks,
    ask,
    workflow,
    add: async (text: string, more = {}): Promise<string> => {
      const { body } = await ask('POST', tasks, { text, ...more });
      return body.tasks.find((task: { text: string; dueAt: string | null }) => task.text === text)?.id;
    },
    step: async () => {
      const { nextAction, dueAt, nextActionStatus } =
        (await repository.getConversation(owner, conversation.id)) ?? {};
      return [nextAction, dueAt, nextActionStatus];
    },
    events: async () => {
      const { rows } = await database.query<{ kind: string; result: string }>(
        "SELECT kind, result FROM followup_events WHERE conversation_id = $1 AND source = 'manual' ORDER BY created_at",
        [conversation.id],
      );
      return rows.map(({ kind, result }) => `${kind} ${result}`);
    },
  };
}

test('keeps five open tasks, however many come at the same moment', async () => {
  const { ask, tasks, chat, events } = await openChat();
  const first = { text: '任务', requestId: randomUUID() };
  await ask('POST', tasks, first);
  const answers = await Promise.all(
    Array.from({ length: 7 }, (_, index) => ask('POST', tasks, { text: `任务 ${index}` })),
  );
  // Its answer was lost: it is no sixth one.
  expect(await ask('POST', tasks, first)).toMatchObject({ status: 201 });
  const refused = answers.filter(({ status }) => status === 422);
  expect(refused).toHaveLength(3);
  expect(refused[0]?.body).toMatchObject({ code: 'CLIENT_TASK_LIMIT' });
  expect(await ask('POST', tasks, { text: '已经打过电话', done: true })).toMatchObject({ status: 201 });
  expect(await events()).toEqual(['task_done 已经打过电话']);

  const { tasks: known }: ClientPanelSnapshot = (await ask('GET', `${chat}/client-panel`)).body;
  const [open, done] = [known.filter((task) => !task.done), known.filter((task) => task.done)];
  expect(open).toHaveLength(5);
  const reopen = () => ask('PATCH', `${tasks}/${done[0]?.id}`, { done: false });
  expect(await reopen()).toMatchObject({ status: 422, body: { code: 'CLIENT_TASK_LIMIT' } });
  await ask('PATCH', `${tasks}/${open[0]?.id}`, { done: true });
  expect(await reopen()).toMatchObject({ status: 200 });
});

test('a task and the next step that stand for the same thing change together, and no others', async () => {
  const { ask, add, tasks, chat, conversation, step, events, workflow, owner } = await openChat();
  const longStep = `回访  客户${'，再问样品'.repeat(80)}`;
  await ask('PATCH', `${chat}/intelligence`, { nextAction: longStep, dueAt: monday });
  const mirror = await add(longStep.slice(0, 300), { dueAt: '2026-01-05T16:00:00+08:00' });
  await add('回访', { dueAt: tuesday });

  await ask('PATCH', `${tasks}/${mirror}`, { text: longStep.slice(0, 300), dueAt: tuesday });
  expect(await step()).toEqual([longStep, tuesday, 'pending']);
  await ask('PATCH', `${tasks}/${mirror}`, { text: '回访客户', dueAt: monday });
  expect(await step()).toEqual(['回访客户', monday, 'pending']);
  await ask('PATCH', `${tasks}/${mirror}`, { done: true });
  expect(await step()).toEqual(['回访客户', monday, 'completed']);
  const { body } = await ask('GET', `${chat}/client-panel`);
  expect(body.tasks).toMatchObject([
    { text: '回访客户', done: true, metadata: { status: 'completed' } },
    { text: '回访', done: false, dueAt: tuesday, metadata: { status: 'pending', dueVersion: 0 } },
  ]);
  expect(await events()).toHaveLength(4);
  const { body: overview } = await ask('GET', '/crm/overview/work');
  const { body: customers } = await ask('GET', '/crm/customers?page=1');
  for (const rows of [overview.rows, customers.items[0].work]) {
    const planned = rows.filter(({ kind }: { kind: string }) => kind !== 'followup');
    expect(planned).toMatchObject([{ kind: 'client-task', nextAction: '回访', dueAt: tuesday }]);
  }

  // The next step without a task of its own is edited, and ended, under the conversation's id.
  const ownStep = `${tasks}/${conversation.id}`;
  await ask('PATCH', ownStep, { reason: '核对过' });
  expect(await step()).toEqual(['回访客户', monday, 'completed']);
  await ask('PATCH', ownStep, { text: '寄样品', dueAt: tuesday });
  expect(await step()).toEqual(['寄样品', tuesday, 'pending']);
  await ask('PATCH', ownStep, { done: true });
  expect(await step()).toEqual(['寄样品', tuesday, 'completed']);
  expect((await workflow.get(owner, conversation.id)).task).toMatchObject({ status: 'completed' });
});

test('a task is put off, given up and removed', async () => {
  const { ask, add, tasks, chat, step, conversation } = await openChat();
  await ask('PATCH', `${chat}/intelligence`, { nextAction: '报价' });
  const id = await add('报价');
  const control = (action: string, more = {}) =>
    ask('POST', `${tasks}/${id}/control`, { action, reason: '客户出差', ...more });
  const until = new Date(Date.now() + 3_600_000).toISOString();
  expect(await control('snooze', { until: monday })).toMatchObject({
    status: 422,
    body: { code: 'TASK_SNOOZE' },
  });
  expect((await control('snooze', { until })).body.tasks[0].metadata).toMatchObject({ snoozeUntil: until });
  expect((await control('cancel')).body.tasks).toMatchObject([
    { id, done: true, metadata: { status: 'cancelled' } },
  ]);
  expect(await step()).toEqual(['报价', null, 'completed']);

  // The task under the conversation's id is an old one, and the step has moved on.
  await database.query('UPDATE workbench_client_tasks SET id = $1, done = 0 WHERE id = $2', [
    conversation.id,
    id,
  ]);
  await ask('PATCH', `${chat}/intelligence`, { nextAction: '寄样品' });
  await ask('POST', `${tasks}/${conversation.id}/control`, { action: 'cancel', reason: '过时' });
  expect(await step()).toEqual(['寄样品', null, 'pending']);
  expect(await ask('DELETE', `${tasks}/${conversation.id}`)).toMatchObject({
    status: 200,
    body: { tasks: [] },
  });
  expect(await ask('POST', `${tasks}/${id}/control`, { action: 'confirm', reason: '对' })).toMatchObject({
    status: 404,
  });

  for (const wrong of [
    { text: ' ' },
    { text: 'a', timeZone: 'Mars/Olympus' },
    { text: 'a', dueAt: '2026-02-30T08:00:00Z' },
  ]) {
    expect(await ask('POST', tasks, wrong)).toMatchObject({ status: 400 });
  }
});

test('gathers who the customer is, what was offered and what is on offer', async () => {
  const { ask, chat, conversation, owner } = await openChat();
  const panel = `${chat}/client-panel`;
  const reason = async () => (await ask('GET', panel)).body.classification.reason;
  await buildMessage(database, conversation, { body: 'What is your MOQ?' });
  expect(await reason()).toBe('存在业务线索，尚未人工确认客户分类');
  const line = { model: 'A1', incoterm: 'FOB', unitPrice: 2.5, quantity: 100, unit: '件', baseCost: 1 };
  const payload = { currency: 'USD', total: 250, payment: 'T/T', lines: [line] };
  await buildSentQuotation(database, owner, conversation, { payload, details: { cost: 1 } });
  await buildSentQuotation(database, owner, conversation, {
    payload,
    details: { documentDeletedAt: monday },
  });
  expect(await reason()).toBe('已有人工业务记录');
  await ask('PATCH', panel, { stageOverride: '待付款', blocker: ' 等样品 ' });
  expect(await reason()).toBe('已有人工销售阶段，保留原确认');
  const { body } = await ask('PATCH', `${chat}/classification`, { kind: 'system' });
  expect(body).toMatchObject({
    classification: { kind: 'system', confirmed: true },
    stageOverride: '待付款',
    blocker: '等样品',
    documentCount: 1,
    dealCount: null,
    totals: [{ currency: 'USD', amount: 250 }],
    ledger: [{ type: 'QUOTATION', status: 'sent', total: 250 }],
  });
  expect(JSON.stringify(body)).not.toMatch(/cost/i);
  expect((await ask('PATCH', panel, {})).body).toEqual(body);
  expect((await ask('PATCH', panel, { stageOverride: null })).body).toMatchObject({
    stageOverride: null,
    blocker: '等样品',
  });
  expect((await ask('GET', `${chat}/requirements-summary`)).body).toBeNull();

  expect(await ask('GET', `${panel}/catalogue`)).toMatchObject({
    status: 422,
    body: { code: 'CATALOGUE_EMPTY' },
  });
  const local = `/api/v1/workbench/product-images/${'a'.repeat(64)}.jpg`;
  const product = productInputSchema.parse({
    model: 'A1',
    name: 'Bag',
    specifications: '',
    moq: '',
    fobPrice: '',
    fobValidUntil: '',
    leadTime: '',
    packaging: '',
    certifications: '',
    sellingPoints: ['', '', ''],
    prohibited: [],
    exwPrice: 7,
    tierPrices: [{ quantity: '100 件', unitPrice: 'USD 2.50' }],
    images: [
      local,
      'https://img.acme.example/a.jpg',
      'https://acme.example.supplier.example/a.jpg',
      'https://notacme.example/a.jpg',
      'http:supplier',
    ],
  });
  await createProduct(database, owner, { ...product, status: 'active' });
  await createProduct(database, owner, { ...product, model: 'DRAFT' });
  const { body: without } = await ask('GET', `${panel}/catalogue`);
  expect(without).toMatchObject({ text: 'A1 · Bag\n100 件: USD 2.50', products: [{ picturesLeftOut: 5 }] });
  const { identity } = (await ask('GET', '/workbench/settings')).body;
  await ask('PATCH', '/workbench/settings/identity', { ...identity, website: 'https://acme.example/en' });
  const { body: catalogue } = await ask('GET', `${panel}/catalogue`);
  expect(catalogue.text).toBe('A1 · Bag\n100 件: USD 2.50\nhttps://img.acme.example/a.jpg');
  expect(catalogue.products).toEqual([
    {
      model: 'A1',
      name: 'Bag',
      category: '',
      images: [local, 'https://img.acme.example/a.jpg'],
      picturesLeftOut: 4,
      tierPrices: product.tierPrices,
    },
  ]);
});
