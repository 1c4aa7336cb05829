/*
 * Brings a MySQL database from nothing to version 21 through an ordered list of steps, each a
 * number, a name and a function that works on the transaction it is given. The table texts come
 * from the two table modules; later steps add columns and indexes to those tables and adjust rows
 * already stored. MySQL commits implicitly at each CREATE or ALTER TABLE, so a step that fails
 * halfway is not undone as a whole and may meet its own earlier work when run again. Hence tables
 * are created with IF NOT EXISTS, and default rows are inserted only if absent.
 */
import { insertIfAbsent } from '../../../engine/conditional-writes.ts';
import type { DatabaseTransaction } from '../../../engine/database.ts';
import { databaseTimestamp } from '../../../engine/database-timestamp.ts';
import { createMysqlTables, ensureColumn, ensureColumns, ensureIndex } from '../../../engine/mysql-schema.ts';
import type { SchemaVersion } from '../../schema-version.ts';
import { initialStatements, mediaRetentionTable, metaWebhookTable } from './tables-channels.ts';
import {
  analysisTables,
  automationRunTable,
  automationTables,
  followupSyncTables,
  knowledgeBaseSubscriptionTable,
  trainingLibraryTable,
  trainingTables,
  traitFeedbackTable,
} from './tables-intelligence.ts';

/**
 * Order matters, since later entries build on the tables of earlier ones: version 12 extends
 * `automation_deliveries` from version 8, and version 19 touches both the drafts of version 13 and
 * the library of version 15.
 */
