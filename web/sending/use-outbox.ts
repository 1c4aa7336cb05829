import { useEffect, useMemo, useSyncExternalStore } from 'react';
import type { Conversation, Message } from '../../shared/types.ts';
import type { OutgoingMessage } from './deliver.ts';
import type { Outbox, OutboxState } from './outbox.ts';
import { outgoingSends } from './outgoing-sends.ts';

/** What the user writes and sends in a conversation, drawn anew with every change. */
export function useOutbox({ accountId, id }: Conversation): OutboxState & { outbox: Outbox } {
  const outbox = outgoingSends.outbox(accountId, id);
  return { ...useSyncExternalStore(outbox.subscribe, outbox.read), outbox };
}

/** The last message that the user sent here and that is still on its way. */
export function useNewestSend({ accountId, id }: Conversation): string | undefined {
  return usePart(outgoingSends.outbox(accountId, id), 'line').at(-1)?.id;
}

/** The messages of a conversation, and behind them the texts that the user has sent and the server has no row of yet. */
export function useMessagesWithUnsent(
  conversation: Conversation,
  messages: Message[] | undefined,
): Message[] | undefined {
  const outbox = outgoingSends.outbox(conversation.accountId, conversation.id);
  // Not the text: a long chat would be drawn anew with every letter.
  const line = usePart(outbox, 'line');
  const stopped = usePart(outbox, 'stopped');
  const attachments = usePart(outbox, 'attachments');
  useEffect(() => {
    if (messages) outbox.recognise(messages);
  }, [outbox, messages, stopped, attachments]);

  return useMemo(() => {
    const texts = line.filter(({ attachment }) => !attachment);
    if (!messages || texts.length === 0) return messages;
    const unsent = texts.filter(({ id }) => !messages.some(({ clientMessageId }) => clientMessageId === id));
    return [...messages, ...unsent.map((text) => asMessage(conversation, text, text === line[0]))];
  }, [conversation, messages, line]);
}

function usePart<Part extends keyof OutboxState>(outbox: Outbox, part: Part): OutboxState[Part] {
  return useSyncExternalStore(outbox.subscribe, () => outbox.read()[part]);
}

function asMessage(
  { accountId, id: conversationId }: Conversation,
  { id, body, sentAt }: OutgoingMessage,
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
