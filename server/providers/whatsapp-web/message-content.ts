import { toNumber, type WAMessage } from 'baileys';
import { cutText } from '../../../shared/text.ts';
import type { MessageMedia, MessageStatus } from '../../../shared/types.ts';
import { type Content, contentOf } from './message-text.ts';

// What WhatsApp says around a message's text, in our words.

export type Attachment = Pick<MessageMedia, 'fileName' | 'mimeType' | 'sizeBytes'>;

const usualTypes = {
  image: 'image/jpeg',
  video: 'video/mp4',
  audio: 'audio/ogg',
  file: 'application/octet-stream',
} as const;

const extensions: Record<string, string> = {
  'image/jpeg': 'jpg',
  'image/png': 'png',
  'image/webp': 'webp',
  'video/mp4': 'mp4',
  'audio/ogg': 'ogg',
  'application/pdf': 'pdf',
};

const attachmentKinds = [
  ['imageMessage', 'image'],
  ['videoMessage', 'video'],
  ['documentMessage', 'file'],
  ['audioMessage', 'audio'],
] as const;

/** The attachment that the message shows, alone: its sender may have packed others beside it. */
export function attachmentOf(message: Content) {
  const content = contentOf(message);
  for (const [field, kind] of attachmentKinds) {
    const file = content?.[field];
    if (file) return { kind, file, message: { [field]: file } };
  }
  return null;
}

/** What the sender says of the attachment. Neither name nor size is to be trusted. */
export function mediaFromMessage(message: Content, id: string): Attachment | null {
  const attachment = attachmentOf(message);
  if (!attachment) return null;
  const { kind, file } = attachment;
  const mimeType = file.mimetype?.split(';')[0]?.trim() || usualTypes[kind];
  const ownName = 'fileName' in file ? fileNameOf(file.fileName ?? '') : '';
  const plainId = id.replace(/[^A-Za-z0-9-]/g, '').slice(0, 48) || 'attachment';
  const size = toNumber(file.fileLength);
  return {
    fileName: ownName || `${kind}-${plainId}.${extensions[mimeType] ?? 'bin'}`,
    mimeType,
    sizeBytes: Number.isSafeInteger(size) && size >= 0 ? size : 0,
  };
}

function fileNameOf(path: string): string {
  const name = path.split(/[/\\]/).at(-1) ?? '';
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what has to go.
  return cutText(name.replace(/[\u0000-\u001f\u007f]/g, ''), 200);
}

/** The end of the year 9999, after which databases take no time. */
const LAST_SECOND = 253_402_300_799;

/** A time as WhatsApp gives it, in seconds. */
export function occurredAt(timestamp: WAMessage['messageTimestamp'] | undefined): string | undefined {
  const seconds = toNumber(timestamp);
  return seconds > 0 && seconds <= LAST_SECOND ? new Date(seconds * 1000).toISOString() : undefined;
}

/** The library's steps of a delivery: 1 and 2 until WhatsApp has it, 3 delivered, 4 read, 5 played. */
export function statusFromReceipt(status: number | null | undefined): MessageStatus {
  if (!status) return 'unknown';
  if (status >= 4) return 'read';
  return status === 3 ? 'delivered' : 'accepted';
}

/** Step 0 with a reason is WhatsApp's refusal; without one it says nothing. */
export function deliveryStatus(
  update: Pick<Partial<WAMessage>, 'status' | 'messageStubParameters'>,
): MessageStatus {
  const isRefused = update.status === 0 && update.messageStubParameters?.length > 0;
  return isRefused ? 'failed' : statusFromReceipt(update.status);
}
