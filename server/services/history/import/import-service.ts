import { createHash, randomUUID } from 'node:crypto';
import { DomainError } from '../../../../shared/domain-error.ts';
import type {
  DateOrder,
  DuplicatePolicy,
  HistoryImportBatch,
  HistoryImportPreview,
} from '../../../../shared/history/history-records.ts';
import { ownTimeZone } from '../../../../shared/own-time-zone.ts';
import { LocalRecords } from '../../../../tools/files/local-records.ts';
import { TaskChains } from '../../../../tools/task-chains.ts';
import { chatTime } from '../../../db/chat-time.ts';
import { missingAttachments } from './attachment-names.ts';
import { type ChatImport, type ImportNeeds, importChat } from './import-run.ts';
import { KnownMessages } from './known-messages.ts';
import { historyPreview, parseWhatsAppHistoryAsync } from './parse-export.ts';

const PREVIEW_LIMIT = 8;
const PREVIEW_LIFE_MS = 15 * 60_000;
const NAME_LIMIT = 180;

interface PhoneHistoryNeeds extends Omit<ImportNeeds, 'save'> {
  /** The file that keeps the results; without one they live in memory. */
  path: string | undefined;
  now: () => number;
}

interface PendingImport extends ChatImport {
  readAt: number;
  expiresAt: number;
  running?: Promise<HistoryImportBatch> | undefined;
  finished?: HistoryImportBatch;
}

interface BatchRecord {
  owner: string;
  accountId: string;
  result: HistoryImportBatch;
  /** Of the file. Earlier versions kept neither this nor the next. */
  sourceId?: string;
  /** When the file was read for its first import. On another day its dates might be taken for others, and all come twice. */
  readAt?: number;
}

/**
 * Brings chats over from the files that phones export. The user sees what a file holds, says who is who and where it
 * belongs, and only then is anything stored.
 */
export class PhoneHistoryService {
  readonly #needs: PhoneHistoryNeeds;
  readonly #batches: LocalRecords<BatchRecord>;
  readonly #previews = new Map<string, PendingImport>();
  /** One import at a time in each account. */
  readonly #imports = new TaskChains();

  constructor(needs: PhoneHistoryNeeds) {
    this.#needs = needs;
    this.#batches = new LocalRecords(needs.path);
  }

