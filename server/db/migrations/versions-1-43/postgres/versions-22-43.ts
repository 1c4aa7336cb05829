/*
 * Holds versions 22 to 43 for PostgreSQL as plain SQL text, under the same numbers and names as
 * the MySQL steps. Nothing runs here: the texts are put together once, when the module loads, from
 * the shared table definitions and two small helpers at the end. Within a version the order of the
 * texts is the order of execution, so tables and columns come before the indexes and updates that
 * use them. Columns and indexes written here carry no IF NOT EXISTS, so repeating such a step on a
 * database that already has them fails with an error.
 */
import { confirmedSend } from '../confirmed-send.ts';
import { aiDraftIndexes, aiDraftSchema } from '../tables/ai-drafts.ts';
import { clientPanelIndexes, clientPanelSchema, legacyClientTasks } from '../tables/client-tasks.ts';
import { contactCacheSchema } from '../tables/contact-avatar-cache.ts';
import { conversationListTables } from '../tables/conversation-lists.ts';
import { workflowColumns, workflowIndex } from '../tables/conversation-workflow-columns.ts';
import { customerRequirementsSchema } from '../tables/customer-requirements.ts';
import { customerSalesIndex, customerSalesSchema } from '../tables/customer-sales.ts';
import { customerSchema } from '../tables/customers.ts';
import { exchangeRateIndex, exchangeRateSchema } from '../tables/exchange-rates.ts';
import { knowledgeCaptureSchema, knowledgeIndexes, knowledgeSchema } from '../tables/knowledge.ts';
import { laneRateIndex, laneRateSchema } from '../tables/lane-rates.ts';
import { messageExplanationSchema } from '../tables/message-explanations.ts';
import { productIntakeIndexes, productIntakeSchema } from '../tables/product-intake.ts';
import { documentIndexes, documentSchema } from '../tables/trade-documents.ts';
import { workbenchIndexes, workbenchSchema } from '../tables/workbench.ts';
import type { PostgresStatements } from './statements.ts';

/**
 * Versions 39 and 43 change nothing in this schema, but `sql` is a required string. This harmless
 * query gives them something valid to execute, so their numbers can be recorded like the others.
 */
const noStatement = 'SELECT 1';

