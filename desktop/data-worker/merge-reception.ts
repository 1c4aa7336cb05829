import type { ReceptionConversationState, ReceptionJob } from '../../shared/reception/reception-records.ts';
import { addRows, isImported, type Merge, moveRow, readPages } from './merge-rows.ts';

/**
 * What AI reception knows of the conversations: above all whether a person has taken one over, so that no model answers
 * there again. Replies that were under way are ended by the next start, as after any other.
 */
export async function addReception({ source, target, ids }: Merge): Promise<void> {
  const newId = (kind: keyof typeof ids, id: string) => ids[kind].get(id) ?? id;
  const newPlace = ({ accountId, conversationId }: { accountId: string; conversationId: string }) => ({
    accountId: newId('account_id', accountId),
    conversationId: newId('conversation_id', conversationId),
  });

  for await (const rows of readPages(source, 'reception_conversations', `id ${isImported}`)) {
    const moved = rows.map((row) => {
      const state: ReceptionConversationState = JSON.parse(String(row.data_json));
      // Nobody waits for an answer to what was written before the backup.
      const data = { ...state, ...newPlace(state), pendingIds: [] };
      return { ...moveRow(row, ids), id: data.conversationId, data_json: JSON.stringify(data) };
    });
    await addRows(target, 'reception_conversations', moved, ['id', 'owner_id']);
  }
  for await (const rows of readPages(source, 'reception_jobs', `conversation_id ${isImported}`)) {
    const moved = rows.map((row) => {
      const job: ReceptionJob = JSON.parse(String(row.data_json));
      const messageIds = job.messageIds.map((id) => newId('message_id', id));
      const messageId = job.messageId && newId('message_id', job.messageId);
      const data = { ...job, ...newPlace(job), messageIds, messageId };
      return { ...moveRow(row, ids), data_json: JSON.stringify(data) };
    });
    await addRows(target, 'reception_jobs', moved, ['id', 'conversation_id']);
  }
}
