import { createHash } from 'node:crypto';
import { setImmediate } from 'node:timers/promises';
import type { Logger } from 'pino';
import { DomainError } from '../../../../shared/domain-error.ts';
import type { HistoryImportBatch, HistoryImportPreview } from '../../../../shared/history/history-records.ts';
import type { Conversation } from '../../../../shared/types.ts';
import { errorTypeOf } from '../../../../tools/error-code.ts';
import type { Database } from '../../../db/engine/database.ts';
import {
  attachImportedFile,
  conversationGone,
  ensureImportedContact,
  type ImportedMessage,
  lacksFile,
  oldestConversation,
  type StoredText,
  storeImportedMessages,
} from '../../../db/history/history-import-rows.ts';
import type { Repository } from '../../../db/repository.ts';
import type { MediaStorageService } from '../../messages/media-storage.ts';
import { attachmentFinder, attachmentName } from './attachment-names.ts';
import { exactnessOf, KnownMessages } from './known-messages.ts';
import { historyMessageId, type ParsedMessage } from './parse-export.ts';

const MESSAGES_AT_ONCE = 250;

/** An exported chat, and what the user has decided about it. */
export interface ChatImport {
  owner: string;
  preview: HistoryImportPreview;
  /** The same for the same text, alone or in a ZIP. */
  sourceId: string;
  messages: ParsedMessage[];
  attachments: Map<string, Buffer>;
  /** Looked at between two steps. */
  cancelled: boolean;
}

export interface ImportNeeds {
  database: Database;
  repository: Repository;
  media: Pick<MediaStorageService, 'keep'>;
  logger: Pick<Logger, 'warn'>;
  save: (batch: HistoryImportBatch) => Promise<void>;
}

/** Stores the chat. A failure after the first messages is told in the result: what is there stays. */
export async function importChat(needs: ImportNeeds, chat: ChatImport): Promise<HistoryImportBatch> {
  customerOf(chat.preview);
  const batch = newBatch(chat.preview);
  await needs.save(batch);
  try {
    await storeChat(needs, chat, batch);
    const isWhole = batch.unrecognizedLines === 0 && batch.missingAttachments.length === 0;
    batch.status = chat.cancelled ? 'cancelled' : isWhole ? 'completed' : 'partial';
    await needs.save(batch);
  } catch (error) {
    batch.status = batch.imported > 0 ? 'partial' : 'failed';
    batch.failed = Math.max(0, batch.parsed - batch.imported - batch.duplicates);
    batch.failureReason =
      error instanceof DomainError
        ? error.message
        : '本地保存失败；已提交批次保留，请检查可用空间后重新预览同一文件重试';
    // Without it the record is taken for that of an import which was cut off.
    await needs.save(batch).catch(() => {});
    if (batch.imported === 0) throw error;
    needs.logger.warn(
      { batchId: batch.batchId, errorType: errorTypeOf(error) },
      'chat import stopped half-way',
    );
  }
  return batch;
}

/** The one participant beside the user: a file with more of them may be that of a group. */
function customerOf({ customerNames }: HistoryImportPreview): string {
  const [name, ...others] = customerNames;
  if (name !== undefined && others.length === 0) return name;
  const message = '此文件包含多个客户参与者，无法可靠区分私聊或群聊；请按会话分别导出，避免误合并';
  throw new DomainError('HISTORY_GROUP_MAPPING', 422, message);
}

function newBatch(preview: HistoryImportPreview): HistoryImportBatch {
  const { previewId, accountId, sourceName, timeZone, firstMessageAt, lastMessageAt } = preview;
  const { missingAttachments, messageCount, unrecognizedLines, systemLines } = preview;
  return {
    batchId: previewId,
    accountId,
    status: 'processing',
    sourceName,
    timeZone,
    firstMessageAt,
    lastMessageAt,
    complete: false,
    missingAttachments,
    parsed: messageCount,
    imported: 0,
    duplicates: 0,
    unrecognizedLines,
    systemLines,
    newConversations: 0,
    newContacts: 0,
    conversations: [],
  };
}

async function storeChat(needs: ImportNeeds, chat: ChatImport, batch: HistoryImportBatch): Promise<void> {
  const { accountId, accountName } = chat.preview;
  const account = await needs.repository.getAccount(chat.owner, accountId);
  if (!account) throw new DomainError('ACCOUNT_NOT_FOUND', 404, '没有找到这个账号');
  if (account.name.trim() !== accountName) {
    const message = '账号名称已变更，请重新预览以确认消息方向';
    throw new DomainError('WHATSAPP_HISTORY_ACCOUNT_CHANGED', 409, message);
  }
  if (chat.cancelled) return;
  const conversation = await openConversation(needs, chat, batch);
  const { id, contactId, contactName: name } = conversation;
  batch.conversations.push({ id, contactId, name });
  const files = await storeMessages(needs, chat, conversation, batch);
  for (const file of files) {
    if (chat.cancelled) return;
    await storeFile(needs, file);
  }
}

