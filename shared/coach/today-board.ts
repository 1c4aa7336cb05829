import { calendarDay } from '../calendar-day.ts';
import { type DocumentType, hasPrices } from '../documents/document-types.ts';
import { latestRevisions } from '../documents/quotation-family.ts';
import { calendarDaySchema } from '../field-schemas.ts';
import { roundFixed } from '../rounding.ts';
import { compareCodeUnits } from '../text.ts';
import { type TodayBoard, type TodayRule, type TodayTask, todayRules } from './today.ts';

export interface TodayConversation {
  id: string;
  accountId: string;
  contactId: string;
  name: string;
  lastMessage: { id: string; direction: 'inbound' | 'outbound'; at: string } | null;
  /** Also in another chat with the same person. */
  lastInboundAt: string | null;
}

export interface TodayDocument {
  id: string;
  rootId: string;
  revision: number;
  number: string;
  type: DocumentType;
  conversationId: string | null;
  contactId: string;
  createdAt: string;
  status: string;
  deleted: boolean;
  validUntil: string | null;
  sentAt: string | null;
  messageId: string | null;
  /** Somebody noted how the customer answered. */
  manuallyResolved: boolean;
  manuallyResolvedAt: string | null;
  freightExcluded: boolean;
  lines: {
    productId: string | null;
    name: string;
    price: number | null;
    marginPercent: number | null;
    floorMarginPercent: number | null;
  }[];
}

export interface TodayProduct {
  id: string;
  name: string;
  archived: boolean;
  /** Null when unknown. */
  unitVolumeCbm: number | null;
  unitWeightKg: number | null;
}

export interface TodayBoardInput {
  conversations: readonly TodayConversation[];
  documents: readonly TodayDocument[];
  products: readonly TodayProduct[];
}

interface Today {
  now: number;
  day: string;
  zone: string;
  chats: ReadonlyMap<string | null, TodayConversation>;
}

const DAY_MS = 86_400_000;
const silentDays = 3;
const expiringDays = 3;
/** A margin that is no further above its floor is thin. */
const marginReserve = 3;

export function todayBoard(
  { conversations, documents, products }: TodayBoardInput,
  now = Date.now(),
  zone = 'Asia/Shanghai',
): TodayBoard {
  const day = calendarDay(new Date(now), zone);
  const today = { now, day, zone, chats: new Map(conversations.map((chat) => [chat.id, chat])) };
  const heads = newestRevisions(documents).filter(
    ({ deleted, status, manuallyResolved }) => !deleted && status !== 'void' && !manuallyResolved,
  );
  const tasks = [
    ...unansweredTasks(today, conversations, documents),
    ...heads.flatMap((document) => [...validityTask(today, document), ...freightTask(today, document)]),
    ...marginTasks(today, heads),
    ...products.flatMap((product) => dimensionsTask(today, product)),
  ];
  const quotesOfMonth = documents.filter(
    ({ type, deleted, status, createdAt }) =>
      type === 'QUOTATION' &&
      !deleted &&
      status !== 'void' &&
      !Number.isNaN(Date.parse(createdAt)) &&
      calendarDay(createdAt, zone).slice(0, 7) === day.slice(0, 7),
  );
  const customers = new Set(conversations.flatMap((chat) => (chat.lastMessage ? chat.contactId : [])));
  return {
    day,
    tasks: tasks.sort(mostUrgentFirst),
    stats: { customers: customers.size, monthlyQuotes: quotesOfMonth.length },
  };
}

/** The board of all of them, where each is about other contacts and products. */
export function joinBoards(
  boards: readonly TodayBoard[],
  now = Date.now(),
  zone = 'Asia/Shanghai',
): TodayBoard {
  const sum = (name: keyof TodayBoard['stats']) =>
    boards.reduce((total, { stats }) => total + stats[name], 0);
  return {
    day: calendarDay(new Date(now), zone),
    tasks: boards.flatMap(({ tasks }) => tasks).sort(mostUrgentFirst),
    stats: { customers: sum('customers'), monthlyQuotes: sum('monthlyQuotes') },
  };
}

function mostUrgentFirst(a: TodayTask, b: TodayTask): number {
  return a.priority - b.priority || compareCodeUnits(a.since, b.since) || compareCodeUnits(a.id, b.id);
}

function task(
  rule: TodayRule,
  subject: string,
  given: Omit<TodayTask, 'id' | 'rule' | 'priority'>,
): TodayTask {
  return { id: `${rule}:${subject}`, rule, priority: (todayRules.indexOf(rule) + 1) * 10, ...given };
}

/** Of two with one number the greater id counts. */
const newestRevisions = (documents: readonly TodayDocument[]) =>
  latestRevisions(documents.toSorted((a, b) => compareCodeUnits(b.id, a.id)));

