import { DomainError } from '../../../shared/domain-error.ts';
import { calendarDaySchema } from '../../../shared/field-schemas.ts';
import type { Conversation } from '../../../shared/types.ts';
import type { MessageText } from '../../db/messages/message-texts.ts';
import type { Repository } from '../../db/repository.ts';
import { buildExchanges, type ReadMessage, readableBody, type TrainingExchange } from './exchange-rules.ts';

export const MAX_TRAINING_CONVERSATIONS = 200;

export interface TrainingScope {
  accountId?: string | undefined;
  conversationIds?: readonly string[] | undefined;
  from?: string | undefined;
  to?: string | undefined;
}

export interface PreparedMessage extends ReadMessage {
  sourceLanguage: string | null;
}

/** One conversation with what was written in the chosen time. */
export interface TrainingExportRecord {
  conversationId: string;
  accountId: string;
  accountName: string;
  contactName: string;
  contactPhone: string;
  messageCount: number;
  inboundCount: number;
  outboundCount: number;
  firstMessageAt: string;
  lastMessageAt: string;
  messages: PreparedMessage[];
}

export interface DataSetCounts {
  conversationCount: number;
  messageCount: number;
  exchangeCount: number;
  characters: number;
  skippedConversations: number;
}

export interface DataSetNeeds {
  repository: Pick<Repository, 'listConversations' | 'listAccounts'>;
  texts: { listMessageTexts: (owner: string, conversationId: string) => Promise<MessageText[]> };
}

/**
 * Hands over one conversation after the other, and counts them. Nothing is kept: the chats of a year don't have to fit
 * into memory.
 */
export async function readDataSet(
  needs: DataSetNeeds,
  owner: string,
  scope: TrainingScope,
  take: (record: TrainingExportRecord, exchanges: TrainingExchange[]) => void,
): Promise<DataSetCounts> {
  const [from, to] = [dateBoundary(scope.from, false), dateBoundary(scope.to, true)];
  if (from !== null && to !== null && from > to) {
    throw new DomainError('TRAINING_RANGE_INVALID', 400, '开始时间不能晚于结束时间');
  }
  const { conversations, accountNames, skipped } = await selectConversations(needs, owner, scope);
  const counts = { conversationCount: 0, messageCount: 0, exchangeCount: 0, characters: 0 };
  for (const conversation of conversations) {
    const texts = await needs.texts.listMessageTexts(owner, conversation.id);
    const messages = texts.filter(isWithin(from, to)).map(prepared);
    const record = recordOf(conversation, accountNames, messages);
    if (!record) continue;
    const exchanges = buildExchanges(conversation.id, messages);
    counts.conversationCount++;
    counts.messageCount += messages.length;
    counts.exchangeCount += exchanges.length;
    counts.characters += messages.reduce((total, { body }) => total + body.length, 0);
    take(record, exchanges);
  }
  if (counts.conversationCount === 0) {
    throw new DomainError('TRAINING_NO_DATA', 422, '所选范围内没有可用于训练的聊天记录');
  }
  const empty = conversations.length - counts.conversationCount;
  return { ...counts, skippedConversations: skipped + empty };
}

async function selectConversations(
  { repository }: DataSetNeeds,
  owner: string,
  { accountId, conversationIds }: TrainingScope,
): Promise<{ conversations: Conversation[]; accountNames: Map<string, string>; skipped: number }> {
  const accounts = await repository.listAccounts(owner);
  if (accountId && !accounts.some(({ id }) => id === accountId)) {
    throw new DomainError('ACCOUNT_NOT_FOUND', 404, '账号不存在或不属于当前用户');
  }
  const listed = await repository.listConversations(owner, accountId ?? null);
  const asked = conversationIds?.length ? new Set(conversationIds) : undefined;
  const chosen = asked ? listed.filter(({ id }) => asked.has(id)) : listed;
  if (asked && chosen.length === 0) {
    throw new DomainError('CONVERSATION_NOT_FOUND', 404, '选择的会话不存在或不属于当前用户');
  }
  const conversations = chosen.slice(0, MAX_TRAINING_CONVERSATIONS);
  const accountNames = new Map(accounts.map(({ id, name }) => [id, name]));
  return { conversations, accountNames, skipped: listed.length - conversations.length };
}

/** A day without a time is one of UTC, with both its ends. What names no instant is no bound. */
function dateBoundary(value: string | undefined, isEnd: boolean): number | null {
  const text = value?.trim() ?? '';
  const [, day] = /^(\d{4}-\d\d-\d\d)(?:\D|$)/.exec(text) ?? [];
  // The runtime would quietly read 30 February as 2 March.
  if (day && !calendarDaySchema.safeParse(day).success) return null;
  const time = Date.parse(text === day ? `${day}T${isEnd ? '23:59:59.999' : '00:00:00.000'}Z` : text);
  return Number.isNaN(time) ? null : time;
}

const isWithin =
  (from: number | null, to: number | null) =>
  ({ occurredAt }: MessageText): boolean => {
    const time = Date.parse(occurredAt);
    return time >= (from ?? -Infinity) && time <= (to ?? Infinity);
  };

const prepared = (message: MessageText): PreparedMessage => ({
  occurredAt: message.occurredAt,
  direction: message.direction,
  body: readableBody(message),
  messageType: message.messageType,
  sourceLanguage: message.sourceLanguage,
});

function recordOf(
  { id, accountId, contactName, contactPhone }: Conversation,
  accountNames: Map<string, string>,
  messages: PreparedMessage[],
): TrainingExportRecord | undefined {
  const [first, last] = [messages[0], messages.at(-1)];
  if (!first || !last) return undefined;
  const inboundCount = messages.filter(({ direction }) => direction === 'inbound').length;
  return {
    conversationId: id,
    accountId,
    accountName: accountNames.get(accountId) ?? '',
    contactName,
    contactPhone,
    messageCount: messages.length,
    inboundCount,
    outboundCount: messages.length - inboundCount,
    firstMessageAt: first.occurredAt,
    lastMessageAt: last.occurredAt,
    messages,
  };
}
