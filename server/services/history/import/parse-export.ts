import { createHash } from 'node:crypto';
import { setImmediate } from 'node:timers/promises';
import { DomainError } from '../../../../shared/domain-error.ts';
import {
  type DateOrder,
  type HistoryImportPreview,
  phoneHistoryMaxBytes,
} from '../../../../shared/history/history-records.ts';
import { ownTimeZone } from '../../../../shared/own-time-zone.ts';
import { DAY_MS, historyTimeZone, type WallTime, wallTimeAt, zonedHistoryTime } from './export-time.ts';

// Reads the text that a phone makes of a chat. Its form depends on the phone, its language and its region.

export interface ParsedMessage {
  occurredAt: string;
  sender: string;
  body: string;
}

interface ParsedHistory {
  /** In the order of the file. */
  messages: ParsedMessage[];
  systemLines: number;
  unrecognizedLines: number;
  skippedLines: number;
}

/** So often others get their turn. */
const LINES_AT_ONCE = 1000;

/** Reads a whole chat; `onProgress` hears how many of how many lines are done. */
export async function parseWhatsAppHistoryAsync(
  content: string,
  dateOrder: DateOrder,
  options: {
    /** In ms. */
    now: number;
    signal?: AbortSignal | undefined;
    onProgress?: ((processed: number, total: number) => void) | undefined;
    /** The phone's zone; without one the server's. */
    timeZone?: string | undefined;
  },
): Promise<ParsedHistory> {
  const { now, signal, onProgress, timeZone = ownTimeZone() } = options;
  checkHistorySize(content);
  const zone = historyTimeZone(timeZone);
  const lines = content.split('\n');
  const forms = await stampForms(lines, signal);
  const order = orderOf(forms, dateOrder, wallTimeAt(now + DAY_MS, zone));
  const parser = historyParser(forms, order, zone);
  await eachLine(lines, signal, (line, index) => {
    parser.consume(line);
    if (index % LINES_AT_ONCE === 0) onProgress?.(index + 1, lines.length);
  });
  onProgress?.(lines.length, lines.length);
  return parser.result();
}

/** Hands over the lines without their marks, and lets others have their turn in between. */
async function eachLine(
  lines: readonly string[],
  signal: AbortSignal | undefined,
  read: (line: string, index: number) => void,
): Promise<void> {
  for (const [index, line] of lines.entries()) {
    signal?.throwIfAborted();
    read(plainLine(line), index);
    if (index % LINES_AT_ONCE === 0) await setImmediate();
  }
  signal?.throwIfAborted();
}

const plainLine = (line: string) =>
  line
    .replace(/^[\u200e\u200f\ufeff]+/, '')
    .replaceAll('\u202f', ' ')
    .trimEnd();

function checkHistorySize(content: string): void {
  if (Buffer.byteLength(content) > phoneHistoryMaxBytes) throw historyTooLarge();
}

export function historyTooLarge(): DomainError {
  return new DomainError('WHATSAPP_HISTORY_TOO_LARGE', 413, '聊天文件超过 20 MB，请拆分后导入');
}

function historyParser(forms: StampForms, dateOrder: DateOrder, zone: Intl.DateTimeFormat) {
  const messages: ParsedMessage[] = [];
  let systemLines = 0;
  let unrecognizedLines = 0;
  /** The lines of the message that is being read; none after a line that might have begun another one. */
  let body: string[] | undefined;

  function finishMessage(): void {
    const message = messages.at(-1);
    if (message && body) message.body = body.join('\n').trim();
    body = undefined;
  }

  function consume(line: string): void {
    if (!line) return;
    const [stamp = ''] = messageStart.exec(line) ?? [];
    const isStamped = forms.has(formOf(stamp));
    const message = isStamped ? parseMessage(stamp, line.slice(stamp.length), dateOrder, zone) : null;
    if ((!message || message.sender === 'WhatsApp') && isSystemNotice(line)) {
      systemLines++;
    } else if (message) {
      finishMessage();
      messages.push(message);
      body = [message.body];
    } else if (body && !isStamped) {
      body.push(line);
    } else {
      finishMessage();
      unrecognizedLines++;
    }
  }

  function result(): ParsedHistory {
    finishMessage();
    return { messages, systemLines, unrecognizedLines, skippedLines: systemLines + unrecognizedLines };
  }
  return { consume, result };
}

// No expression here may look at a part of a line again and again: a line can have 20 MB.

