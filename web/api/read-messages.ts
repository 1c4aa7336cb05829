import { NEWEST_MESSAGES } from '../../shared/messages/newest-messages.ts';
import type { Message } from '../../shared/types.ts';
import { apiClient } from './api-client.ts';
import { withLaterEvents } from './live-events.ts';
import { queryClient } from './query-client.ts';

/** Reads a chat, the oldest message first. Of a long one that is not known yet the end shows before the rest is there. */
export async function readMessages(conversationId: string): Promise<Message[]> {
  const queryKey = ['messages', conversationId] as const;
  if (!queryClient.getQueryData(queryKey)) {
    const newest = await withLaterEvents(queryKey, apiClient.newestMessages(conversationId));
    if (newest.length < NEWEST_MESSAGES) return newest;
    queryClient.setQueryData(queryKey, newest);
  }
  return apiClient.messages(conversationId);
}