export const versions1To21: readonly SchemaVersion[] = [
  {
    version: 1,
    name: 'initial_schema',
    // The statements create a referenced table before the one that refers to it, such as contacts,
    // then conversations, then messages; a new table has to keep to that order.
    async apply(transaction) {
      await createMysqlTables(transaction, initialStatements);
      await insertDefaultRow(transaction, 'integration_preferences', {
        strategy: 'free_first',
        default_provider: 'whatsapp_web',
      });
      // Both conditions must hold, so a contact that matches only one of them stays. Conversations
      // of a deleted contact go by cascade, and their messages and translations with them. On a
      // new database this finds nothing.
      await transaction.query(
        "DELETE FROM contacts WHERE provider_contact_id = '0@s.whatsapp.net' AND phone = '+0'",
      );
    },
  },
  {
    version: 2,
    name: 'optional_translation_provider',
    async apply(transaction) {
      // The table dates from version 1. A NULL `provider_id` passes its foreign key, so this row
      // can be written before a provider profile exists.
      await insertDefaultRow(transaction, 'translation_preferences', {
        auto_translate: 0,
        target_language: 'zh-CN',
        provider_id: null,
        crm_auto_create: 0,
      });
    },
  },
  {
    version: 3,
    name: 'message_media_and_retention',
    async apply(transaction) {
      // All six columns allow NULL, so messages already stored stay valid without being filled in.
      // The size is BIGINT because INT ends at 2,147,483,647 bytes, about 2 GB.
      await ensureColumns(transaction, 'messages', {
        media_file_name: 'VARCHAR(512) NULL',
        media_mime_type: 'VARCHAR(191) NULL',
        media_size_bytes: 'BIGINT NULL',
        media_storage_key: 'VARCHAR(512) NULL',
        media_expires_at: 'DATETIME(3) NULL',
        revoked_at: 'DATETIME(3) NULL',
      });
      // Has to follow the columns above, since it indexes one of them.
      await ensureIndex(transaction, 'messages', 'messages_media_expiry_idx', 'media_expires_at');
      await createMysqlTables(transaction, mediaRetentionTable);
      await insertDefaultRow(transaction, 'media_retention_settings', {
        mode: 'immediate',
        retention_days: 0,
      });
    },
  },
  {
    version: 4,
    name: 'personal_account_ownership',
    apply: (transaction) => addOwner(transaction, 'channel_accounts'),
  },
  {
    version: 5,
    name: 'personal_whatsapp_configuration_ownership',
    async apply(transaction) {
      await addOwner(transaction, 'ai_provider_profiles');
      await addOwner(transaction, 'meta_app_configs');
      await addOwner(transaction, 'routing_rules');
    },
  },
  {
    version: 6,
    name: 'durable_meta_webhook_inbox',
    // Refers to `meta_app_configs`, so it depends on version 1.
    apply: (transaction) => createMysqlTables(transaction, metaWebhookTable),
  },
  {
    version: 7,
    name: 'conversation_intelligence_and_followups',
    apply: (transaction) => createMysqlTables(transaction, analysisTables),
  },
  {
    version: 8,
    name: 'automation_rhythm_center',
    async apply(transaction) {
      await createMysqlTables(transaction, automationTables);
      // The summary must be given because its column has no default. With a NULL owner this row
      // does not take up the unique key that owners' own settings use.
      await insertDefaultRow(transaction, 'automation_settings', {
        analysis_interval_hours: 6,
        daily_todo_hour: 9,
        daily_todo_minute: 0,
        timezone: 'Asia/Shanghai',
        enabled: 1,
        last_run_status: 'idle',
        last_run_summary: '尚未运行',
        owner_user_id: null,
      });
    },
  },
  {
    version: 9,
    name: 'automation_run_history',
    apply: (transaction) => createMysqlTables(transaction, automationRunTable),
  },
  {
    version: 10,
    name: 'conversation_trait_feedback',
    apply: (transaction) => createMysqlTables(transaction, traitFeedbackTable),
  },
  {
    version: 11,
    name: 'commercial_intelligence',
    async apply(transaction) {
      await ensureColumns(transaction, 'automation_settings', {
        intelligence_mode: "VARCHAR(16) NOT NULL DEFAULT 'rules'",
        intelligence_provider_id: 'VARCHAR(191) NULL',
      });
      // MySQL gives existing rows the default of a new column, so analyses made before this
      // version are marked as 'rules' and 'rules-v1'.
      await ensureColumns(transaction, 'conversation_analyses', {
        engine: "VARCHAR(16) NOT NULL DEFAULT 'rules'",
        model: 'VARCHAR(191) NULL',
        prompt_version: "VARCHAR(64) NOT NULL DEFAULT 'rules-v1'",
      });
    },
  },
  {
    version: 12,
    name: 'automation_delivery_tracking',
    async apply(transaction) {
      // Deliveries recorded earlier come out as 'success' with one attempt. `updated_at` allows
      // NULL here, unlike in most tables, because old rows have no value until the next statement.
      await ensureColumns(transaction, 'automation_deliveries', {
        status: "VARCHAR(16) NOT NULL DEFAULT 'success'",
        attempts: 'INT NOT NULL DEFAULT 1',
        external_id: 'VARCHAR(191) NULL',
        last_error: 'TEXT NULL',
        next_retry_at: 'DATETIME(3) NULL',
        updated_at: 'DATETIME(3) NULL',
      });
      // Takes the creation time for old rows. The NULL condition keeps a repeated run from
      // overwriting later update times.
      await transaction.query(
        'UPDATE automation_deliveries SET updated_at = created_at WHERE updated_at IS NULL',
      );
    },
  },
  {
    version: 13,
    name: 'training_and_auto_chat',
    apply: (transaction) => createMysqlTables(transaction, trainingTables),
  },
  {
    version: 14,
    name: 'auto_chat_cli_engine',
    apply: (transaction) =>
      ensureColumns(transaction, 'auto_chat_settings', {
        engine: "VARCHAR(16) NOT NULL DEFAULT 'auto'",
        cli_model: "VARCHAR(64) NOT NULL DEFAULT ''",
        cli_effort: "VARCHAR(16) NOT NULL DEFAULT ''",
      }),
  },
  {
    version: 15,
    name: 'training_library',
    apply: (transaction) => createMysqlTables(transaction, trainingLibraryTable),
  },
  {
    version: 16,
    name: 'training_library_status',
    async apply(transaction) {
      // Entries already in the library become 'active' through the default.
      await ensureColumn(
        transaction,
        'training_library_entries',
        'status',
        "VARCHAR(16) NOT NULL DEFAULT 'active'",
      );
      await ensureIndex(
        transaction,
        'training_library_entries',
        'training_library_owner_status_idx',
        'owner_user_id, status',
      );
    },
  },
  {
    version: 17,
    name: 'followup_sync',
    async apply(transaction) {
      await createMysqlTables(transaction, followupSyncTables);
      // Existing settings get the sync switched off, with 19:00 as its hour and minute.
      await ensureColumns(transaction, 'automation_settings', {
        followup_sync_enabled: 'TINYINT NOT NULL DEFAULT 0',
        followup_sync_hour: 'INT NOT NULL DEFAULT 19',
        followup_sync_minute: 'INT NOT NULL DEFAULT 0',
        last_followup_sync_at: 'DATETIME(3) NULL',
        next_followup_sync_at: 'DATETIME(3) NULL',
      });
    },
  },
  {
    version: 18,
    name: 'training_profile_feedback',
    apply: (transaction) =>
      ensureColumns(transaction, 'training_profiles', {
        hit_count: 'INT NOT NULL DEFAULT 0',
        last_hit_at: 'DATETIME(3) NULL',
        input_fingerprint: 'VARCHAR(64) NULL',
      }),
  },
  {
    version: 19,
    name: 'training_library_observability',
    async apply(transaction) {
      await ensureColumns(transaction, 'training_library_entries', {
        verified: 'TINYINT NOT NULL DEFAULT 0',
        adopted_count: 'INT NOT NULL DEFAULT 0',
        last_hit_at: 'DATETIME(3) NULL',
        last_adopted_at: 'DATETIME(3) NULL',
      });
      // The entry ids are kept as JSON text without a foreign key, so a draft may name entries
      // that have since been deleted. Older drafts hold NULL.
      await ensureColumn(transaction, 'auto_chat_drafts', 'library_entry_ids_json', 'TEXT NULL');
      // The new column starts at 0 for every entry, so those entered by hand are raised to 1 here;
      // entries from another source stay at 0.
      await transaction.query("UPDATE training_library_entries SET verified = 1 WHERE source = 'manual'");
    },
  },
  {
    version: 20,
    name: 'training_knowledge_bases',
    async apply(transaction) {
      await ensureColumn(
        transaction,
        'training_library_entries',
        'kb_id',
        "VARCHAR(191) NOT NULL DEFAULT ''",
      );
      // Combines columns of three versions: `enabled` from 15, `status` from 16 and `kb_id` from
      // just above, so it cannot move earlier.
      await ensureIndex(
        transaction,
        'training_library_entries',
        'training_library_kb_idx',
        'kb_id, enabled, status',
      );
      await createMysqlTables(transaction, knowledgeBaseSubscriptionTable);
    },
  },
  {
    version: 21,
    name: 'training_library_source_ref',
    apply: (transaction) =>
      ensureColumns(transaction, 'training_library_entries', {
        source_title: "VARCHAR(255) NOT NULL DEFAULT ''",
        source_anchor: "VARCHAR(64) NOT NULL DEFAULT ''",
        source_note: "VARCHAR(512) NOT NULL DEFAULT ''",
      }),
  },
];

/** The row that calls without an owner read. */
async function insertDefaultRow(
  transaction: DatabaseTransaction,
  table: string,
  values: Record<string, string | number | null>,
): Promise<void> {
  // `updated_at` comes after the spread, so a value passed by the caller cannot replace it, while
  // an `id` in `values` would replace 'default'. The table must have both columns.
  const row = { id: 'default', ...values, updated_at: databaseTimestamp(new Date()) };
  // Only `id` decides whether the row is already there.
  await insertIfAbsent(transaction, table, row, ['id']);
}

/**
 * Rows that exist already get a NULL owner, and nothing assigns them one here. The index is named
 * after the table, so 'channel_accounts' gives `channel_accounts_owner_idx`. The column has to
 * come before its index.
 */
async function addOwner(transaction: DatabaseTransaction, table: string): Promise<void> {
  await ensureColumn(transaction, table, 'owner_user_id', 'VARCHAR(191) NULL');
  await ensureIndex(transaction, table, `${table}_owner_idx`, 'owner_user_id');
}
