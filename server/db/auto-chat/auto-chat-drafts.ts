import { randomUUID } from 'node:crypto';
import type { AutoChatDraft, AutoChatDraftStatus } from '../../../shared/auto-chat/auto-chat-draft.ts';
import { cutText } from '../../../shared/text.ts';
import { columnsOf, updateRow, upsert } from '../engine/conditional-writes.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import { parameterList, type SqlValue } from '../engine/parameter-values.ts';
import { dbTime, now, parseJsonArray, type Stored, toBoolean } from '../records.ts';
import type { AutoChatMode } from './auto-chat-settings.ts';

/** What auto-chat answered, or why it did not: one row for each message of a customer. */
export const autoChatDrafts = {
  listAutoChatDrafts,
  getAutoChatDraft,
  autoChatDraftOfAnyOwner,
  findAutoChatDraftByInbound,
  createAutoChatDraft,
  updateAutoChatDraft,
  countAutoChatSendsSince,
  getLastAutoChatSentAt,
};

type DraftRow = Stored<AutoChatDraft, 'edited' | 'confidence' | 'libraryEntryIds'>;

async function select(
  handle: DatabaseTransaction,
  conditionAndOrder: string,
  params: readonly SqlValue[],
): Promise<AutoChatDraft[]> {
  const { rows } = await handle.query<DraftRow>(
    `SELECT d.id, d.owner_user_id AS "ownerUserId", d.account_id AS "accountId",
       d.conversation_id AS "conversationId", p.display_name AS "contactName",
       COALESCE(p.phone, '') AS "contactPhone", d.inbound_message_id AS "inboundMessageId",
       d.inbound_body AS "inboundBody", d.body, d.edited, d.status, d.mode, d.confidence, d.reason, d.engine,
       d.model, d.profile_id AS "profileId", d.message_id AS "messageId", d.error,
       d.library_entry_ids_json AS "libraryEntryIds", d.created_at AS "createdAt", d.sent_at AS "sentAt",
       d.updated_at AS "updatedAt"
     FROM auto_chat_drafts d
     JOIN conversations c ON c.id = d.conversation_id
     JOIN contacts p ON p.id = c.contact_id
     WHERE ${conditionAndOrder}`,
    params,
  );
  return rows.map((row) => ({
    ...row,
    edited: toBoolean(row.edited),
    confidence: Number(row.confidence),
    libraryEntryIds: parseJsonArray<string>(row.libraryEntryIds).filter(Boolean),
  }));
}

/** The newest first; without statuses, those of every status. */
function listAutoChatDrafts(
  handle: DatabaseTransaction,
  owner: string,
  { statuses = [], limit = 50 }: { statuses?: readonly AutoChatDraftStatus[]; limit?: number } = {},
): Promise<AutoChatDraft[]> {
  return select(
    handle,
    `d.owner_user_id = $1 ${statuses.length > 0 ? `AND d.status IN (${parameterList(statuses, 3)})` : ''}
     ORDER BY d.created_at DESC LIMIT $2`,
    [owner, limit, ...statuses],
  );
}

async function getAutoChatDraft(
  handle: DatabaseTransaction,
  owner: string,
  id: string,
): Promise<AutoChatDraft | null> {
  const [draft] = await select(handle, 'd.id = $1 AND d.owner_user_id = $2', [id, owner]);
  return draft ?? null;
}

async function autoChatDraftOfAnyOwner(
  handle: DatabaseTransaction,
  id: string,
): Promise<AutoChatDraft | null> {
  const [draft] = await select(handle, 'd.id = $1', [id]);
  return draft ?? null;
}

async function findAutoChatDraftByInbound(
  handle: DatabaseTransaction,
  conversationId: string,
  inboundMessageId?: string | null,
): Promise<AutoChatDraft | null> {
  if (!inboundMessageId) return null;
  const condition = 'd.conversation_id = $1 AND d.inbound_message_id = $2';
  const [draft] = await select(handle, condition, [conversationId, inboundMessageId]);
  return draft ?? null;
}

