import { useEffect, useMemo, useSyncExternalStore } from 'react';
import type { Conversation, Message } from '../../shared/types.ts';
import { useSendQueue } from '../notices/use-send-queue.ts';
import type { OutgoingMessage } from './deliver.ts';
import type { Outbox, OutboxState } from './outbox.ts';
import { outgoingSends } from './outgoing-sends.ts';

type Unsent = Pick<OutgoingMessage, 'id' | 'body' | 'sentAt'>;

/** What the user writes and sends in a conversation, drawn anew with every change. */
export function useOutbox({ accountId, id }: Conversation): OutboxState & { outbox: Outbox } {
  const outbox = outgoingSends.outbox(accountId, id);
  return { ...useSyncExternalStore(outbox.subscribe, outbox.read), outbox };
}

/** The last message that the user sent here and that is still on its way. */
export function useNewestSend({ accountId, id }: Conversation): string | undefined {
  return usePart(outgoingSends.outbox(accountId, id), 'line').at(-1)?.id;
}

/**
 * The messages of a conversation, and behind them what has been sent and the server has no row of yet: the texts from here,
 * and what its queue still holds from other windows or from before a restart.
 */
export function useMessagesWithUnsent(
  conversation: Conversation,
  messages: Message[] | undefined,
): Message[] | undefined {
  const outbox = outgoingSends.outbox(conversation.accountId, conversation.id);
  // Not the text: a long chat would be drawn anew with every letter.
  const line = usePart(outbox, 'line');
  const stopped = usePart(outbox, 'stopped');
  const attachments = usePart(outbox, 'attachments');
  const waiting = useSendQueue().data?.waiting;

  const shown = useMemo(() => {
    const queued = waiting?.filter(({ conversationId }) => conversationId === conversation.id) ?? [];
    // The files from here stand under the field.
    const others = queued.filter(({ id }) => !line.some((message) => message.id === id));
    const texts = line.filter(({ attachment }) => !attachment);
    const unsent = [...others, ...texts].filter(
      ({ id }) => !messages?.some(({ clientMessageId }) => clientMessageId === id),
    );
    if (!messages || unsent.length === 0) return messages;
    const isOnItsWay = ({ id }: Unsent) => id === line[0]?.id && !queued.some((send) => send.id === id);
    return [...messages, ...unsent.map((send) => asMessage(conversation, send, isOnItsWay(send)))];
  }, [conversation, messages, line, waiting]);
  useEffect(() => {
    if (shown) outbox.recognise(shown);
  }, [outbox, shown, stopped, attachments]);
  return shown;
}

function usePart<Part extends keyof OutboxState>(outbox: Outbox, part: Part): OutboxState[Part] {
  return useSyncExternalStore(outbox.subscribe, () => outbox.read()[part]);
}

function asMessage(
  { accountId, id: conversationId }: Conversation,
  { id, body, sentAt }: Unsent,
  isOnItsWay: boolean,
): Message {
  return {
    id,
    accountId,
    conversationId,
    providerMessageId: null,
    clientMessageId: id,
    direction: 'outbound',
    messageType: 'text',
    body,
    status: isOnItsWay ? 'sending' : 'queued',
    sourceLanguage: null,
    occurredAt: sentAt,
    createdAt: sentAt,
    revokedAt: null,
    imported: false,
    importSender: null,
    draftSource: null,
    media: null,
    translations: [],
  };
}
