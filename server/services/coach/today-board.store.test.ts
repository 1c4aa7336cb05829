import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { salesCreateSchema } from '../../../shared/crm/customer-sales.ts';
import type { Conversation } from '../../../shared/types.ts';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { buildContact, randomPhone } from '../../../test/builders/contacts.ts';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { buildMessage } from '../../../test/builders/messages.ts';
import { buildSentQuotation } from '../../../test/builders/sent-quotation.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { customerSales } from '../../db/crm/customer-sales-repository.ts';
import { CrmOverviewService } from '../crm/crm-overview-service.ts';
import { crmWorkflow } from '../crm/crm-workflow-store.ts';
import { TodayBoards } from './today-board.ts';

const database = await testDatabase();
const workflow = crmWorkflow(database);
const overview = new CrmOverviewService({ database, workflow, now: () => Date.now() });
const boards = new TodayBoards({ database, overview });

test('quotations stand on the day’s list until somebody notes how the customer answered', async () => {
  const owner = randomUUID();
  const { id: accountId } = await buildAccount(database, { ownerUserId: owner });
  const contact = await buildContact(database, { accountId });
  const chat = await buildConversation(database, contact);
  const at = new Date(Date.now() - 5 * 86_400_000).toISOString();
  const productId = randomUUID();
  const quoteId = await buildSentQuotation(database, owner, chat, {
    at,
    payload: { validUntil: '2026-01-01', lines: [{ productId, model: 'L-1', unitPrice: 5 }] },
    details: {
      pricingDecisions: [{ productId, marginPercent: 11, businessSnapshot: { marginTiers: { floor: 10 } } }],
    },
  });
  // Who sent a 👍 has not answered, and nobody waits for us there either.
  await buildMessage(database, chat, { messageType: 'system', body: '[回应 w1] 👍' });
  const rules = async (account: string | null = null) =>
    (await boards.load(owner, account)).tasks.map(({ rule }) => rule);
  expect(await rules()).toEqual(['expired', 'no-reply', 'margin']);
  expect(await rules(randomUUID())).toEqual([]);

  const { rows } = await database.query<{ id: string }>(
    'SELECT customer_id AS id FROM contacts WHERE id = $1',
    [contact.id],
  );
  const answer = { kind: 'quote_feedback', feedback: 'accepted', occurredAt: new Date().toISOString() };
  await customerSales.createSalesRecord(
    database,
    owner,
    rows[0]?.id ?? '',
    salesCreateSchema.parse({
      requestId: randomUUID(),
      accountId,
      conversationId: chat.id,
      quoteId,
      ...answer,
    }),
  );
  expect(await rules()).toEqual([]);
});

test('a customer who answers on the other account is not silent', async () => {
  const owner = randomUUID();
  const phone = randomPhone();
  const chats = [];
  for (let count = 0; count < 2; count++) {
    const { id: accountId } = await buildAccount(database, { ownerUserId: owner });
    chats.push(await buildConversation(database, await buildContact(database, { accountId, phone })));
  }
  const [chat, other] = chats as [Conversation, Conversation];
  const daysAgo = (days: number) => new Date(Date.now() - days * 86_400_000).toISOString();
  await buildSentQuotation(database, owner, chat, { at: daysAgo(5), payload: { validUntil: '2026-01-01' } });
  const told = async () => {
    const { tasks } = await boards.load(owner, null);
    const { rows } = await overview.work({ owner, accountId: null });
    return [...tasks.map(({ rule }) => rule), ...rows.flatMap(({ kind }) => (kind === 'quote' ? kind : []))];
  };
  expect(await told()).toEqual(['expired', 'no-reply', 'quote']);
  await buildMessage(database, other, { occurredAt: daysAgo(4) });
  expect(await told()).toEqual([]);
});