/** The conversation that the user chose, or the one that this very file has made; never one with the same name. */
async function openConversation(
  { database, repository }: ImportNeeds,
  { owner, sourceId, preview }: ChatImport,
  batch: HistoryImportBatch,
): Promise<Conversation> {
  const { accountId, targetConversationId } = preview;
  let id = targetConversationId;
  if (!id) {
    const name = customerOf(preview);
    const nameKey = createHash('sha256').update(name).digest('hex').slice(0, 12);
    const providerContactId = `imported-file:${sourceId}:${nameKey}`;
    const contact = await ensureImportedContact(database, { accountId, providerContactId, name });
    if (contact.isNew) batch.newContacts++;
    id = await oldestConversation(database, contact.id);
    if (!id) {
      batch.newConversations++;
      return repository.upsertConversation({
        accountId,
        contactId: contact.id,
        providerConversationId: providerContactId,
        imported: true,
      });
    }
  }
  const conversation = await repository.getConversation(owner, id);
  if (conversation?.accountId !== accountId) throw conversationGone();
  return conversation;
}

/** A file of the archive, and a message that brought it. */
interface SentFile {
  name: string;
  bytes: Buffer;
  messageId: string;
}

/** Stores the messages that are not there yet, and gives the files that were sent with all of them. */
async function storeMessages(
  { database, save }: ImportNeeds,
  chat: ChatImport,
  conversation: Conversation,
  batch: HistoryImportBatch,
): Promise<SentFile[]> {
  const { messages, preview } = chat;
  // Unless the user wants a second one of those that are there. Some may have come since the preview, which asked nothing then.
  const isJoined = preview.targetConversationId !== null && preview.duplicatePolicy !== 'keep';
  const exactToMs = exactnessOf(messages);
  /** Rows that have their message: of two that are alike each has its own. */
  const taken = new Set<string>();
  const identify = messageIdentifier(chat, conversation.id);
  const fileOf = fileFinder(chat.attachments);
  const files: SentFile[] = [];
  for (let start = 0; start < messages.length && !chat.cancelled; start += MESSAGES_AT_ONCE) {
    const slice = messages.slice(start, start + MESSAGES_AT_ONCE).map(identify);
    const findKnown = (stored: readonly StoredText[]) => {
      const known = new KnownMessages(
        exactToMs,
        stored.filter(({ id }) => !taken.has(id)),
      );
      return slice.map((message) => known.take(message));
    };
    const rows = await storeImportedMessages(database, conversation, slice, isJoined ? findKnown : undefined);
    for (const row of rows) {
      taken.add(row.id);
      if (row.isNew) batch.imported++;
      else batch.duplicates++;
      const file = fileOf(row);
      if (file) files.push({ ...file, messageId: row.id });
    }
    await save(batch);
    await setImmediate();
  }
  return files;
}

/** Gives each message the id under which it is stored once. Those that are alike differ by their order in the file. */
function messageIdentifier({ sourceId, preview }: ChatImport, conversationId: string) {
  const occurrences = new Map<string, number>();
  return (message: ParsedMessage): ImportedMessage => {
    const key = historyMessageId(conversationId, message);
    const occurrence = (occurrences.get(key) ?? 0) + 1;
    occurrences.set(key, occurrence);
    const direction = message.sender === preview.selfName ? 'outbound' : 'inbound';
    return {
      ...message,
      direction,
      providerMessageId: `file:${sourceId}:${key}:${occurrence}`,
    };
  };
}

/** Finds the file of the archive that a message brought. */
function fileFinder(attachments: ReadonlyMap<string, Buffer>) {
  const find = attachmentFinder(attachments);
  return ({ body }: ImportedMessage): Pick<SentFile, 'name' | 'bytes'> | undefined => {
    const name = attachmentName(body);
    const bytes = name && attachments.get(find(name) ?? '');
    return bytes ? { name, bytes } : undefined;
  };
}

async function storeFile(
  { database, media }: ImportNeeds,
  { name, bytes, messageId }: SentFile,
): Promise<void> {
  if (!(await lacksFile(database, messageId))) return;
  await media.keep(bytes, name, (storageKey) =>
    attachImportedFile(database, messageId, { name, sizeBytes: bytes.length, storageKey }),
  );
}
