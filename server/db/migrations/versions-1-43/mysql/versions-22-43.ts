/*
 * Brings a MySQL database from version 22 to 43, one numbered step at a time, and appends these
 * steps to versions 1 to 21 in the exported list. Each step gets the open transaction, adds
 * tables, columns and indexes through the schema helpers, and then fills or corrects rows where
 * the new columns call for it. MySQL commits implicitly at each schema statement, so a failed step
 * can't be rolled back whole; checks before a change and narrow WHERE clauses let work be
 * repeated. Order matters between steps: 35 alters a table of 31, and 38 reads the `imported` flag
 * that 37 sets.
 */
import type { DatabaseTransaction } from '../../../engine/database.ts';
import {
  createMysqlTables,
  ensureColumn,
  ensureColumns,
  ensureIndex,
  hasConstraint,
  type TableIndex,
} from '../../../engine/mysql-schema.ts';
import type { SchemaVersion } from '../../schema-version.ts';
import { confirmedSend } from '../confirmed-send.ts';
import { linkContacts } from '../customers/link-contacts.ts';
import { storePastFacts } from '../customers/past-facts.ts';
import { insertSharedKnowledge } from '../knowledge/shared-knowledge.ts';
import { migrateLocalReads } from '../local-reads.ts';
import { aiDraftIndexes, aiDraftSchema } from '../tables/ai-drafts.ts';
import { clientPanelIndexes, clientPanelSchema, legacyClientTasks } from '../tables/client-tasks.ts';
import { contactCacheSchema } from '../tables/contact-avatar-cache.ts';
import { conversationListTables } from '../tables/conversation-lists.ts';
import { workflowColumns, workflowIndex } from '../tables/conversation-workflow-columns.ts';
import { migrateCustomerRequirements } from '../tables/customer-requirements.ts';
import { migrateCustomerSales } from '../tables/customer-sales.ts';
import { customerSchema } from '../tables/customers.ts';
import { exchangeRateSchema } from '../tables/exchange-rates.ts';
import { knowledgeCaptureSchema, knowledgeIndexes, knowledgeSchema } from '../tables/knowledge.ts';
import { laneRateSchema } from '../tables/lane-rates.ts';
import { messageExplanationSchema } from '../tables/message-explanations.ts';
import { productIntakeIndexes, productIntakeSchema } from '../tables/product-intake.ts';
import { documentIndexes, documentSchema } from '../tables/trade-documents.ts';
import { workbenchIndexes, workbenchSchema } from '../tables/workbench.ts';
import { versions1To21 } from './versions-1-21.ts';

/**
 * Shared by versions 34 and 37. The default gives rows that already exist a 0, so NOT NULL can be
 * added to a filled table.
 */
const flag = 'BOOLEAN NOT NULL DEFAULT 0';

