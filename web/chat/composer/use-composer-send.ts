import { useSyncExternalStore } from 'react';
import { attachmentKind } from '../../../shared/messages/attachments.ts';
import type { Conversation } from '../../../shared/types.ts';
import { apiClient } from '../../api/api-client.ts';
import { queryClient } from '../../api/query-client.ts';
import { queryKeys } from '../../api/query-keys.ts';
import { outgoingSends } from '../../sending/outgoing-sends.ts';
import { unsentDrafts } from '../../sending/unsent-drafts.ts';
import { validateAttachments } from '../attachments/validate-attachments.ts';

const CAPTION_LIMIT = 2000;

/** The unsent text and files of a conversation, and their way to the customer. Both outlive the composer. */
export function useComposerSend({ id, accountId }: Conversation, onSent: () => void) {
  const chat = [accountId, id] as const;
  const text = useSyncExternalStore(
    (listener) => unsentDrafts.subscribe(...chat, listener),
    () => unsentDrafts.read(...chat),
  );
  const state = useSyncExternalStore(
    (listener) => outgoingSends.subscribe(...chat, listener),
    () => outgoingSends.read(...chat),
  );

  async function send(): Promise<void> {
    const body = text.trim();
    if (state.items.length > 0 && body.length > CAPTION_LIMIT) {
      outgoingSends.setError(...chat, `附件说明不能超过 ${CAPTION_LIMIT} 字`);
      return;
    }
    await (state.items.length > 0 ? sendFiles(body) : sendText(body));
    queryClient.invalidateQueries({ queryKey: queryKeys.operationSafety });
  }

  const sendText = (body: string) =>
    outgoingSends.sendText(
      ...chat,
      { body },
      { send: (message) => apiClient.sendMessage(id, { accountId, ...message }), onSent },
    );

  const sendFiles = (body: string) =>
    outgoingSends.send(
      ...chat,
      { body, revision: unsentDrafts.revision(...chat) },
      {
        send: ({ id: clientMessageId, file }, caption) =>
          apiClient.sendMedia(id, { accountId, clientMessageId, kind: attachmentKind(file), file, caption }),
        retry: apiClient.retryQueuedSend,
        onSent,
      },
    );

  return {
    ...state,
    text,
    type: (typed: string) => unsentDrafts.save(...chat, typed),
    send,
    refuse: (error: string) => outgoingSends.setError(...chat, error),
    attach(files: readonly File[], errors: readonly string[] = []) {
      const { inFlight, items } = outgoingSends.read(...chat);
      if (inFlight) return;
      const checked = validateAttachments(files, items.length);
      outgoingSends.setError(...chat, [...errors, ...checked.errors].join('；') || null);
      const added = checked.files.map((file) => ({ id: crypto.randomUUID(), file }));
      outgoingSends.updateItems(...chat, (current) => [...current, ...added]);
    },
    detach(attachmentId: string) {
      outgoingSends.setError(...chat, null);
      outgoingSends.updateItems(...chat, (current) => current.filter((item) => item.id !== attachmentId));
    },
  };
}
