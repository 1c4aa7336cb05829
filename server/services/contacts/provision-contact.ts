import type { ExternalContact } from '../../../shared/contacts/contact-inputs.ts';
import type { PublishEvent } from '../../../shared/realtime-event.ts';
import {
  type Account,
  type Contact,
  type Conversation,
  type CrmContact,
  isE164PhoneNumber,
  type ProvisionedContact,
} from '../../../shared/types.ts';
import type { Repository } from '../../db/repository.ts';
import type { ProviderManager } from '../../providers/provider-manager.ts';
import type { WhatsAppWebProvider } from '../../providers/whatsapp-web-provider.ts';

export interface ProvisionNeeds {
  repository: Repository;
  channels: Pick<ProviderManager, 'resolveContactAddress'>;
  whatsAppWeb: Pick<WhatsAppWebProvider, 'cacheConversationAvatar'>;
  publish: PublishEvent;
}

/**
 * Makes a contact of a phone number and opens the chat. The channel is asked for its address first, so that nobody is stored
 * to be written to who cannot be.
 */
export async function provisionContact(
  { repository, channels, whatsAppWeb, publish }: ProvisionNeeds,
  input: {
    /** The user's own. */
    account: Account;
    displayName: string;
    phone: string;
    origin: 'manual' | 'crm_import';
    createCrmContact?: boolean | undefined;
    existingCrmContact?: CrmContact | null | undefined;
    /** The CRM sends this customer, who is added to the owner's list. */
    externalContact?: ExternalContact | undefined;
  },
): Promise<ProvisionedContact> {
  const { account, displayName, phone, origin } = input;
  const accountId = account.id;
  if (!isE164PhoneNumber(phone)) throw new Error('Invalid E.164 phone number');
  const address = await addressOf(channels, { accountId, phone });

  let contact = await repository.upsertContact({
    accountId,
    providerContactId: address,
    displayName,
    // The address book of a phone may call them otherwise.
    typedName: origin === 'manual' ? displayName : undefined,
    phone,
    source: account.provider,
    origin,
  });
  const conversation = await repository.ensureConversationForContact(contact.id, address);
  await whatsAppWeb.cacheConversationAvatar(accountId, address);
  let crmContact = input.existingCrmContact ?? null;
  if (input.externalContact || (input.createCrmContact && !contact.crmContactId)) {
    crmContact = input.externalContact
      ? await repository.upsertExternalCrmContact(account.ownerUserId, contact.id, input.externalContact)
      : await repository.createCrmContact(account.ownerUserId, contact.id);
    publish('crm.contact.created', accountId, crmContact);
    contact = { ...contact, crmContactId: crmContact.id };
  }
  publish('contact.upserted', accountId, contact);
  publish('conversation.upserted', accountId, conversation);
  await repository.audit('contact.provisioned', 'contact', contact.id, 'success', { origin });
  return { contact, conversation, crmContact };
}

/**
 * Opens the chat with the number that the contact has now, or begins one at the address that the channel gives it. A next step or a
 * quotation belongs to a chat, too: so there is one for a number that only takes calls, and while the account is offline. The
 * channel then asks before anything is sent.
 */
export async function openContactChat(
  { repository, channels, whatsAppWeb, publish }: ProvisionNeeds,
  contact: Contact,
): Promise<Conversation> {
  const { accountId, phone, source, origin } = contact;
  const known = await repository.findChatAddress(contact);
  const told = known ? null : await channels.resolveContactAddress(accountId, phone).catch(() => null);
  // The contact's picture is found by it. A customer who was stored twice in earlier times has one chat: where they write.
  const confirmed = { accountId, phone, source, origin, providerContactId: told ?? undefined };
  const { id } = told ? await repository.upsertContact(confirmed) : contact;
  const address = known ?? told ?? `${phone.slice(1)}@s.whatsapp.net`;
  const conversation = await repository.ensureConversationForContact(id, address);
  await whatsAppWeb.cacheConversationAvatar(accountId, address);
  publish('conversation.upserted', conversation.accountId, conversation);
  return conversation;
}

async function addressOf(
  channels: ProvisionNeeds['channels'],
  { accountId, phone }: Pick<Contact, 'accountId' | 'phone'>,
): Promise<string> {
  const address = await channels.resolveContactAddress(accountId, phone);
  if (!address) throw new Error('Phone number is not registered on WhatsApp');
  return address;
}