const versions22To43: readonly SchemaVersion[] = [
  {
    version: 22,
    name: 'owner_workbench_foundation',
    apply: (transaction) => createMysqlTables(transaction, workbenchSchema, workbenchIndexes),
  },
  {
    version: 23,
    name: 'conversation_next_step',
    async apply(transaction) {
      // The workflow columns are name and type pairs, which the PostgreSQL chain maps to ALTER
      // statements; here they become an object keyed by column name.
      await ensureColumns(transaction, 'conversations', Object.fromEntries(workflowColumns));
      await ensureIndex(transaction, workflowIndex.table, workflowIndex.name, workflowIndex.columns);
    },
  },
  {
    version: 24,
    name: 'contact_alias_avatar_cache',
    async apply(transaction) {
      // The empty default lets contacts that already exist satisfy NOT NULL.
      await ensureColumn(transaction, 'contacts', 'alias', "VARCHAR(160) NOT NULL DEFAULT ''");
      await createMysqlTables(transaction, contactCacheSchema, [
        {
          table: 'contact_avatar_cache',
          name: 'contact_avatar_owner_idx',
          columns: 'owner_user_id, account_id',
        },
      ]);
    },
  },
  {
    version: 25,
    name: 'owner_message_explanations',
    apply: (transaction) => createMysqlTables(transaction, messageExplanationSchema),
  },
  {
    version: 26,
    name: 'owner_exchange_rates',
    apply: (transaction) =>
      createMysqlTables(transaction, exchangeRateSchema, [
        {
          table: 'exchange_rates',
          name: 'exchange_rates_owner_time_idx',
          columns: 'owner_user_id, fetched_at',
        },
      ]),
  },
  {
    version: 27,
    name: 'owner_product_intake_drafts',
    async apply(transaction) {
      // The first `data_json` is the parsed table of an upload, which may exceed the 64 KB of TEXT.
      const schema = productIntakeSchema.replace('data_json TEXT', 'data_json LONGTEXT');
      // `replace` with a string changes the first match only, and returns the text unchanged when
      // nothing matches. If the shared schema spelled this column differently, it would stay TEXT
      // without an error.
      await createMysqlTables(transaction, schema, productIntakeIndexes);
    },
  },
  {
    version: 28,
    name: 'owner_document_family',
    async apply(transaction) {
      // Each line of a quotation adds about 4 KB of private data: TEXT would end at fifteen lines.
      const schema = documentSchema.replace('private_json TEXT', 'private_json LONGTEXT');
      // As with the intake schema, the replacement depends on the exact text `private_json TEXT`,
      // so a change to that spelling must be made here too.
      await createMysqlTables(transaction, schema, documentIndexes);
    },
  },
  {
    version: 29,
    name: 'owner_conversation_ai_drafts',
    async apply(transaction) {
      await createMysqlTables(transaction, aiDraftSchema, aiDraftIndexes);
      await ensureColumns(transaction, 'messages', {
        draft_source: 'VARCHAR(16) NULL',
        ai_draft_run_id: 'VARCHAR(36) NULL',
      });
      // Comes after the column is added, since an index can't name a column that doesn't exist
      // yet.
      await ensureIndex(transaction, 'messages', 'messages_ai_run_idx', 'ai_draft_run_id, status');
    },
  },
  {
    version: 30,
    name: 'owner_client_panel',
    async apply(transaction) {
      // The shared index list names no table, so `on` supplies it for each entry.
      await createMysqlTables(
        transaction,
        clientPanelSchema,
        on('workbench_client_tasks', clientPanelIndexes),
      );
      await ensureColumns(transaction, 'contacts', {
        client_stage_override: 'VARCHAR(20) NULL',
        client_blocker: 'VARCHAR(300) NULL',
      });
      // Runs last, once the panel tables and the contact columns exist. The argument asks for the
      // MySQL form; the PostgreSQL chain calls the same function without it.
      await transaction.exec(legacyClientTasks(true));
    },
  },
  {
    version: 31,
    name: 'owner_knowledge_library',
    async apply(transaction) {
      await createMysqlTables(transaction, knowledgeSchema, on('knowledge_entries', knowledgeIndexes));
      // Data follows schema: the tables of this step have to exist before entries are inserted.
      await insertSharedKnowledge(transaction);
    },
  },
  {
    version: 32,
    name: 'owner_ocean_lane_rates',
    apply: (transaction) =>
      createMysqlTables(transaction, laneRateSchema(true), [
        { table: 'lane_rates', name: 'lane_rates_owner_idx', columns: 'owner_user_id, valid_until' },
      ]),
  },
  {
    version: 33,
    name: 'contact_company',
    apply: (transaction) =>
      ensureColumn(transaction, 'contacts', 'company', "VARCHAR(200) NOT NULL DEFAULT ''"),
  },
  {
    version: 34,
    name: 'translation_user_review',
    async apply(transaction) {
      // Existing translations start as not edited by the user, and existing preferences start with
      // the source hidden.
      await ensureColumn(transaction, 'translations', 'edited_by_user', flag);
      await ensureColumn(transaction, 'translation_preferences', 'show_translation_source', flag);
    },
  },
  {
    version: 35,
    name: 'knowledge_review_queue',
    async apply(transaction) {
      // Relies on version 31, which creates the table. LONGTEXT avoids the 64 KB limit of MySQL's
      // TEXT, a limit PostgreSQL's TEXT doesn't have.
      await ensureColumn(transaction, 'knowledge_entries', 'review_json', 'LONGTEXT NULL');
      await createMysqlTables(transaction, knowledgeCaptureSchema(true));
    },
  },
  {
    version: 36,
    name: 'conversation_visibility_history_sync',
    async apply(transaction) {
      await ensureColumns(transaction, 'conversations', {
        hidden_at: 'DATETIME(3) NULL',
        archived_at: 'DATETIME(3) NULL',
      });
      await ensureIndex(
        transaction,
        'conversations',
        'conversations_visibility_idx',
        'account_id, hidden_at, archived_at',
      );
      // Messages outlive a chat that was removed from the list; its history link keeps the id they name.
      if (await hasConstraint(transaction, 'messages', 'communication_fk_message_conversation')) {
        // Dropping a foreign key that is no longer there is an error in MySQL, hence the check
        // first; a repeated run then passes over this statement.
        await transaction.exec('ALTER TABLE messages DROP FOREIGN KEY communication_fk_message_conversation');
      }
      await createMysqlTables(transaction, conversationListTables(true));
    },
  },
  {
    version: 37,
    name: 'phone_chat_import_markers',
    async apply(transaction) {
      // MODIFY restates the whole column definition, so the type has to be given again just to
      // allow NULL. Running it twice ends in the same definition.
      await transaction.exec('ALTER TABLE contacts MODIFY COLUMN phone VARCHAR(64) NULL');
      await ensureColumn(transaction, 'conversations', 'imported', flag);
      await ensureColumns(transaction, 'messages', { imported: flag, import_sender: 'VARCHAR(180) NULL' });
      // Marks rows stored before the column existed. An id such as `history:42` matches; other
      // ids, and rows whose provider id is NULL, keep the default 0.
      await transaction.query(
        "UPDATE messages SET imported = true WHERE provider_message_id LIKE 'history:%'",
      );
    },
  },
  { version: 38, name: 'customer_identity_followup_facts', apply: addCustomers },
  // The number was set aside for a change that needed none in the schema; the ledger stays without gaps.
  { version: 39, name: 'crm_actions_no_schema_change', apply: async () => {} },
  {
    version: 40,
    name: 'core_reliability_attempt_context',
    async apply(transaction) {
      await ensureColumn(transaction, 'translations', 'attempt_id', 'VARCHAR(36) NULL');
      await ensureColumn(transaction, 'conversation_ai_generations', 'context_hash', 'VARCHAR(64) NULL');
    },
  },
  { version: 41, name: 'customer_sales_history', apply: migrateCustomerSales },
  { version: 42, name: 'customer_requirements_history', apply: migrateCustomerRequirements },
  { version: 43, name: 'explicit_local_message_reads', apply: migrateLocalReads },
];