/** How phones with a clock of twelve hours name the half of the day. In traditional Chinese there are more than two. */
const morning = String.raw`a\.?\s?m\.?|凌晨|清晨|早上|上午`;
const afternoon = String.raw`p\.?\s?m\.?|中午|下午|晚上`;

const anyDate = String.raw`\d{1,4}[/.-]\d{1,2}[/.-]\d{1,4}`;
const anyTime = String.raw`\d{1,2}:\d{2}`;
/** "[15/10/2026, 08:55:12]", as iPhones write it before a name; the inside of the brackets varies. */
const bracketStamp = String.raw`\[(?=[^\]]*${anyTime})[^\]]*\](?=[^:]+:)`;
/**
 * "10/15/26, 8:55 PM -" or "2026/10/15 下午8:55 -", as Android phones write it before a name or a notice. Another time follows only
 * where people write of "14:00-15:00".
 */
const dashStamp = String.raw`${anyDate},?\s+(?:${morning}|${afternoon})?${anyTime}(?::\d{2})?(?:\s*(?:${morning}|${afternoon}))?\s*[-–](?!\s*${anyTime})(?=\s|[^:]+:)`;
/** What stands before each message, and the date in it. */
const messageStart = new RegExp(`^(?=(?:\\[[^\\]]*?)?(${anyDate}))(?:${bracketStamp}|${dashStamp})`, 'i');

/** One way to write stamps, as a file shows it. */
interface StampForm {
  dates: Set<string>;
  speakers: Set<string>;
  /** Of the last message, and in which line. */
  last: string;
  lastLine: number;
}
type StampForms = ReadonlyMap<string, StampForm>;

const formOf = (stamp: string) => stamp.replace(/[^\p{P}\s]/gu, '');

/**
 * How stamps are written before the messages of a chat. People paste lines into a message that have stamps, too, such as those of
 * another chat: a form counts only if somebody speaks in it who also speaks in the first one. A file of two phones has two.
 */
async function stampForms(lines: readonly string[], signal: AbortSignal | undefined): Promise<StampForms> {
  const forms = new Map<string, StampForm>();
  await eachLine(lines, signal, (line, index) => {
    const [stamp, date = ''] = messageStart.exec(line) ?? [];
    if (!stamp) return;
    const form = forms.get(formOf(stamp)) ?? { dates: new Set(), speakers: new Set(), last: '', lastLine: 0 };
    forms.set(formOf(stamp), form);
    form.dates.add(date);
    const speaker = speakerOf(line.slice(stamp.length));
    if (!speaker) return;
    form.speakers.add(speaker);
    form.last = stamp;
    form.lastLine = index;
  });
  const first = [...forms.values()].find(({ speakers }) => speakers.size > 0);
  return new Map(
    [...forms].filter(([, { speakers }]) => [...speakers].some((name) => first?.speakers.has(name))),
  );
}

/** Whether some of its lines begin as messages do. */
export function looksLikeChat(text: string): boolean {
  return text.split('\n').some((line) => messageStart.test(plainLine(line)));
}

function parseMessage(
  stamp: string,
  rest: string,
  dateOrder: DateOrder,
  zone: Intl.DateTimeFormat,
): ParsedMessage | null {
  const sender = speakerOf(rest);
  const wallTime = parseStamp(stamp, dateOrder);
  if (wallTime === null || !sender) return null;
  return {
    occurredAt: zonedHistoryTime(wallTime, zone),
    sender,
    body: rest.slice(rest.indexOf(':') + 1).trim(),
  };
}

/** Whose name stands after a stamp. */
const speakerOf = (rest: string) => rest.slice(0, Math.max(0, rest.indexOf(':'))).trim();

function parseStamp(stamp: string, dateOrder: DateOrder): WallTime | null {
  const clock = /(\d{1,2}):(\d{2})(?::(\d{2}))?/.exec(stamp);
  const date = parseDate(stamp, dateOrder);
  if (!clock || !date) return null;
  const [, hours, minutes, seconds = 0] = clock;
  const hour = hourOfDay(Number(hours), stamp);
  const [minute, second] = [Number(minutes), Number(seconds)];
  if (hour > 23 || minute > 59 || second > 59) return null;

  const [writtenYear, month, day] = date;
  // Thai phones count from the death of the Buddha.
  const year = writtenYear > 2400 ? writtenYear - 543 : writtenYear;
  const wallTime = new Date(Date.UTC(year, month - 1, day, hour, minute, second));
  const exists =
    wallTime.getUTCFullYear() === year &&
    wallTime.getUTCMonth() === month - 1 &&
    wallTime.getUTCDate() === day;
  return exists ? wallTime.getTime() : null;
}

