import type { AppRuntime } from '../../server/runtime/create-runtime.ts';
import { storedChats } from './stored-chats.ts';

/** Adds "NAME 1" and so on to the chat with this customer, and gives the chat's address in the page. */
export async function addMessages({ database, repository }: AppRuntime, name: string, count: number) {
  const chat = (await storedChats(repository)).find(({ contactName }) => contactName === name);
  await database.query(
    `INSERT INTO messages
       (id, account_id, conversation_id, direction, message_type, body, status, occurred_at, created_at)
     SELECT gen_random_uuid()::text, $1, $2, 'inbound', 'text', $3 || n, 'read',
       now() + n * interval '1 millisecond', now()
     FROM generate_series(1, ${count}) n`,
    [chat?.accountId, chat?.id, `${name} `],
  );
  return `?accountId=${chat?.accountId}&conversationId=${chat?.id}`;
}

/** Adds empty chats with "Customer 1" and so on to the account of this address. */
export async function addCrowd({ database }: AppRuntime, address: string, count: number): Promise<void> {
  const accountId = new URLSearchParams(address).get('accountId');
  await database.query(
    `INSERT INTO contacts (id, account_id, provider_contact_id, display_name, phone, source, created_at, updated_at)
     SELECT 'p' || n || '-' || $1, $1, 49000000 + n || '@s.whatsapp.net', 'Customer ' || n, '+' || 49000000 + n, 'demo', now(), now()
     FROM generate_series(1, ${count}) n`,
    [accountId],
  );
  await database.query(
    `INSERT INTO conversations (id, account_id, contact_id, provider_conversation_id, created_at, updated_at)
     SELECT 'c' || substr(id, 2), account_id, id, provider_contact_id, created_at, updated_at
     FROM contacts WHERE id LIKE 'p%' AND account_id = $1`,
    [accountId],
  );
}
