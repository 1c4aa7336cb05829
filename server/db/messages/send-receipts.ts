import { createHash } from 'node:crypto';
import { confirmedSend } from '../../../shared/messages/send-state.ts';

interface Send {
  accountId: string;
  clientMessageId: string | null;
}

/**
 * The id under which WhatsApp Web sends a message, in every attempt: by it WhatsApp and its echo know the message. It is
 * of our own making, and stands in the row before anything has left.
 */
export function whatsAppMessageId({ accountId, clientMessageId }: Send): string {
  const digest = createHash('sha256').update(`${accountId}:${clientMessageId}`).digest('hex');
  return digest.slice(0, 32).toUpperCase();
}

/** Whether a channel has answered for the message. One that it refused after that has not arrived. */
export function hasReceipt(message: Send & { status: string; providerMessageId: string | null }): boolean {
  const { status, providerMessageId } = message;
  if (confirmedSend(message)) return true;
  return (
    status !== 'failed' && providerMessageId !== null && providerMessageId !== whatsAppMessageId(message)
  );
}
