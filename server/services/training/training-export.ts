import type { PreparedMessage, TrainingExportRecord } from './training-data-set.ts';

export const trainingFormats = ['jsonl', 'json', 'txt'] as const;
export type TrainingFormat = (typeof trainingFormats)[number];

/** A line of the export, for a first look at it. */
export interface TrainingExportSample {
  conversationId: string;
  contactName: string;
  at: string;
  role: 'customer' | 'agent';
  body: string;
}

const roleOf = ({ direction }: PreparedMessage) =>
  direction === 'inbound' ? ('customer' as const) : ('agent' as const);

/** Writes the file conversation by conversation, so that no second copy of the chats is held. */
export function trainingExportWriter(format: TrainingFormat, generatedAt: string) {
  const parts: string[] = [];
  const sample: TrainingExportSample[] = [];
  const render = { jsonl: jsonLine, json: indentedRecord, txt: renderWhatsAppText }[format];
  return {
    sample,
    add(record: TrainingExportRecord) {
      parts.push(render(record));
      if (sample.length < 12) sample.push(...samplesOf(record).slice(0, 12 - sample.length));
    },
    content() {
      if (format === 'jsonl') return parts.join('\n');
      if (format === 'txt') return parts.join('\n\n');
      const time = JSON.stringify(generatedAt);
      return `{\n  "generatedAt": ${time},\n  "records": [\n    ${parts.join(',\n    ')}\n  ]\n}`;
    },
  };
}

const samplesOf = ({ conversationId, contactName, messages }: TrainingExportRecord) =>
  messages.slice(-8).map((message) => ({
    conversationId,
    contactName,
    at: message.occurredAt,
    role: roleOf(message),
    body: message.body,
  }));

const jsonLine = (record: TrainingExportRecord) =>
  JSON.stringify({
    conversationId: record.conversationId,
    accountId: record.accountId,
    accountName: record.accountName,
    contactName: record.contactName,
    contactPhone: record.contactPhone,
    messageCount: record.messageCount,
    messages: record.messages.map((message) => ({
      role: roleOf(message),
      at: message.occurredAt,
      type: message.messageType,
      content: message.body,
    })),
  });

/** Line breaks in texts are escaped: every one that is left belongs to the layout. */
const indentedRecord = (record: TrainingExportRecord) =>
  JSON.stringify(record, null, 2).replaceAll('\n', '\n    ');

/** As WhatsApp writes a chat, in UTC. */
export function renderWhatsAppText(record: TrainingExportRecord): string {
  const { contactName, contactPhone, conversationId, messages } = record;
  const lines = messages.map((message) => {
    const [year, month, day, hour, minute] = new Date(message.occurredAt).toISOString().split(/\D/);
    const sender = message.direction === 'inbound' ? contactName : '我方';
    return `[${day}/${month}/${year}, ${hour}:${minute}] ${sender}: ${message.body}`;
  });
  return [
    `# ${contactName}${contactPhone && ` (${contactPhone})`}`,
    `# 会话 ${conversationId}`,
    '',
    ...lines,
  ].join('\n');
}

/** With the time of this computer, as its user sees it in a folder. */
export function trainingFileName(format: TrainingFormat, time: Date): string {
  const digits = (value: number, length = 2) => String(value).padStart(length, '0');
  const day = `${digits(time.getFullYear(), 4)}${digits(time.getMonth() + 1)}${digits(time.getDate())}`;
  const minute = `${digits(time.getHours())}${digits(time.getMinutes())}`;
  return `velmora-whatsapp-训练数据-${day}-${minute}.${format}`;
}
