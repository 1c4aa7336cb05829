import type { Row } from '../../server/db/copy-to-mysql/canonical-values.ts';
import type { DatabaseTransaction } from '../../server/db/engine/database.ts';
import { insertNewRows, type Merge, moveRow, readPages } from './merge-rows.ts';

/**
 * Brings what happened with customers to the same persons, whatever their numbers are now: an event names the customer of
 * the number at its time, who may be somebody else today.
 */
export async function addFollowupEvents({ source, target, ids }: Merge): Promise<void> {
  const chats = await source.query<{ id: string; contact_id: string }>(
    'SELECT id, contact_id FROM conversations',
  );
  const ofChat = new Map<unknown, string>(chats.rows.map(({ id, contact_id }) => [id, contact_id]));
  const ofCustomer = new Map<unknown, string>(
    (await readContacts(source)).map(({ id, account_id, customer_id }) => [
      `${account_id} ${customer_id}`,
      id,
    ]),
  );
  const present = new Map((await readContacts(target)).map(({ id, customer_id }) => [id, customer_id]));

  const customerOf = ({ account_id, customer_id, conversation_id }: Row) => {
    const contact = ofChat.get(conversation_id) ?? ofCustomer.get(`${account_id} ${customer_id}`);
    return contact ? present.get(ids.contact_id.get(contact) ?? '') : ids.customer_id.get(customer_id);
  };
  for await (const rows of readPages(source, 'followup_events')) {
    const events = rows
      .filter((event) => customerOf(event) && ids.account_id.has(event.account_id))
      .map((event) => ({
        ...moveRow(event, ids),
        customer_id: customerOf(event),
        conversation_id: ids.conversation_id.get(event.conversation_id) ?? null,
      }));
    await insertNewRows(target, 'followup_events', events);
  }
}

async function readContacts(handle: DatabaseTransaction) {
  const { rows } = await handle.query<{ id: string; account_id: string; customer_id: string | null }>(
    'SELECT id, account_id, customer_id FROM contacts',
  );
  return rows;
}
