import { expect, test } from 'vitest';
import { customerListSchema } from '../../../shared/crm/customer-inputs.ts';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import type { Database } from '../../db/engine/database.ts';
import { Repository } from '../../db/repository.ts';
import { TodayBoards } from '../coach/today-board.ts';
import { CrmCustomerService } from './crm-customer-service.ts';
import { CrmOverviewService } from './crm-overview-service.ts';
import { crmWorkflow } from './crm-workflow-store.ts';

const database = await testDatabase();

const MESSAGES = 15;

/** What a phone brings when it is linked. The engine counts its tables only minutes later. */
async function addChats(accountId: string, count: number): Promise<void> {
  await database.exec(`
    INSERT INTO customers (id, phone_e164, name, company, aliases_json, first_seen_at, last_seen_at, created_source)
      SELECT 'buyer ' || n, '+49' || 300000000 + n, 'Buyer', '', '[]', now(), now(), 'chat' FROM generate_series(1, ${count}) n;
    INSERT INTO contacts (id, account_id, provider_contact_id, display_name, phone, source, customer_id, created_at, updated_at)
      SELECT id, '${accountId}', id, name, phone_e164, 'whatsapp_web', id, now(), now() FROM customers;
    INSERT INTO conversations (id, account_id, contact_id, provider_conversation_id, created_at, updated_at)
      SELECT id, account_id, id, id, now(), now() FROM contacts;
    INSERT INTO messages (id, account_id, conversation_id, direction, message_type, body, status, occurred_at, created_at)
      SELECT id || '-' || n, account_id, id, 'inbound', 'text', 'Your security code is ' || n, 'read',
        now() - n * interval '1 day', now() FROM conversations, generate_series(1, ${MESSAGES}) n;
    INSERT INTO followup_events (id, customer_id, account_id, conversation_id, kind, occurred_at, source, source_key, created_at)
      SELECT id, conversation_id, account_id, conversation_id, 'message_in', occurred_at, 'system', 'inbound:' || id, now()
      FROM messages`);
}

interface Plan {
  'Actual Rows': number;
  'Actual Loops': number;
  'Rows Removed by Filter'?: number;
  'Rows Removed by Join Filter'?: number;
  Plans?: Plan[];
}

const rowsOf = (plan: Plan): number =>
  plan['Actual Loops'] *
    (plan['Actual Rows'] +
      (plan['Rows Removed by Filter'] ?? 0) +
      (plan['Rows Removed by Join Filter'] ?? 0)) +
  (plan.Plans ?? []).reduce((sum, part) => sum + rowsOf(part), 0);

test('right after a phone was linked no reading goes through all messages for each chat', async () => {
  const { id: accountId, ownerUserId } = await buildAccount(database);
  const owner = ownerUserId ?? '';
  const seen = new Map<string, number>();
  const watched: Database = {
    kind: database.kind,
    exec: database.exec,
    close: database.close,
    transaction: database.transaction,
    async query(text, params) {
      const { rows } = await database.query<{ 'QUERY PLAN': { Plan: Plan }[] }>(
        `EXPLAIN (ANALYZE, FORMAT JSON) ${text}`,
        params,
      );
      const [explained] = rows[0]?.['QUERY PLAN'] ?? [];
      seen.set(text, Math.max(seen.get(text) ?? 0, explained ? rowsOf(explained.Plan) : 0));
      return database.query(text, params);
    },
  };
  const needs = { database: watched, workflow: crmWorkflow(watched), now: () => Date.now() };
  const overview = new CrmOverviewService(needs);
  const customers = new CrmCustomerService({ ...needs, overview });
  const scope = { owner, accountId: null };
  for (const count of [50, 100, 200]) {
    await database.exec('TRUNCATE customers, messages CASCADE');
    await addChats(accountId, count);
    seen.clear();
    await customers.page(scope, customerListSchema.parse({}));
    await customers.profile(owner, 'buyer 7');
    await customers.timeline(owner, 'buyer 7');
    await new TodayBoards({ ...needs, overview }).load(owner, null);
    await new Repository(watched).listConversations(owner, null);
    const costly = [...seen].filter(([, rows]) => rows > 20 * count * MESSAGES);
    expect(costly).toEqual([]);
  }
});
