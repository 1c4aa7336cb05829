import type { Contact, Conversation } from '../../shared/types.ts';
import { queryClient } from '../api/query-client.ts';
import { queryKeys } from '../api/query-keys.ts';
import { refreshCustomerWork } from '../api/refresh.ts';
import { withContact } from '../api/told-records.ts';
import { useShell } from '../shell/shell-context.ts';

/** Shows what the server answered wherever the contact stands, before the lists are read again. */
export function showChangedContact(contact: Contact): void {
  queryClient.setQueriesData<Contact[]>({ queryKey: ['contacts'] }, (rows) =>
    rows?.map((row) => (row.id === contact.id ? contact : row)),
  );
  queryClient.setQueriesData<Conversation[]>(
    { queryKey: ['conversations'] },
    (rows) => rows && withContact(rows, contact),
  );
}

/** Opens the chat that the server has just found or made for a contact. */
export function useShowContactChat(): (conversation: Conversation) => void {
  const { showConversation } = useShell();
  return (conversation) => {
    const { id, accountId } = conversation;
    // The chat opens what stands in its list, and the list is only being read again.
    queryClient.setQueriesData<Conversation[]>(
      { queryKey: queryKeys.conversations(accountId) },
      (rows) => rows && [...rows.filter((row) => row.id !== id), conversation],
    );
    refreshCustomerWork();
    showConversation(accountId, id);
  };
}
