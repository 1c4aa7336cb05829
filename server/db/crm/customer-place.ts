import type { DomainError } from '../../../shared/domain-error.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import { lockShared } from '../engine/row-locks.ts';
import { requireOwner } from '../records.ts';

/** One conversation in which a customer talks to an owner. Requirements and sales are noted for it. */
export interface CustomerPlace {
  customerId: string;
  accountId: string;
  conversationId: string;
}

export interface PlacedRow {
  id: string;
  owner_user_id: string;
  /** Under whose number it was noted. Its history names this customer for ever. */
  customer_id: string;
  /** Whose it is: the customer that the contact of its conversation is today. */
  present_customer_id: string;
  account_id: string;
  conversation_id: string;
}

export function placeOf({ present_customer_id, account_id, conversation_id }: PlacedRow): CustomerPlace {
  return { customerId: present_customer_id, accountId: account_id, conversationId: conversation_id };
}

/**
 * Selects the records of a table that show, which they do while their account, their conversation and its customer stand.
 * They stay with the person, whose number may have been corrected since.
 */
export const selectRecords = (table: 'customer_sales_records' | 'customer_requirements') => `
  SELECT record.*, contacts.customer_id AS present_customer_id FROM ${table} record
  JOIN conversations ON conversations.id = record.conversation_id AND conversations.account_id = record.account_id
  JOIN channel_accounts ON channel_accounts.id = record.account_id
    AND channel_accounts.owner_user_id = record.owner_user_id
  JOIN contacts ON contacts.id = conversations.contact_id AND contacts.account_id = record.account_id
    AND contacts.customer_id IS NOT NULL`;

/** Refuses a customer who is no contact of the owner. */
export async function checkCustomer(
  handle: DatabaseTransaction,
  owner: string,
  customerId: string,
  refusal: () => DomainError,
): Promise<void> {
  requireOwner(owner);
  const { rows } = await handle.query(
    `SELECT contacts.id FROM contacts JOIN channel_accounts ON channel_accounts.id = contacts.account_id
     WHERE contacts.customer_id = $1 AND channel_accounts.owner_user_id = $2 LIMIT 1`,
    [customerId, owner],
  );
  if (rows.length === 0) throw refusal();
}

/** Refuses a conversation that isn't the owner's, or that isn't with this customer. */
export async function checkPlace(
  handle: DatabaseTransaction,
  owner: string,
  { customerId, accountId, conversationId }: CustomerPlace,
  refusal: () => DomainError,
): Promise<void> {
  requireOwner(owner);
  const { rows } = await handle.query(
    `SELECT conversations.id FROM conversations
     JOIN channel_accounts ON channel_accounts.id = conversations.account_id
     JOIN contacts ON contacts.id = conversations.contact_id AND contacts.account_id = conversations.account_id
     WHERE conversations.id = $1 AND conversations.account_id = $2
       AND channel_accounts.owner_user_id = $3 AND contacts.customer_id = $4`,
    [conversationId, accountId, owner, customerId],
  );
  if (rows.length === 0) throw refusal();
}

/** The same, and nobody else writes on this conversation until the transaction ends. */
export async function lockPlace(
  transaction: DatabaseTransaction,
  owner: string,
  place: CustomerPlace,
  refusal: () => DomainError,
): Promise<void> {
  await lockShared(transaction, 'channel_accounts', place.accountId);
  await transaction.query(
    `SELECT id FROM contacts
     WHERE id = (SELECT contact_id FROM conversations WHERE id = $1 AND account_id = $2) FOR UPDATE`,
    [place.conversationId, place.accountId],
  );
  await transaction.query('SELECT id FROM conversations WHERE id = $1 FOR UPDATE', [place.conversationId]);
  await checkPlace(transaction, owner, place, refusal);
}

export const PAGE = 50;

export interface Page<Item> {
  items: Item[];
  nextCursor: string | null;
}

/** From one row more than a page holds, which tells whether there is another. */
export function pageOf<Row extends { id: string }>(rows: Row[]): Page<Row> {
  const items = rows.slice(0, PAGE);
  return { items, nextCursor: rows.length > PAGE ? (items.at(-1)?.id ?? null) : null };
}