  /** Reads a chat. A cancelled signal ends that, and `onProgress` hears how many of how many lines are done. */
  async preview(
    owner: string,
    accountId: string,
    file: {
      content: string;
      dateOrder: DateOrder;
      /** Where the phone was; without it the server's own zone. */
      timeZone?: string | undefined;
      sourceName?: string | undefined;
      attachments?: Map<string, Buffer> | undefined;
      signal?: AbortSignal | undefined;
      onProgress?: ((processed: number, total: number) => void) | undefined;
    },
  ): Promise<HistoryImportPreview> {
    const { repository, now } = this.#needs;
    const { content, dateOrder, timeZone = ownTimeZone(), attachments = new Map<string, Buffer>() } = file;
    const account = await repository.getAccount(owner, accountId);
    if (!account) throw new DomainError('ACCOUNT_NOT_FOUND', 404, '请选择自己的 WhatsApp 账号');

    const sourceId = createHash('sha256').update(content).digest('hex');
    const earlier = [...(await this.#batches.all()).values()].find(
      (batch) => batch.accountId === accountId && batch.sourceId === sourceId,
    );
    const readAt = earlier?.readAt ?? chatTime(now());
    const history = await parseWhatsAppHistoryAsync(content, dateOrder, { ...file, timeZone, now: readAt });
    const summary = historyPreview(history);
    checkSummary(summary);
    const targets = await repository.listConversations(owner, accountId, 'all');
    const preview: HistoryImportPreview = {
      ...summary,
      previewId: randomUUID(),
      accountId,
      accountName: account.name.trim(),
      sourceName: file.sourceName || '聊天文本',
      timeZone,
      targets: targets.map(({ id, contactName: name }) => ({ id, name })),
      attachmentCount: attachments.size,
      missingAttachments: missingAttachments(history.messages, attachments),
      selfName: null,
      identityConfirmed: false,
      customerNames: summary.participants,
      conversationCount: summary.participants.length,
      mappingConfirmed: false,
      targetConversationId: null,
      duplicateCandidates: 0,
    };
    this.#makeRoom();
    this.#previews.set(preview.previewId, {
      owner,
      preview,
      sourceId,
      readAt,
      messages: history.messages,
      attachments,
      cancelled: false,
      expiresAt: now() + PREVIEW_LIFE_MS,
    });
    return preview;
  }

  /** Each preview holds its whole file in memory. */
  #makeRoom(): void {
    for (const [id, { running, expiresAt }] of this.#previews) {
      if (!running && expiresAt <= this.#needs.now()) this.#previews.delete(id);
    }
    if (this.#previews.size < PREVIEW_LIMIT) return;
    const done = [...this.#previews.values()].find(({ finished }) => finished);
    if (!done) {
      throw new DomainError('HISTORY_PREVIEW_LIMIT', 429, '已有较多导入预览，请完成当前任务或稍后再试');
    }
    this.#previews.delete(done.preview.previewId);
  }

  /** Takes who of the participants is the user; null when the file holds none of their messages. */
  identity(owner: string, previewId: string, selfName: string | null): HistoryImportPreview {
    const chat = this.#find(owner, previewId);
    if (!chat) throw previewExpired('预览已失效，请重新选择文件');
    refuseStarted(chat, '导入已开始，请重新预览后修改映射');
    const { participants } = chat.preview;
    if (selfName !== null && !participants.includes(selfName)) {
      throw new DomainError('WHATSAPP_HISTORY_SELF', 422, '请选择文件中的本人参与者');
    }
    const customerNames = participants.filter((name) => name !== selfName);
    if (customerNames.length === 0) {
      const message = '只识别到了本人消息，请导出完整对话，或确认文件不含本人消息';
      throw new DomainError('WHATSAPP_HISTORY_NO_CUSTOMER', 422, message);
    }
    const conversationCount = customerNames.length;
    chat.preview = { ...chat.preview, selfName, identityConfirmed: true, customerNames, conversationCount };
    return chat.preview;
  }

  /** Takes where the chat belongs: an existing conversation, or one of its own for null. */
  async mapping(
    owner: string,
    previewId: string,
    targetConversationId: string | null,
    duplicatePolicy?: DuplicatePolicy,
  ): Promise<HistoryImportPreview> {
    const chat = this.#find(owner, previewId);
    if (!chat) throw new DomainError('HISTORY_PREVIEW', 404, '预览不存在或已过期');
    refuseStarted(chat, '导入已开始，请重新预览后修改映射');
    if (targetConversationId && !chat.preview.targets.some(({ id }) => id === targetConversationId)) {
      throw new DomainError('HISTORY_TARGET', 404, '会话不存在或不属于所选账号');
    }
    const duplicateCandidates = targetConversationId ? await this.#countKnown(chat, targetConversationId) : 0;
    refuseStarted(chat, '导入已开始，不能修改映射');
    const { duplicatePolicy: _earlier, ...preview } = chat.preview;
    const choices = {
      targetConversationId,
      duplicateCandidates,
      ...(duplicatePolicy && { duplicatePolicy }),
    };
    chat.preview = { ...preview, mappingConfirmed: true, ...choices };
    return chat.preview;
  }

  async #countKnown({ messages }: ChatImport, conversationId: string): Promise<number> {
    const known = await KnownMessages.read(this.#needs.database, conversationId, messages);
    return messages.filter((message) => known.has(message)).length;
  }

  /** Ends an import at its next step; what it has stored stays. */
  cancel(owner: string, previewId: string): { cancelled: true } {
    const chat = this.#previews.get(previewId);
    if (chat?.owner !== owner) throw new DomainError('HISTORY_PREVIEW', 404, '预览不存在');
    chat.cancelled = true;
    return { cancelled: true };
  }

  /** Imports the chat once, however often it is asked for. */
  async confirm(owner: string, accountId: string, previewId: string): Promise<HistoryImportBatch> {
    const chat = this.#find(owner, previewId);
    if (chat?.preview.accountId !== accountId) throw previewExpired('预览已失效，请重新选择文件并预览');
    const { identityConfirmed, mappingConfirmed, duplicateCandidates, duplicatePolicy } = chat.preview;
    if (!identityConfirmed) {
      const message = '请先确认文件中哪位参与者是本人，或明确选择不含本人消息';
      throw new DomainError('WHATSAPP_HISTORY_SELF_REQUIRED', 422, message);
    }
    if (!mappingConfirmed) {
      const message = '请明确选择新建独立会话或已有客户会话，不按同名自动合并';
      throw new DomainError('HISTORY_MAPPING_REQUIRED', 422, message);
    }
    if (chat.finished) return chat.finished;
    if (!chat.running && duplicateCandidates > 0 && !duplicatePolicy) {
      const message = '请确认重复候选的处理方式，避免误删真实重复消息';
      throw new DomainError('HISTORY_DUPLICATE_CHOICE', 422, message);
    }
    chat.running ??= this.#import(chat);
    return chat.running;
  }

  async #import(chat: PendingImport): Promise<HistoryImportBatch> {
    const { owner, preview, sourceId, readAt } = chat;
    const { accountId, previewId } = preview;
    const save = (result: HistoryImportBatch) =>
      this.#batches.set(previewId, { owner, accountId, sourceId, readAt, result: structuredClone(result) });
    try {
      chat.finished = await this.#imports.run(accountId, () => importChat({ ...this.#needs, save }, chat));
      // Only the result is asked for from now on.
      chat.messages = [];
      chat.attachments.clear();
      return chat.finished;
    } finally {
      chat.running = undefined;
      chat.expiresAt = this.#needs.now() + PREVIEW_LIFE_MS;
    }
  }

  /** All imports of the owner. Those that the end of the process cut off are noted as such. */
  async results(owner: string): Promise<HistoryImportBatch[]> {
    const ownRecords = async () =>
      [...(await this.#batches.all()).values()].filter((record) => record.owner === owner);
    for (const known of await ownRecords()) {
      if (!this.#wasCutOff(known)) continue;
      // It may have ended just now.
      await this.#batches.update(known.result.batchId, (record = known) =>
        this.#wasCutOff(record) ? { ...record, result: { ...record.result, ...cutOff } } : record,
      );
    }
    return (await ownRecords()).map(({ result }) => result);
  }

  /** An import tells whose chats it brought. */
  forgetAccount(accountId: string): Promise<void> {
    return this.#batches.remove((_, batch) => batch.accountId === accountId);
  }

  #wasCutOff({ result }: BatchRecord): boolean {
    return result.status === 'processing' && !this.#previews.get(result.batchId)?.running;
  }

  /** Ends all imports in good order. */
  async close(): Promise<void> {
    for (const chat of this.#previews.values()) chat.cancelled = true;
    await this.#imports.idle();
  }

  #find(owner: string, previewId: string): PendingImport | undefined {
    const chat = this.#previews.get(previewId);
    const isAlive = chat?.running || (chat && chat.expiresAt > this.#needs.now());
    return isAlive && chat?.owner === owner ? chat : undefined;
  }
}

const cutOff = {
  status: 'partial',
  failureReason: '上次运行中断，已保存记录保留；请重新选择原文件及映射重试',
} as const;

function checkSummary({
  messageCount,
  participants,
  unrecognizedLines,
}: ReturnType<typeof historyPreview>): void {
  if (messageCount === 0) {
    const message = `没有识别到 WhatsApp 聊天消息，未识别 ${unrecognizedLines} 行，请检查文件和日期顺序`;
    throw new DomainError('WHATSAPP_HISTORY_EMPTY', 422, message);
  }
  if (participants.some((name) => name.length > NAME_LIMIT)) {
    throw new DomainError('WHATSAPP_HISTORY_NAME', 422, '发送人名称超过 180 字，请检查导出格式');
  }
}

function previewExpired(message: string): DomainError {
  return new DomainError('WHATSAPP_HISTORY_PREVIEW_EXPIRED', 422, message);
}

function refuseStarted({ running, finished }: PendingImport, message: string): void {
  if (running || finished) throw new DomainError('HISTORY_IMPORT_RUNNING', 409, message);
}