const isMorning = new RegExp(morning, 'i');
const isAfternoon = new RegExp(afternoon, 'i');

function hourOfDay(hour: number, stamp: string): number {
  if (isAfternoon.test(stamp) && hour < 12) return hour + 12;
  return isMorning.test(stamp) && hour === 12 ? 0 : hour;
}

/**
 * Whether day or month stands first: as a single date after the twelfth shows for the whole file, else as the user says. But
 * nobody has written tomorrow: where only the other order keeps the last message out of the future, that one holds.
 */
function orderOf(forms: StampForms, chosen: DateOrder, tomorrow: WallTime): DateOrder {
  const dates = [...forms.values()].flatMap((form) => [...form.dates]);
  const { last = '' } = [...forms.values()].sort((a, b) => b.lastLine - a.lastLine)[0] ?? {};
  const isDayFirst = dates.some((date) => /^(?:1[3-9]|[23]\d)\D/.test(date));
  const isMonthFirst = dates.some((date) => /^\d{1,2}\D(?:1[3-9]|[23]\d)\D/.test(date));
  if (isDayFirst !== isMonthFirst) return isDayFirst ? 'dmy' : 'mdy';
  const isAhead = (order: DateOrder) => Number(parseStamp(last, order)) > tomorrow;
  const other = chosen === 'dmy' ? 'mdy' : 'dmy';
  return isAhead(chosen) && !isAhead(other) ? other : chosen;
}

/** Year, month and day. Only where the numbers leave the order open does `dateOrder` count. */
function parseDate(stamp: string, dateOrder: DateOrder): [number, number, number] | null {
  const yearFirst = /(\d{4})[/.-](\d{1,2})[/.-](\d{1,2})/.exec(stamp);
  if (yearFirst) return [Number(yearFirst[1]), Number(yearFirst[2]), Number(yearFirst[3])];
  const yearLast = /(\d{1,2})[/.-](\d{1,2})[/.-](\d{2,4})/.exec(stamp);
  if (!yearLast) return null;
  const [first, second, third] = [Number(yearLast[1]), Number(yearLast[2]), Number(yearLast[3])];
  const year = third < 100 ? 2000 + third : third;
  const isDayFirst = first > 12 || (second <= 12 && dateOrder === 'dmy');
  return isDayFirst ? [year, second, first] : [year, first, second];
}

const systemNotice = new RegExp(
  [
    'messages and calls are end.to.end encrypted',
    'created this group',
    'created the group',
    'joined using this group',
    'changed the subject',
    'changed this group',
    'you were added',
    'missed voice call',
    'missed video call',
  ].join('|'),
  'i',
);
/** The second text stands somewhere after the first. */
const splitNotices = [
  ['消息和通话', '端到端加密'],
  ['訊息和通話', '端對端加密'],
  ['security code', 'changed'],
  ['安全码', '更改'],
] as const;

/** What WhatsApp itself writes into a chat. */
function isSystemNotice(line: string): boolean {
  if (systemNotice.test(line)) return true;
  const text = line.toLowerCase();
  return splitNotices.some(([first, second]) => {
    const start = text.indexOf(first);
    return start >= 0 && text.includes(second, start + first.length);
  });
}

/** What the user sees of a chat before anything is stored. */
export function historyPreview(history: ParsedHistory) {
  const { messages, skippedLines, systemLines, unrecognizedLines } = history;
  let firstMessageAt: string | null = null;
  let lastMessageAt: string | null = null;
  for (const { occurredAt } of messages) {
    if (firstMessageAt === null || occurredAt < firstMessageAt) firstMessageAt = occurredAt;
    if (lastMessageAt === null || occurredAt > lastMessageAt) lastMessageAt = occurredAt;
  }
  return {
    messageCount: messages.length,
    skippedLines,
    systemLines,
    unrecognizedLines,
    participants: [...new Set(messages.map(({ sender }) => sender))],
    firstMessageAt,
    lastMessageAt,
    sample: messages.slice(0, 5).map((message) => ({ ...message, body: shortened(message.body) })),
  } satisfies Partial<HistoryImportPreview>;
}

const shortened = (body: string) => (body.length > 1000 ? `${body.slice(0, 1000)}…` : body);

/** The same for the same message of the same conversation, whichever file it comes from. */
export function historyMessageId(conversationId: string, message: ParsedMessage): string {
  const { occurredAt, sender, body } = message;
  const content = [conversationId, occurredAt, sender, body].join('\0');
  return `history:${createHash('sha256').update(content).digest('hex')}`;
}
