import { attachmentKind } from '../../shared/messages/attachments.ts';
import { heldBackCodes } from '../../shared/sending/held-back.ts';
import type { Message } from '../../shared/types.ts';
import { apiClient } from '../api/api-client.ts';
import { isOutcomeUnknown } from '../api/repeatable-request.ts';
import { ApiError, isRefusedAs } from '../api/request.ts';
import type { ChatName } from './chat-storage.ts';

/** A file that the user sends. */
export interface OutgoingAttachment {
  /** Also names the message that it becomes. */
  id: string;
  file: File;
  error?: string;
  /** The server keeps it, to be sent again from its queue. */
  retained?: boolean;
  /** The words that it came back with first: whatever the server has under its id has these. */
  sentWith?: string;
}

/** A text, or a file with its caption, from the moment that the user sends it. */
export interface OutgoingMessage {
  /** Names it on the server too: however often that is asked for it, the customer gets it once. */
  id: string;
  body: string;
  attachment?: OutgoingAttachment;
  /** The run that drafted the words. */
  aiDraftRunId?: string;
  sentAt: string;
}

export type Delivery =
  | { outcome: 'sent'; message: Message | undefined }
  /** The user took it back. */
  | { outcome: 'withdrawn' }
  /** It will not leave with the words of before. */
  | { outcome: 'called off' }
  | FailedDelivery;

export interface FailedDelivery {
  /** It may have left, is kept by the server, or had nothing done with it. */
  outcome: 'uncertain' | 'retained' | 'refused';
  error: string;
}

/** After these the message may have gone out. */
const uncertainSendCodes = [
  'SEND_UNKNOWN',
  'SENT_BUT_NOT_RECORDED',
  'META_SEND_UNCERTAIN',
  'META_GRAPH_UNAVAILABLE',
  'SEND_PAUSED',
] as const;

/** After these the server keeps the message, to be sent again from its queue. */
const retainedSendCodes = ['SEND_RETAINED', 'MESSAGE_ALREADY_FAILED', ...heldBackCodes] as const;

/**
 * Asks the server for one message, and ends when that one is settled. Never fails. One that the server keeps as failed
 * leaves its queue only when the user sends it again: this page may ask twice, and learn of the failure the second time.
 * One that was changed is called off first.
 */
export async function deliver(
  chat: ChatName,
  message: OutgoingMessage,
  { isSentAgain, isChanged }: { isSentAgain: boolean; isChanged: boolean },
): Promise<Delivery> {
  const post = () => postMessage(chat, message);
  const sendKept = async () => {
    await apiClient.retryQueuedSend(`${chat[0]}:${message.id}`);
    // What becomes of a file that the page knows to be there shows in the chat.
    return message.attachment?.retained ? undefined : post();
  };
  try {
    if (isChanged && (await callOff(chat, message.id))) return { outcome: 'called off' };
    const sent = await (isSentAgain ? sendKept() : post()).catch((error) => {
      // It never came into the queue, still waits there, or has left it.
      if (isRefusedAs(error, 'QUEUE_NOT_FOUND')) return post();
      throw error;
    });
    return { outcome: 'sent', message: sent };
  } catch (error) {
    // A page that is being left ends its requests, and no timer: the next one goes on with what is stored.
    await new Promise((resolve) => setTimeout(resolve));
    if (isRefusedAs(error, 'SEND_WITHDRAWN')) return { outcome: 'withdrawn' };
    if (isRefusedAs(error, 'NETWORK_UNAVAILABLE') && !(await isReadable(message.attachment))) {
      return { outcome: 'refused', error: '文件添加后有改动，请移除后重新添加' };
    }
    const outcome = outcomeOf(error);
    // What was sent from the field once more stands there again, and so does what was said to a file: it can be corrected.
    const isForField = isSentAgain || Boolean(message.attachment && message.body);
    return {
      outcome: isForField && outcome === 'retained' ? 'refused' : outcome,
      error: (error instanceof Error && error.message) || '发送失败',
    };
  }
}

/** The browser hands a file out only as it was when the user chose it, and says no more than that the request failed. */
async function isReadable(attachment: OutgoingAttachment | undefined): Promise<boolean> {
  try {
    await attachment?.file.slice(0, 1).arrayBuffer();
    return true;
  } catch {
    return false;
  }
}

/** Takes a message back from the server's queue. Refused when it has begun to leave. */
export async function withdraw([accountId]: ChatName, clientMessageId: string): Promise<void> {
  await apiClient.withdrawQueuedSend({ accountId, clientMessageId });
}

/** The same for one that the server may not have. False when it has begun to leave; fails only without an answer. */
export async function callOff(chat: ChatName, id: string): Promise<boolean> {
  try {
    await withdraw(chat, id);
    return true;
  } catch (error) {
    if (isOutcomeUnknown(error)) throw error;
    return false;
  }
}

function postMessage([accountId, conversationId]: ChatName, message: OutgoingMessage): Promise<Message> {
  const { id: clientMessageId, body, attachment, aiDraftRunId } = message;
  const target = { accountId, clientMessageId, ...(aiDraftRunId && { aiDraftRunId }) };
  if (!attachment) return apiClient.sendMessage(conversationId, { ...target, body });
  const { file } = attachment;
  const kind = attachmentKind(file);
  return apiClient.sendMedia(conversationId, { ...target, kind, file, caption: body });
}

function outcomeOf(error: unknown): FailedDelivery['outcome'] {
  if (!(error instanceof ApiError) || error.accepted === false) return 'refused';
  if (isRefusedAs(error, ...uncertainSendCodes)) return 'uncertain';
  return isRefusedAs(error, ...retainedSendCodes) ? 'retained' : 'refused';
}
