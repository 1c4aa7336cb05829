import { createHash } from 'node:crypto';
import type { DatabaseTransaction } from '../engine/database.ts';
import { recent, selectMessages } from './draft-messages.ts';

/** The last full fingerprint of a few chats, with what the probe said then. */
const remembered = new Map<string, { probe: string; fingerprint: string; madeAt: number }>();
const REMEMBERED_CHATS = 200;
/** The probe doesn't see that one of the older messages was revoked. */
const REMEMBERED_MS = 60_000;

/** What a draft is made from: any new, edited or revoked message and any change of the preference alters it. */
export async function conversationFingerprint(
  handle: DatabaseTransaction,
  owner: string,
  conversationId: string,
): Promise<string> {
  const probe = await fingerprintProbe(handle, owner, conversationId);
  const hash = createHash('sha256').update(await preferenceText(handle, owner, conversationId));
  const order = 'ORDER BY m.occurred_at, m.id';
  for (const message of await selectMessages(handle, owner, conversationId, order)) {
    const { id, body, direction, occurred_at, source_language } = message;
    hash.update(JSON.stringify([id, body, direction, occurred_at, source_language]));
  }
  const fingerprint = hash.digest('hex');
  remembered.delete(conversationId);
  remembered.set(conversationId, { probe, fingerprint, madeAt: Date.now() });
  const [oldest] = remembered.size > REMEMBERED_CHATS ? remembered.keys() : [];
  if (oldest) remembered.delete(oldest);
  return fingerprint;
}

/**
 * For those who ask every moment: reads the whole chat again only when the probe has moved. What is stored, inserted or
 * sent by it is checked against the full one.
 */
export async function polledFingerprint(
  handle: DatabaseTransaction,
  owner: string,
  conversationId: string,
): Promise<string> {
  const last = remembered.get(conversationId);
  const isFresh = last !== undefined && Date.now() - last.madeAt < REMEMBERED_MS;
  if (isFresh && last.probe === (await fingerprintProbe(handle, owner, conversationId))) {
    return last.fingerprint;
  }
  return conversationFingerprint(handle, owner, conversationId);
}

/** Costs the same in a chat of any length, which a count of its messages would not. */
async function fingerprintProbe(
  handle: DatabaseTransaction,
  owner: string,
  conversationId: string,
): Promise<string> {
  const newest = await recent(handle, owner, conversationId);
  return JSON.stringify([owner, await preferenceText(handle, owner, conversationId), newest]);
}

async function preferenceText(
  handle: DatabaseTransaction,
  owner: string,
  conversationId: string,
): Promise<string> {
  const { rows } = await handle.query<{ language: string | null; bilingual: unknown }>(
    'SELECT language, bilingual FROM conversation_ai_state WHERE owner_user_id = $1 AND conversation_id = $2',
    [owner, conversationId],
  );
  return JSON.stringify([rows[0]?.language ?? null, Number(rows[0]?.bilingual ?? 0)]);
}
