/*
 * Reads messages with their translations out of the database and makes the ids under which new
 * ones are stored. A caller's condition becomes an inner statement, `messageSelect` joins the
 * translations around it, and `assembleMessages` folds the joined rows back into one object per
 * message. The lookups by id all take this path and differ in whether they ask for the owner and
 * what they do when nothing is found. The order of messages ends with the id, so `newMessageId`
 * keeps the last value it gave and only counts upwards.
 */
import { randomUUID } from 'node:crypto';
import type {
  Message,
  MessageDirection,
  MessageMedia,
  MessageStatus,
  Translation,
} from '../../../shared/types.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import type { SqlValue } from '../engine/parameter-values.ts';
import { toBoolean } from '../records.ts';

/**
 * The columns as `m.*` brings them. `imported` has no fixed type here and is read through
 * `toBoolean`, because a text such as '0' would count as true.
 */
interface StoredMessage {
  id: string;
  account_id: string;
  conversation_id: string;
  provider_message_id: string | null;
  client_message_id: string | null;
  direction: MessageDirection;
  message_type: string;
  body: string;
  status: MessageStatus;
  source_language: string | null;
  occurred_at: string;
  created_at: string;
  revoked_at: string | null;
  imported: unknown;
  import_sender: string | null;
  draft_source: string | null;
  media_file_name: string | null;
  media_mime_type: string | null;
  media_size_bytes: string | null;
  /**
   * The key itself does not get into a `Message`; `mapMedia` passes on only whether there is one.
   */
  media_storage_key: string | null;
  media_expires_at: string | null;
}

/**
 * Id, status, source language and both times are renamed, since a joined row holds one value per
 * name and `messages` has columns called the same.
 */
export interface TranslationRow {
  translation_id: string;
  message_id: string;
  translation_source: string | null;
  target_language: string;
  profile_id: string;
  model: string;
  trigger_type: Translation['trigger'];
  translation_status: Translation['status'];
  translated_text: string | null;
  edited_by_user: unknown;
  error: string | null;
  token_usage: number;
  translation_created_at: string;
  translation_updated_at: string;
}

/** A message without translations is one row, one with several is as many. */
export type MessageRow = StoredMessage & (TranslationRow | { translation_id: null });

/** The columns of a `TranslationRow`, from translations under the alias `t`. */
export const translationColumns = `t.id AS translation_id, t.message_id, t.source_language AS translation_source,
  t.target_language, t.profile_id, t.model, t.trigger_type, t.status AS translation_status, t.translated_text,
  t.edited_by_user, t.error, t.token_usage, t.created_at AS translation_created_at,
  t.updated_at AS translation_updated_at`;

/**
 * Kept per process: ids of two processes in the same millisecond have no order between them.
 */
let lastPlace = 0n;

/**
 * Sorts behind all ids made before it. Nothing else orders the messages of one second, or those of one minute in an
 * export.
 */
export function newMessageId(): string {
  // The low 12 bits are free for counting, 4096 ids to a millisecond. At clock 1000 (hex 3e8) the
  // first id holds 3e8000 and the next 3e8001.
  const place = BigInt(Date.now()) << 12n;
  // When the clock stands still or goes back, counting goes on from the last id. More than 4096 in
  // one millisecond run into the next one and still rise.
  lastPlace = place > lastPlace ? place : lastPlace + 1n;
  // Ids are compared as text, so the number needs a fixed width.
  const digits = lastPlace.toString(16).padStart(15, '0');
  // 3e8001 becomes 00000000-03e8-7001, followed by the random end of a UUID. The cut at 18 starts
  // with its hyphen and keeps the variant digit, so the whole has the form of a version 7 UUID.
  return `${digits.slice(0, 8)}-${digits.slice(8, 12)}-7${digits.slice(12)}${randomUUID().slice(18)}`;
}

/**
 * Selects `MessageRow`s, oldest first, for the messages of a statement. A limit belongs into that statement: out here it
 * would count translations.
 */
function messageSelect(messages: string): string {
  // The inner statement is put in as text and keeps its own `$1`, `$2`; nothing out here may add a
  // parameter. The left join keeps messages without translations.
  return `SELECT m.*, ${translationColumns} FROM (${messages}) m
    LEFT JOIN translations t ON t.message_id = m.id
    ORDER BY m.occurred_at, m.created_at, m.id, t.created_at`;
}

