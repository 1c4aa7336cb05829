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
  customer_id: string;
  account_id: string;
  conversation_id: string;
}

export function placeOf({ customer_id, account_id, conversation_id }: PlacedRow): CustomerPlace {
  return { customerId: customer_id, accountId: account_id, conversationId: conversation_id };
}

/** A record shows only while its account, its conversation and the link to its customer stand. */
export const visibleRecord = `EXISTS (
  SELECT 1 FROM conversations
  JOIN channel_accounts ON channel_accounts.id = conversations.account_id
  JOIN contacts ON contacts.id = conversations.contact_id AND contacts.account_id = conversations.account_id
  WHERE conversations.id = record.conversation_id AND conversations.account_id = record.account_id
    AND channel_accounts.owner_user_id = record.owner_user_id AND contacts.customer_id = record.customer_id)`;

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
