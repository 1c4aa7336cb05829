/*
 * Returns the definitions of four tables as separate statements, to be run in the given order,
 * since `followup_events` refers to `customers`. The tables `contacts`, `channel_accounts` and
 * `conversations` must already exist.
 */
import { columnTypes } from './column-types.ts';

/** Customers, one for each phone number and shared by all owners, and what is known of their linking and contact. */
export function customerSchema(mysql = false): string[] {
  const { id, time, longText, options } = columnTypes(mysql);
  // The foreign keys of `followup_events` act differently on deletion: an account takes its events
  // with it, a conversation leaves them with a null `conversation_id`, and a customer with events
  // cannot be deleted at all. `source_key` is unique but may be null: the same key is refused a
  // second time, while many events can have none.
  return [
    `CREATE TABLE customers (
      id ${id} PRIMARY KEY,
      phone_e164 VARCHAR(16) NOT NULL UNIQUE,
      name VARCHAR(255) NOT NULL,
      company VARCHAR(200) NOT NULL,
      aliases_json ${longText} NOT NULL,
      first_seen_at ${time} NOT NULL,
      last_seen_at ${time} NOT NULL,
      created_source VARCHAR(32) NOT NULL
    )${options}`,
    `CREATE TABLE customer_merge_reports (
      id ${id} PRIMARY KEY,
      report_key VARCHAR(64) NOT NULL UNIQUE,
      report_json ${longText} NOT NULL,
      created_at ${time} NOT NULL
    )${options}`,
    `CREATE TABLE customer_identity_pending (
      contact_id ${id} PRIMARY KEY,
      raw_phone VARCHAR(255),
      reason VARCHAR(200) NOT NULL,
      created_at ${time} NOT NULL,
      updated_at ${time} NOT NULL,
      FOREIGN KEY (contact_id) REFERENCES contacts (id) ON DELETE CASCADE
    )${options}`,
    `CREATE TABLE followup_events (
      id ${id} PRIMARY KEY,
      customer_id ${id} NOT NULL,
      account_id ${id} NOT NULL,
      conversation_id ${id},
      kind VARCHAR(32) NOT NULL,
      result ${longText},
      occurred_at ${time} NOT NULL,
      source VARCHAR(16) NOT NULL,
      quote_id ${id},
      source_key VARCHAR(255) UNIQUE,
      created_at ${time} NOT NULL,
      FOREIGN KEY (customer_id) REFERENCES customers (id),
      FOREIGN KEY (account_id) REFERENCES channel_accounts (id) ON DELETE CASCADE,
      FOREIGN KEY (conversation_id) REFERENCES conversations (id) ON DELETE SET NULL
    )${options}`,
  ];
}
