import type { Contact } from '../../shared/types.ts';
import { apiClient } from '../api/api-client.ts';
import { refreshCustomerWork } from '../api/refresh.ts';
import { useRecordForm } from '../editing/use-record-form.ts';
import { showChangedContact } from './cached-contacts.ts';

/** The longest alias that the server takes. */
export const ALIAS_LIMIT = 160;

type Named = Pick<Contact, 'id' | 'alias'>;

/** What the owner calls a contact, in every form that changes it. */
export function useAliasForm({ id, alias }: Named, onSaved?: () => void) {
  const form = useRecordForm({
    stored: { id, alias },
    fieldsOf: (contact: Named) => ({ alias: contact.alias }),
    read: () => apiClient.contact(id),
    async save(fields) {
      const changed = await apiClient.updateContactAlias(id, fields);
      showChangedContact(changed);
      // Nobody waits for what else shows the name.
      void refreshCustomerWork();
      return changed;
    },
    onSaved,
  });
  return {
    ...form,
    alias: form.data.alias,
    type: (text: string) => form.edit({ alias: text }),
    save: () => form.submit({ alias: form.data.alias.trim() }),
  };
}
