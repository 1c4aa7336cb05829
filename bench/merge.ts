// Ten times the messages take at most 12 times as long to merge: every table is read once, whatever its length.
import { cpSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { merge } from '../desktop/data-worker/merge-databases.ts';
import { createDatabase } from '../server/db/engine/database.ts';
import { preparedDatabase } from '../server/db/open-database.ts';

const [FEW, MANY] = [10_000, 100_000];
const TIME_LIMIT = 12;
const MESSAGES_PER_CHAT = 50;

const few = await measure(FEW);
const many = await measure(MANY);
const ratio = many / few;
console.log(
  `${FEW} messages: ${few.toFixed(1)} s; ${MANY}: ${many.toFixed(1)} s. Ratio ${ratio.toFixed(1)}, at most ${TIME_LIMIT}.`,
);
if (!(ratio <= TIME_LIMIT)) process.exitCode = 1;

/** Merges a backup into live data that has half of its conversations. */
async function measure(messages: number): Promise<number> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-merge-'));
  try {
    const [source, target] = [join(folder, 'source'), join(folder, 'target')];
    await fill(source, messages);
    await fill(target, messages / 2);
    const start = performance.now();
    await merge(target, source);
    return (performance.now() - start) / 1000;
  } finally {
    rmSync(folder, { recursive: true });
  }
}

async function fill(root: string, messages: number): Promise<void> {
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