/** One message for each id, in the order of the rows. */
export function assembleMessages(rows: readonly MessageRow[]): Message[] {
  // A `Map` keeps the place of a key that is set again, so the first row of a message decides
  // where it stands.
  const messages = new Map<string, Message>();
  for (const row of rows) {
    const message = messages.get(row.id) ?? mapMessage(row);
    messages.set(row.id, message);
    if (row.translation_id !== null) message.translations.push(mapTranslation(row));
  }
  return [...messages.values()];
}

/**
 * The list of translations must be a new one for each message, because `assembleMessages` fills it
 * in place.
 */
function mapMessage(row: StoredMessage): Message {
  return {
    id: row.id,
    accountId: row.account_id,
    conversationId: row.conversation_id,
    providerMessageId: row.provider_message_id,
    clientMessageId: row.client_message_id,
    direction: row.direction,
    messageType: row.message_type,
    body: row.body,
    status: row.status,
    sourceLanguage: row.source_language,
    occurredAt: row.occurred_at,
    createdAt: row.created_at,
    revokedAt: row.revoked_at,
    imported: toBoolean(row.imported),
    importSender: row.import_sender,
    draftSource: row.draft_source,
    media: mapMedia(row),
    translations: [],
  };
}

function mapMedia(row: StoredMessage): MessageMedia | null {
  // Name, type and size make an attachment only together. The size is compared with null, so a
  // file of 0 bytes still counts.
  if (!row.media_file_name || !row.media_mime_type || row.media_size_bytes === null) return null;
  // `available` does not look at the clock: a copy past its end stays available until its key is
  // cleared. An end of null beside a key means that none was set.
  return {
    fileName: row.media_file_name,
    mimeType: row.media_mime_type,
    sizeBytes: Number(row.media_size_bytes),
    available: Boolean(row.media_storage_key),
    expiresAt: row.media_expires_at,
  };
}

/**
 * Not for a row without a translation, whose columns are all null; `assembleMessages` tests
 * `translation_id` first.
 */
export function mapTranslation(row: TranslationRow): Translation {
  return {
    id: row.translation_id,
    messageId: row.message_id,
    sourceLanguage: row.translation_source,
    targetLanguage: row.target_language,
    profileId: row.profile_id,
    model: row.model,
    trigger: row.trigger_type,
    status: row.translation_status,
    translatedText: row.translated_text,
    editedByUser: toBoolean(row.edited_by_user),
    error: row.error,
    tokenUsage: Number(row.token_usage),
    createdAt: row.translation_created_at,
    updatedAt: row.translation_updated_at,
  };
}

/** The messages under the alias `m` that fit; `a` is the account of each. */
export async function selectMessages(
  handle: DatabaseTransaction,
  condition: string,
  params: readonly SqlValue[],
): Promise<Message[]> {
  // The condition becomes part of the statement, so values go into `params`. The join drops a
  // message whose account is gone.
  const { rows } = await handle.query<MessageRow>(
    messageSelect(`SELECT m.* FROM messages m JOIN channel_accounts a ON a.id = m.account_id
      WHERE ${condition}`),
    params,
  );
  return assembleMessages(rows);
}

/**
 * Null stands for a missing message and for another owner's alike.
 */
export async function getMessage(
  handle: DatabaseTransaction,
  owner: string,
  id: string,
): Promise<Message | null> {
  const [message] = await selectMessages(handle, 'm.id = $1 AND a.owner_user_id = $2', [id, owner]);
  return message ?? null;
}

/**
 * Asks for no owner, so the caller must have settled who may see the message.
 */
export async function messageOfAnyOwner(handle: DatabaseTransaction, id: string): Promise<Message | null> {
  const [message] = await selectMessages(handle, 'm.id = $1', [id]);
  return message ?? null;
}

/** For writers whose message must be there. */
export async function existingMessage(handle: DatabaseTransaction, id: string): Promise<Message> {
  // Reads after the write, on the same handle, and so returns the row as it stands even if the
  // writer's condition matched nothing.
  const message = await messageOfAnyOwner(handle, id);
  if (!message) throw new Error('Message not found');
  return message;
}
