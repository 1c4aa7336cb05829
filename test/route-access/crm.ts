import { randomUUID } from 'node:crypto';
import type { AccessRow, AccessWorld } from '../builders/access-world.ts';
import { buildAnalysis } from '../builders/analyses.ts';

export async function rows({
  database,
  repository,
  account,
  contact,
  conversation,
}: AccessWorld): Promise<AccessRow[]> {
  const { rows: linked } = await database.query<{ customer_id: string }>(
    'SELECT customer_id FROM contacts WHERE id = $1',
    [contact.id],
  );
  const customerId = linked[0]?.customer_id;
  const customer = `/crm/customers/${customerId}`;
  const requirements = `${customer}/requirements`;
  const place = { accountId: account.id, conversationId: conversation.id };
  const typed = {
    requestId: randomUUID(),
    expectedVersion: 0,
    action: 'manual',
    field: 'quantity',
    value: '5',
  };
  const deal = { kind: 'outcome', outcome: 'won', occurredAt: '2026-01-05T09:00:00Z' };
  const retraction = { requestId: randomUUID(), expectedVersion: 1, action: 'retract', reason: '记错了' };
  await buildAnalysis(database, conversation, 'quotation');
  const [followup] = await repository.listConversationFollowups(account.ownerUserId ?? '', conversation.id);
  const call = { customerId, accountId: account.id, kind: 'call' };
  return [
    ['GET', '/crm/customers', undefined, 200, 'nothing'],
    ['GET', '/crm/customers/pending', undefined, 200, 'nothing'],
    ['GET', '/crm/customers?page=1', undefined, 200, 200],
    ['GET', customer, undefined, 200, 404],
    ['GET', `${customer}/timeline`, undefined, 200, 404],
    ['GET', `${customer}/events`, undefined, 200, 404],
    ['POST', '/crm/customers', { accountId: account.id, phone: '+49 30 1234567' }, 201, 404],
    ['POST', '/crm/customers/from-contact', { contactId: contact.id }, 200, 404],
    ['POST', '/crm/followup-events', call, 201, 404],
    ['GET', '/crm/analytics', undefined, 200, 200],
    ['GET', '/crm/reminders', undefined, 200, 'nothing'],
    ['POST', '/crm/reminders/seen', { id: 'task', version: '1' }, 200, 200],
    ['GET', '/crm/reminder-rules', undefined, 200, 200],
    ['PUT', '/crm/reminder-rules', { responseHours: 2 }, 200, 200],
    ['GET', `/workbench/coach/today?accountId=${account.id}`, undefined, 200, 200],
    ['PATCH', `/followups/${followup?.id}`, { status: 'completed' }, 200, 404],
    ['GET', '/crm/overview/activity?metric=newCustomers', undefined, 200, 200],
    ['GET', '/crm/overview/sales-export', undefined, 200, 200],
    ['GET', '/crm/overview/current?metric=waitingForMeCustomers', undefined, 200, 200],
    ['GET', `/crm/overview/work?accountId=${account.id}`, undefined, 200, 200],
    ['GET', '/crm/overview/stages', undefined, 200, 'nothing'],
    ['GET', '/crm/overview/trend', undefined, 200, 200],
    ['GET', requirements, undefined, 200, 404],
    ['GET', `${requirements}/messages?${new URLSearchParams(place)}`, undefined, 200, 404],
    ['POST', requirements, { ...place, ...typed }, 200, 404],
    ['GET', `${customer}/sales`, undefined, 200, 404],
    ['POST', `${customer}/sales`, { ...place, ...deal, requestId: randomUUID() }, 201, 404],
    ['POST', `${customer}/sales/${randomUUID()}/revisions`, retraction, 404, 404],
  ];
}
