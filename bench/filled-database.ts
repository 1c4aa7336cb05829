import { cpSync } from 'node:fs';
import { join } from 'node:path';
import { createDatabase } from '../server/db/engine/database.ts';
import { preparedDatabase } from '../server/db/open-database.ts';

const MESSAGES_PER_CHAT = 50;

/** Gives a data root the database of an account with this many messages, each of them translated. */
export async function fillDatabase(root: string, messages: number): Promise<void> {
  const database = join(root, '.data/whatsapp/pgdata');
  cpSync(preparedDatabase, database, { recursive: true });
  const handle = await createDatabase({ databaseClient: 'embedded', embeddedDbPath: database });
  await handle.exec(`
    INSERT INTO channel_accounts (id, owner_user_id, name, provider, status, created_at, updated_at)
      VALUES ('account', 'owner', 'Sales', 'whatsapp_web', 'connected', now(), now());
    INSERT INTO contacts (id, account_id, provider_contact_id, display_name, phone, source, created_at, updated_at)
      SELECT 'chat-' || number, 'account', number, 'Buyer', '+49' || 1000000000 + number, 'whatsapp_web', now(), now()
      FROM generate_series(1, ${messages / MESSAGES_PER_CHAT}) number;
    INSERT INTO conversations (id, account_id, contact_id, provider_conversation_id, created_at, updated_at)
      SELECT id, account_id, id, id, now(), now() FROM contacts;
    INSERT INTO messages (id, account_id, conversation_id, provider_message_id, direction, message_type, body, status,
        occurred_at, created_at)
      SELECT 'message-' || number, 'account', 'chat-' || 1 + (number - 1) / ${MESSAGES_PER_CHAT}, number, 'inbound', 'text',
        repeat('Please send your price. ', 5), 'delivered', now(), now() FROM generate_series(1, ${messages}) number;
    INSERT INTO ai_provider_profiles (id, name, kind, model, created_at, updated_at)
      VALUES ('model', 'Model', 'openai', 'small', now(), now());
    INSERT INTO translations (id, message_id, target_language, profile_id, model, trigger_type, status, prompt_version,
        created_at, updated_at)
      SELECT id, id, 'zh-CN', 'model', 'small', 'auto', 'translated', '1', now(), now() FROM messages`);
  await handle.close();
}