export interface NewAutoChatDraft
  extends Pick<
    AutoChatDraft,
    | 'ownerUserId'
    | 'accountId'
    | 'conversationId'
    | 'inboundMessageId'
    | 'inboundBody'
    | 'body'
    | 'status'
    | 'mode'
    | 'confidence'
    | 'reason'
    | 'engine'
    | 'model'
    | 'profileId'
  > {
  error?: string | null | undefined;
  /** The day "YYYY-MM-DD" in the zone of the settings. */
  runDate: string;
  libraryEntryIds?: readonly string[] | undefined;
}

const creditedEntries = 20;

/** Takes the place of an earlier draft for the same message, whatever became of it. */
async function createAutoChatDraft(
  handle: DatabaseTransaction,
  input: NewAutoChatDraft,
): Promise<AutoChatDraft> {
  const { ownerUserId, accountId, conversationId, inboundMessageId } = input;
  const time = dbTime(now());
  const entries = (input.libraryEntryIds ?? []).filter(Boolean).slice(0, creditedEntries);
  const draft = {
    // MySQL's column holds 65,535 bytes, and a message may be longer.
    inbound_body: cutText(input.inboundBody, 16_000),
    body: input.body,
    edited: 0,
    status: input.status,
    mode: input.mode,
    confidence: input.confidence,
    // It may quote a whole phrase of the library, and MySQL's column refuses what is longer.
    reason: cutText(input.reason, 512),
    engine: input.engine,
    model: input.model,
    profile_id: input.profileId,
    message_id: null,
    error: input.error,
    run_date: input.runDate,
    created_at: time,
    sent_at: null,
    updated_at: time,
    library_entry_ids_json: JSON.stringify(entries),
  };
  await upsert(
    handle,
    'auto_chat_drafts',
    {
      id: randomUUID(),
      owner_user_id: ownerUserId,
      account_id: accountId,
      conversation_id: conversationId,
      inbound_message_id: inboundMessageId,
      ...draft,
    },
    ['conversation_id', 'inbound_message_id'],
    columnsOf(draft),
  );
  const stored = await findAutoChatDraftByInbound(handle, conversationId, inboundMessageId);
  if (!stored) throw new Error('Auto chat draft was not persisted');
  return stored;
}

/** What a patch leaves out stays; null clears the message, the error and the time of sending. */
interface AutoChatDraftPatch {
  body?: string | null | undefined;
  edited?: boolean | null | undefined;
  status?: AutoChatDraftStatus | null | undefined;
  mode?: AutoChatMode | null | undefined;
  confidence?: number | null | undefined;
  reason?: string | null | undefined;
  messageId?: string | null | undefined;
  error?: string | null | undefined;
  sentAt?: string | null | undefined;
}

async function updateAutoChatDraft(
  handle: DatabaseTransaction,
  id: string,
  patch: AutoChatDraftPatch,
): Promise<AutoChatDraft | null> {
  await updateRow(handle, 'auto_chat_drafts', id, {
    body: patch.body ?? undefined,
    edited: patch.edited == null ? undefined : Number(patch.edited),
    status: patch.status ?? undefined,
    mode: patch.mode ?? undefined,
    confidence: patch.confidence ?? undefined,
    reason: patch.reason ?? undefined,
    message_id: patch.messageId,
    error: patch.error,
    sent_at: patch.sentAt && dbTime(patch.sentAt),
    updated_at: dbTime(now()),
  });
  return autoChatDraftOfAnyOwner(handle, id);
}

/** The replies that went out since then, over all accounts of the owner. */
async function countAutoChatSendsSince(
  handle: DatabaseTransaction,
  owner: string,
  since: string,
): Promise<number> {
  const { rows } = await handle.query(
    `SELECT COUNT(*) AS total FROM auto_chat_drafts
     WHERE owner_user_id = $1 AND status = 'sent' AND sent_at >= $2`,
    [owner, dbTime(since)],
  );
  return Number(rows[0]?.total);
}

async function getLastAutoChatSentAt(handle: DatabaseTransaction, owner: string): Promise<string | null> {
  const { rows } = await handle.query<{ latest: string | null }>(
    "SELECT MAX(sent_at) AS latest FROM auto_chat_drafts WHERE owner_user_id = $1 AND status = 'sent'",
    [owner],
  );
  return rows[0]?.latest ?? null;
}