/** With the numbers and names of the PostgreSQL chain. */
export const mysqlVersions: readonly SchemaVersion[] = [...versions1To21, ...versions22To43];

/**
 * Version 38: creates the customer tables, ties contacts to customers, and derives the new time
 * columns from data already stored. Schema comes before the data that uses it, and the check for a
 * foreign table comes before everything.
 */
async function addCustomers(transaction: DatabaseTransaction): Promise<void> {
  // Has to be first: schema changes are committed as they run, so a refusal after them would leave
  // a half-changed database.
  await refuseForeignCustomers(transaction);
  // `customerSchema` gives a list of statements, joined here into the single text the helper
  // takes.
  await createMysqlTables(transaction, customerSchema(true).join(';'), [
    {
      table: 'followup_events',
      name: 'followup_events_account_time_idx',
      columns: 'account_id, occurred_at',
    },
    {
      table: 'followup_events',
      name: 'followup_events_customer_time_idx',
      columns: 'customer_id, occurred_at',
    },
  ]);
  await ensureColumn(transaction, 'contacts', 'customer_id', 'VARCHAR(36) NULL');
  // Needs both the customers table and the new column. The check keeps a repeated run from adding
  // a second constraint of the same name. Deleting a customer clears the link and keeps the
  // contact.
  if (!(await hasConstraint(transaction, 'contacts', 'contacts_customer_fk'))) {
    await transaction.exec(
      `ALTER TABLE contacts ADD CONSTRAINT contacts_customer_fk
       FOREIGN KEY (customer_id) REFERENCES customers (id) ON DELETE SET NULL`,
    );
  }
  await ensureColumn(transaction, 'messages', 'sent_at', 'DATETIME(3) NULL');
  // A confirmed outbound message that occurred at 10:00 gets 10:00 as `sent_at`; inbound, imported
  // and unconfirmed ones stay NULL. The IS NULL test leaves times already stored untouched when
  // the step runs again.
  await transaction.query(
    `UPDATE messages SET sent_at = occurred_at
     WHERE sent_at IS NULL AND imported = false AND direction = 'outbound'
       AND ${confirmedSend('messages')}`,
  );
  await ensureIndex(transaction, 'contacts', 'contacts_customer_idx', 'customer_id');
  await ensureColumns(transaction, 'workbench_client_tasks', {
    completed_at: 'VARCHAR(40) NULL',
    updated_at: 'VARCHAR(40) NULL',
  });
  // Gives old tasks a starting value. Without the condition, a repeated run would set tasks
  // changed since then back to their creation time.
  await transaction.query(
    'UPDATE workbench_client_tasks SET updated_at = created_at WHERE updated_at IS NULL',
  );
  await ensureColumn(transaction, 'conversation_followups', 'completed_at', 'DATETIME(3) NULL');
  // Both data steps wait until the tables and columns of this version are in place; contacts are
  // linked before past facts are stored.
  await linkContacts(transaction);
  await storePastFacts(transaction);
}

/** Another application of a shared database may have a table of this common name. */
async function refuseForeignCustomers(transaction: DatabaseTransaction): Promise<void> {
  // The alias looks redundant but fixes the key's case: MySQL 8 otherwise returns `COLUMN_NAME`,
  // and `row.column_name` would be undefined.
  const { rows } = await transaction.query(
    `SELECT column_name AS column_name FROM information_schema.columns
     WHERE table_schema = database() AND table_name = 'customers'`,
  );
  const columns = new Set(rows.map((row) => row.column_name));
  // These three columns together identify the table as this program's own; other columns are not
  // looked at.
  const ours = ['phone_e164', 'aliases_json', 'created_source'].every((column) => columns.has(column));
  // An empty set means there is no such table, and the step may create it. A table with all three
  // columns passes, as after an interrupted run. One with only `id` and `name` throws; the message
  // says that the customers table is used by other data and can't be taken over.
  if (columns.size > 0 && !ours) throw new Error('customers 表已被其他数据使用，无法接管');
}

/**
 * Adds the table name to indexes that are shared without one: `{ name, columns }` becomes `{
 * table, name, columns }`.
 */
function on(table: string, indexes: readonly { name: string; columns: string }[]): TableIndex[] {
  return indexes.map((index) => ({ table, ...index }));
}
