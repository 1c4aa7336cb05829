import type {
  contactAliasSchema,
  contactDetailsSchema,
  crmContactImportSchema,
  manualContactSchema,
} from '../../../shared/contacts/contact-inputs.ts';
import type { Contact, Conversation, CrmContact, ProvisionedContact } from '../../../shared/types.ts';
import type { Merged } from '../../editing/merge-changes.ts';
import { type InputOf, request, withJson } from '../request.ts';

export const contactRoutes = {
  /** Of all accounts unless one is named. */
  contacts: (accountId?: string) =>
    request<Contact[]>(
      accountId ? `/v1/contacts?accountId=${encodeURIComponent(accountId)}` : '/v1/contacts',
    ),
  contact: (id: string) => request<Contact>(`/v1/contacts/${id}`),
  createContact: (input: InputOf<typeof manualContactSchema>) =>
    request<ProvisionedContact>('/v1/contacts', withJson('POST', input)),
  saveContactDetails: (id: string, input: Merged<InputOf<typeof contactDetailsSchema>>) =>
    request<Contact>(`/v1/contacts/${id}/details`, withJson('PATCH', input)),
  updateContactAlias: (id: string, input: Merged<InputOf<typeof contactAliasSchema>>) =>
    request<Contact>(`/v1/contacts/${id}/alias`, withJson('PATCH', input)),
  createContactConversation: (id: string) =>
    request<Conversation>(`/v1/contacts/${id}/conversation`, { method: 'POST' }),

  createCrmContact: (id: string) => request<CrmContact>(`/v1/contacts/${id}/crm-create`, { method: 'POST' }),
  crmContacts: () => request<CrmContact[]>('/v1/crm/contacts'),
  importCrmContact: ({
    crmContactId,
    ...input
  }: InputOf<typeof crmContactImportSchema> & { crmContactId: string }) =>
    request<ProvisionedContact>(
      `/v1/crm/contacts/${encodeURIComponent(crmContactId)}/import`,
      withJson('POST', input),
    ),
};
