import type { DocumentType } from '../documents/document-types.ts';
import { compareCodeUnits } from '../text.ts';
import type { Message } from '../types.ts';
import type { FollowupKind } from './analytics.ts';

// A customer's history in one line: messages, documents and what was noted, the newest first.

/** An entry's place in the timeline. */
export interface TimelineCursor {
  at: string;
  id: string;
}

interface Placed {
  accountId: string;
  accountName: string;
  conversationId: string | null;
  at: string;
}

export interface CustomerMessage extends Placed, Pick<Message, 'id' | 'direction' | 'status' | 'imported'> {
  /** For an attachment without words its type. */
  body: string;
}

export interface CustomerDocument extends Placed {
  id: string;
  number: string;
  type: DocumentType;
  currency: string | null;
  amount: number | null;
  status: string;
  validUntil: string | null;
}

export interface CustomerFact extends Placed {
  id: string;
  kind: FollowupKind;
  result: string | null;
  quoteId: string | null;
}

export interface TimelineEntry extends Placed {
  id: string;
  kind: 'message' | 'quote' | 'task' | 'followup';
  title: string;
  body: string;
  messageId?: string;
  documentId?: string;
  status?: string;
  imported?: boolean;
  currency?: string | null;
  amount?: number | null;
  validUntil?: string | null;
}

export interface TimelinePage {
  items: TimelineEntry[];
  nextCursor: string | null;
  messageTotal: number;
}

const documentLabels: Record<DocumentType, string> = {
  QUOTATION: '报价单',
  PI: '形式发票',
  PL: '装箱单',
  CONTRACT: '合同',
};

const factTitles = new Map([
  ['task_done', '任务已完成'],
  ['task_rescheduled', '任务已改期'],
  ['call', '电话跟进'],
  ['meeting', '线下 / 会议'],
  ['manual_note', '人工跟进'],
]);

/** A document stands there once for each time it was sent. Messages have facts of their own, which would repeat them. */
export function mergeCustomerTimeline(
  messages: readonly CustomerMessage[],
  documents: readonly CustomerDocument[],
  facts: readonly CustomerFact[],
): TimelineEntry[] {
  const sends = Map.groupBy(
    facts.filter(({ kind }) => kind === 'quote_sent'),
    ({ quoteId }) => quoteId,
  );
  const noted = facts.filter(({ kind }) => !['message_in', 'message_out', 'quote_sent'].includes(kind));
  const entries = [
    ...messages.map(messageEntry),
    ...documents.flatMap((document) =>
      (sends.get(document.id) ?? [undefined]).map((fact) => documentEntry(document, fact)),
    ),
    ...noted.map(factEntry),
  ];
  return [...new Map(entries.map((entry) => [entry.id, entry])).values()].sort(
    (a, b) => compareCodeUnits(b.at, a.at) || compareCodeUnits(a.id, b.id),
  );
}

/** The entries after the cursor, up to the last message that fits, and where the next page begins. */
export function customerTimelinePage(
  entries: readonly TimelineEntry[],
  cursor: TimelineCursor | null,
  limit = 20,
): { items: TimelineEntry[]; next: TimelineCursor | null } {
  const rest = cursor ? entries.filter((entry) => isAfter(entry, cursor)) : entries;
  const places = rest.flatMap(({ kind }, index) => (kind === 'message' ? index : []));
  const lastMessage = places[limit - 1];
  const length = lastMessage !== undefined ? lastMessage + 1 : places.length > 0 ? rest.length : limit;
  const items = rest.slice(0, length);
  const last = items.at(-1);
  return { items, next: last && items.length < rest.length ? { at: last.at, id: last.id } : null };
}

function isAfter({ at, id }: TimelineEntry, cursor: TimelineCursor): boolean {
  const [time, from] = [Date.parse(at), Date.parse(cursor.at)];
  return time < from || (time === from && id > cursor.id);
}

function placeOf({ accountId, accountName, conversationId, at }: Placed): Placed {
  return { accountId, accountName, conversationId, at };
}

function messageEntry(message: CustomerMessage): TimelineEntry {
  const { id, direction, body, status, imported } = message;
  return {
    ...placeOf(message),
    id: `message:${id}`,
    kind: 'message',
    messageId: id,
    body,
    status,
    imported,
    title: direction === 'outbound' ? '发出的消息' : '客户的消息',
  };
}

function documentEntry(document: CustomerDocument, fact: CustomerFact | undefined): TimelineEntry {
  const { id, number, type, status, currency, amount, validUntil } = document;
  return {
    ...placeOf(document),
    id: fact ? `quote:${id}:${fact.id}` : `quote:${id}`,
    kind: 'quote',
    documentId: id,
    title: number,
    at: fact?.at ?? document.at,
    body: documentLabels[type],
    status,
    currency,
    amount,
    validUntil,
  };
}

function factEntry(fact: CustomerFact): TimelineEntry {
  const { id, kind, result, quoteId } = fact;
  return {
    ...placeOf(fact),
    id: `fact:${id}`,
    kind: kind === 'task_done' || kind === 'task_rescheduled' ? 'task' : 'followup',
    title: factTitles.get(kind) ?? '人工记录',
    body: result ?? '',
    ...(quoteId && { documentId: quoteId }),
  };
}