function unansweredTasks(
  { now, zone }: Today,
  conversations: readonly TodayConversation[],
  documents: readonly TodayDocument[],
): TodayTask[] {
  const sent = newestRevisions(
    documents.filter(
      ({ type, deleted, status, sentAt }) => type === 'QUOTATION' && !deleted && status === 'sent' && sentAt,
    ),
  );
  // The last message was a quotation, and how the customer answered it is known from elsewhere.
  const settled = new Map(sent.map((document) => [document.messageId, document.manuallyResolvedAt]));
  return conversations.flatMap(({ id, accountId, name, lastMessage, lastInboundAt }) => {
    if (lastMessage?.direction !== 'outbound') return [];
    const { at } = lastMessage;
    if (lastInboundAt && Date.parse(lastInboundAt) > Date.parse(at)) return [];
    const days = Math.floor((now - Date.parse(at)) / DAY_MS);
    const settledAt = settled.get(lastMessage.id);
    if (!(days >= silentDays) || (settledAt && Date.parse(settledAt) >= Date.parse(at))) return [];
    return task('no-reply', id, {
      since: at,
      title: `${name} 这边 ${days} 天没回了`,
      evidence: `最后一条是你在 ${calendarDay(at, zone)} 发出的消息，已等 ${days} 天。`,
      actionLabel: '去回复',
      action: { kind: 'reply', accountId, conversationId: id },
    });
  });
}

function validityTask({ day, chats }: Today, document: TodayDocument): TodayTask[] {
  const { id, number, type, validUntil, conversationId, sentAt } = document;
  const days = daysBetween(day, validUntil);
  if (type !== 'QUOTATION' || validUntil === null || days === null || days > expiringDays) return [];
  const chat = chats.get(conversationId);
  const name = chat?.name || '这位客户';
  const action = { actionLabel: '续报', action: { kind: 'renew', documentId: id } } as const;
  if (days >= 0) {
    return [
      task('expiring', id, {
        since: validUntil,
        title: days === 0 ? `${number} 今天到期` : `${number} 还有 ${days} 天到期`,
        evidence: `${name}的报价有效期至 ${validUntil}，续报会带入原参数。`,
        ...action,
      }),
    ];
  }
  const hasReplied = sentAt && chat?.lastInboundAt && Date.parse(chat.lastInboundAt) > Date.parse(sentAt);
  if (hasReplied) return [];
  return [
    task('expired', id, {
      since: validUntil,
      title: `${number} 已于 ${validUntil} 过期${sentAt ? '，客户还没答复' : ''}`,
      evidence: `${name}的报价已过期 ${-days} 天，${sentAt ? '发出后还没有收到回复' : '这份还未发给客户'}。`,
      ...action,
    }),
  ];
}

function freightTask({ zone }: Today, document: TodayDocument): TodayTask[] {
  const { id, number, type, freightExcluded, lines, createdAt } = document;
  if (!hasPrices(type) || !freightExcluded || !lines.some(({ price }) => isPositive(price))) return [];
  return [
    task('freight', id, {
      since: createdAt,
      title: `${number} 的运费再核对一下`,
      evidence: `${calendarDay(createdAt, zone)} 已填售价，但单据注明“不含运费”，请确认客户知道。`,
      actionLabel: '改价',
      action: { kind: 'reprice', documentId: id },
    }),
  ];
}

/** Each product once for each customer, as it was offered last. */
function marginTasks({ zone }: Today, heads: readonly TodayDocument[]): TodayTask[] {
  const newestFirst = heads
    .filter(({ type }) => type === 'QUOTATION')
    .sort(
      (a, b) =>
        compareCodeUnits(b.createdAt, a.createdAt) || b.revision - a.revision || compareCodeUnits(b.id, a.id),
    );
  const seen = new Set<string>();
  return newestFirst.flatMap(({ id, number, contactId, createdAt, lines }) =>
    lines.flatMap(({ productId, name, marginPercent: margin, floorMarginPercent: floor }) => {
      const pair = `${contactId} ${productId}`;
      if (!productId || seen.has(pair)) return [];
      seen.add(pair);
      if (margin === null || floor === null || margin >= floor + marginReserve) return [];
      const date = calendarDay(createdAt, zone);
      const [has, least, reserve] = [margin, floor, margin - floor].map((value) => roundFixed(value, 2));
      return task('margin', `${id}:${productId}`, {
        since: createdAt,
        title: `${name} 这次的利润有点薄`,
        evidence: `${number}（${date}）毛利 ${has}%，底线 ${least}%，相差 ${reserve} 个百分点。`,
        actionLabel: '改价',
        action: { kind: 'reprice', documentId: id },
      });
    }),
  );
}

function dimensionsTask({ day }: Today, product: TodayProduct): TodayTask[] {
  const { id, name, archived, unitVolumeCbm, unitWeightKg } = product;
  const missing = [
    ...(isPositive(unitVolumeCbm) ? [] : ['每件体积']),
    ...(isPositive(unitWeightKg) ? [] : ['每件重量']),
  ];
  if (archived || missing.length === 0) return [];
  return [
    task('dimensions', id, {
      since: day,
      title: `${name} 还差${missing.join('和')}`,
      evidence: `缺 ${missing.length} 项，运费还算不完整；补全每箱件数、体积和毛重后可自动换算。`,
      actionLabel: '补资料',
      action: { kind: 'product', productId: id },
    }),
  ];
}

const isPositive = (value: number | null) => value !== null && value > 0;

/** Null when the day doesn't exist. */
function daysBetween(day: string, later: string | null): number | null {
  if (!calendarDaySchema.safeParse(later).success) return null;
  return Math.round((Date.parse(later ?? '') - Date.parse(day)) / DAY_MS);
}
