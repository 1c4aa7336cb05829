import { createHash } from 'node:crypto';
import { z } from 'zod';
import type { Message } from '../../../shared/types.ts';
import { chatTime } from '../../db/chat-time.ts';
import type { OutgoingSend, ProviderReceipt, SendCommand } from '../../providers/channel-provider.ts';

const target = {
  accountId: z.string(),
  conversationId: z.string(),
  clientMessageId: z.string(),
  aiDraftRunId: z.string().optional(),
  receptionJobId: z.string().optional(),
  manualDraftId: z.string().optional(),
};

const sendSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('text'), command: z.object({ ...target, body: z.string() }) }),
  z.object({
    kind: z.literal('media'),
    command: z.object({
      ...target,
      kind: z.enum(['image', 'video', 'file']),
      fileName: z.string(),
      mimeType: z.string(),
      /** The file that holds the attachment. */
      attachment: z.guid().optional(),
      /** Older versions kept it here. */
      buffer: z.instanceof(Buffer).default(Buffer.alloc(0)),
      caption: z.string(),
    }),
  }),
  z.object({
    kind: z.literal('template'),
    command: z.object({
      ...target,
      templateName: z.string(),
      languageCode: z.string(),
      bodyParameters: z.array(z.string()),
    }),
  }),
]);

const permitSchema = z.object({ id: z.string(), attemptId: z.string(), requestId: z.string() });

const receiptSchema = z.object({
  message: z.custom<Message>((value) => typeof value === 'object' && value !== null && 'id' in value),
  providerMessageId: z.string(),
  acknowledgedAt: z.string(),
});

const factsSchema = z.object({
  /** The account's id, a colon and the sender's key: one job for each, however often the send is asked for. */
  id: z.string(),
  owner: z.string(),
  /** The right to send a trade document, which ends with the request that asked for it. */
  document: permitSchema.optional(),
  createdAt: z.string(),
  /** Those of the account and of the customer when the user last asked for it; empty where nobody knows one. */
  numbers: z.object({ own: z.string(), customer: z.string() }).optional(),
  state: z.enum(['queued', 'sending', 'sent', 'unknown', 'failed']),
  receipt: receiptSchema.optional(),
  /** Words of its own for a job that cannot be sent again, or had better not be. */
  reason: z.string().optional(),
  /** False when what was to be sent is not held in full. */
  canResend: z.boolean().optional(),
  /** The user has seen that it failed, and wants to hear no more of it. */
  isDismissed: z.boolean().optional(),
  /** The customer may have it from an earlier attempt, whatever becomes of this one. */
  wasInDoubt: z.boolean().optional(),
  /** When its channel last took it for a first message to a stranger. */
  strangerAt: z.string().optional(),
  /** When it was counted, in ms. */
  recordedAt: z.number().optional(),
  /** How many of the steps after a send are done. */
  stepsDone: z.number().optional(),
});

/** A job as the queue's file holds it. The lists of old files tell the state by themselves. */
export const storedJobSchema = z.intersection(sendSchema, factsSchema.partial({ state: true }));

export type StoredJob = z.infer<typeof storedJobSchema>;

export type DocumentDispatchPermit = z.infer<typeof permitSchema>;

/** One send and how far it has come. `sending` may have left, `sent` certainly has and is yet to be accounted. */
export type SendJob = OutgoingSend & z.infer<typeof factsSchema>;

/** What waits for the user: a message in doubt, or one that certainly did not leave. */
export type RetainedState = 'unknown' | 'failed';

export function jobId({ accountId, clientMessageId }: { accountId: string; clientMessageId: string | null }) {
  return `${accountId}:${clientMessageId}`;
}

/** The jobs of one lane leave one after the other. */
export function laneOf({ command }: SendJob): string {
  return `${command.accountId}:${command.conversationId}`;
}

/** What the message's row shows of the send. */
export function messageContent(send: OutgoingSend) {
  switch (send.kind) {
    case 'text':
      return { body: send.command.body };
    case 'media': {
      const { kind, fileName, mimeType, buffer, caption } = send.command;
      const media = { fileName, mimeType, sizeBytes: buffer.length };
      return { body: caption || fileName, messageType: kind, media };
    }
    case 'template':
      return { body: `[模板] ${send.command.templateName}` };
  }
}

/** The same for texts that differ only in white space. */
export function textFingerprint(send: OutgoingSend): string {
  const text = sentText(send).trim().replaceAll(/\s+/g, ' ');
  return createHash('sha256').update(text).digest('hex');
}

function sentText(send: OutgoingSend): string {
  switch (send.kind) {
    case 'text':
      return send.command.body;
    case 'media':
      return send.command.caption;
    case 'template': {
      const { templateName: name, languageCode: language, bodyParameters: parameters } = send.command;
      return JSON.stringify({ name, language, parameters });
    }
  }
}

export function receiptOf(message: Message, now: number): ProviderReceipt {
  const acknowledgedAt = new Date(chatTime(now)).toISOString();
  return { message, providerMessageId: message.providerMessageId ?? '', acknowledgedAt };
}

export const isReceptionReply = ({ clientMessageId }: SendCommand) =>
  clientMessageId.startsWith('reception-');