/** The sales workbench and what grew around the chat. Most of these steps refuse to run on their own tables. */
export const versions22To43: readonly PostgresStatements[] = [
  {
    version: 22,
    name: 'owner_workbench_foundation',
    sql: statements(workbenchSchema, ...workbenchIndexes.map(createIndex)),
  },
  {
    version: 23,
    name: 'conversation_next_step',
    sql: statements(
      ...workflowColumns.map(([name, type]) => `ALTER TABLE conversations ADD COLUMN ${name} ${type}`),
      createIndex(workflowIndex),
    ),
  },
  {
    version: 24,
    name: 'contact_alias_avatar_cache',
    sql: statements(
      `ALTER TABLE contacts ADD COLUMN alias VARCHAR(160) NOT NULL DEFAULT ''`,
      contactCacheSchema,
      'CREATE INDEX contact_avatar_owner_idx ON contact_avatar_cache (owner_user_id, account_id)',
    ),
  },
  { version: 25, name: 'owner_message_explanations', sql: messageExplanationSchema },
  { version: 26, name: 'owner_exchange_rates', sql: statements(exchangeRateSchema, exchangeRateIndex) },
  {
    version: 27,
    name: 'owner_product_intake_drafts',
    sql: statements(productIntakeSchema, ...productIntakeIndexes.map(createIndex)),
  },
  {
    version: 28,
    name: 'owner_document_family',
    sql: statements(documentSchema, ...documentIndexes.map(createIndex)),
  },
  {
    version: 29,
    name: 'owner_conversation_ai_drafts',
    sql: statements(
      aiDraftSchema,
      ...aiDraftIndexes.map(createIndex),
      'ALTER TABLE messages ADD COLUMN draft_source VARCHAR(16)',
      'ALTER TABLE messages ADD COLUMN ai_draft_run_id VARCHAR(36)',
      'CREATE INDEX messages_ai_run_idx ON messages (ai_draft_run_id, status)',
    ),
  },
  {
    version: 30,
    name: 'owner_client_panel',
    sql: statements(
      clientPanelSchema,
      ...clientPanelIndexes.map((index) => createIndex({ table: 'workbench_client_tasks', ...index })),
      'ALTER TABLE contacts ADD COLUMN client_stage_override VARCHAR(20)',
      'ALTER TABLE contacts ADD COLUMN client_blocker VARCHAR(300)',
      legacyClientTasks(),
    ),
  },
  {
    version: 31,
    name: 'owner_knowledge_library',
    sql: statements(
      knowledgeSchema,
      ...knowledgeIndexes.map((index) => createIndex({ table: 'knowledge_entries', ...index })),
    ),
  },
  { version: 32, name: 'owner_ocean_lane_rates', sql: statements(laneRateSchema(), laneRateIndex) },
  {
    version: 33,
    name: 'contact_company',
    sql: `ALTER TABLE contacts ADD COLUMN company VARCHAR(200) NOT NULL DEFAULT ''`,
  },
  {
    version: 34,
    name: 'translation_user_review',
    sql: `
      ALTER TABLE translations ADD COLUMN edited_by_user BOOLEAN NOT NULL DEFAULT false;
      ALTER TABLE translation_preferences ADD COLUMN show_translation_source BOOLEAN NOT NULL DEFAULT false`,
  },
  {
    version: 35,
    name: 'knowledge_review_queue',
    sql: statements('ALTER TABLE knowledge_entries ADD COLUMN review_json TEXT', knowledgeCaptureSchema()),
  },
  {
    version: 36,
    name: 'conversation_visibility_history_sync',
    sql: statements(
      'ALTER TABLE conversations ADD COLUMN hidden_at TIMESTAMPTZ',
      'ALTER TABLE conversations ADD COLUMN archived_at TIMESTAMPTZ',
      'CREATE INDEX conversations_visibility_idx ON conversations (account_id, hidden_at, archived_at)',
      // Messages outlive a chat that was removed from the list; its history link keeps the id they name.
      'ALTER TABLE messages DROP CONSTRAINT messages_conversation_id_fkey',
      conversationListTables(),
    ),
  },
  {
    version: 37,
    name: 'phone_chat_import_markers',
    sql: `
      ALTER TABLE contacts ALTER COLUMN phone DROP NOT NULL;
      ALTER TABLE conversations ADD COLUMN imported BOOLEAN NOT NULL DEFAULT false;
      ALTER TABLE messages ADD COLUMN imported BOOLEAN NOT NULL DEFAULT false;
      ALTER TABLE messages ADD COLUMN import_sender VARCHAR(180);
      UPDATE messages SET imported = true WHERE provider_message_id LIKE 'history:%';
      CREATE INDEX messages_live_idx ON messages (conversation_id, occurred_at) WHERE imported = false`,
  },
  {
    version: 38,
    name: 'customer_identity_followup_facts',
    sql: statements(
      ...customerSchema(),
      'ALTER TABLE contacts ADD COLUMN customer_id TEXT REFERENCES customers(id) ON DELETE SET NULL',
      'ALTER TABLE messages ADD COLUMN sent_at TIMESTAMPTZ',
      `UPDATE messages SET sent_at = occurred_at
       WHERE imported = false AND direction = 'outbound' AND ${confirmedSend('messages')}`,
      'CREATE INDEX contacts_customer_idx ON contacts (customer_id)',
      'CREATE INDEX followup_events_account_time_idx ON followup_events (account_id, occurred_at)',
      'CREATE INDEX followup_events_customer_time_idx ON followup_events (customer_id, occurred_at)',
      'ALTER TABLE workbench_client_tasks ADD COLUMN completed_at VARCHAR(40)',
      'ALTER TABLE workbench_client_tasks ADD COLUMN updated_at VARCHAR(40)',
      'UPDATE workbench_client_tasks SET updated_at = created_at',
      'ALTER TABLE conversation_followups ADD COLUMN completed_at TIMESTAMPTZ',
    ),
  },
  // The number was set aside for a change that needed none in the schema; the ledger stays without gaps.
  { version: 39, name: 'crm_actions_no_schema_change', sql: noStatement },
  {
    version: 40,
    name: 'core_reliability_attempt_context',
    sql: `
      ALTER TABLE translations ADD COLUMN attempt_id VARCHAR(36);
      ALTER TABLE conversation_ai_generations ADD COLUMN context_hash VARCHAR(64)`,
  },
  {
    version: 41,
    name: 'customer_sales_history',
    sql: statements(...customerSalesSchema(), customerSalesIndex),
  },
  {
    version: 42,
    name: 'customer_requirements_history',
    sql: statements(...customerRequirementsSchema()),
  },
  { version: 43, name: 'explicit_local_message_reads', sql: noStatement },
];

/**
 * What `createIndex` needs to write one statement. The client panel and knowledge lists leave out
 * the table, so their callers merge it in before passing an entry on.
 */
interface Index {
  readonly table: string;
  readonly name: string;
  /**
   * Copied as it stands between the parentheses, so several columns are one comma-separated
   * string, such as `customer_id, occurred_at`. Their order is the order of the index and decides
   * which lookups it can serve.
   */
  readonly columns: string;
  /**
   * May be left out, which means an ordinary index that allows duplicates.
   */
  readonly unique?: boolean;
}

/**
 * Turns one index description into a CREATE INDEX statement without a closing semicolon, which
 * `statements` adds between texts. It is also handed straight to `map`, which passes the position
 * and the whole array as further arguments; they are ignored now, but a second parameter added
 * here would receive the position.
 */
function createIndex({ table, name, columns, unique = false }: Index): string {
  // With table `t`, name `t_idx` and columns `a, b` this gives `CREATE INDEX t_idx ON t (a, b)`,
  // and with `unique` set `CREATE UNIQUE INDEX t_idx ON t (a, b)`. The names are neither quoted
  // nor escaped, so they must be fixed identifiers from the code and never input. An index name
  // already taken in the schema makes the statement fail.
  return `CREATE ${unique ? 'UNIQUE ' : ''}INDEX ${name} ON ${table} (${columns})`;
}

/**
 * Joins the parts of a version in the order given, which callers use to put a table before its
 * indexes. A part may itself hold several statements, as long as semicolons separate them.
 */
function statements(...texts: string[]): string {
  // The separator goes between texts only: `A` and `B` become `A;`, a line break and `B`, with
  // nothing after the last. A single text comes back unchanged. Parts should therefore not end in
  // a semicolon of their own, or an empty statement appears between two.
  return texts.join(';\n');
}
