import type { Account, Contact, Message } from '../../shared/types.ts';
import type { ChannelContact } from '../db/contacts/contacts.ts';
import type { NewMessage } from '../db/messages/message-accounting.ts';
import { SHARED_PREFERENCES } from '../db/records.ts';
import type { ChannelServices } from './channel-services.ts';

type Sender = Pick<ChannelContact, 'profileName' | 'phone'> & { providerContactId: string };
type Content = Pick<
  NewMessage,
  'providerMessageId' | 'messageType' | 'body' | 'sourceLanguage' | 'occurredAt'
>;

/** Stores what a customer has just written, and tells all who wait for it. */
export async function receiveMessage(
  services: ChannelServices,
  account: Account,
  sender: Sender,
  content: Content,
): Promise<Message> {
  const { repository, publish } = services;
  const accountId = account.id;
  const contact = await repository.upsertContact({
    ...sender,
    displayName: sender.profileName,
    accountId,
    source: account.provider,
    origin: 'inbound_message',
  });
  const conversation = await repository.upsertConversation({
    accountId,
    contactId: contact.id,
    providerConversationId: sender.providerContactId,
  });
  const message = await repository.createMessage({
    ...content,
    accountId,
    conversationId: conversation.id,
    direction: 'inbound',
    status: 'delivered',
  });
  publish('contact.upserted', accountId, contact);
  publish('conversation.upserted', accountId, conversation);
  publish('message.received', accountId, message);
  publish('message.live', accountId, message);
  try {
    await addToCrm(services, account, contact);
  } finally {
    // The message is stored now: brought again, it would be left out, and nobody would answer it.
    startFollowUp(services, account, message);
  }
  return message;
}

/** Makes a customer of who has written, if the owner wants that. */
export async function addToCrm(
  { repository, publish }: ChannelServices,
  account: Pick<Account, 'id' | 'ownerUserId'>,
  contact: Contact,
): Promise<void> {
  // An entry of the list is a number.
  if (contact.crmContactId || !contact.phone) return;
  const { crmAutoCreate } = await repository.getTranslationPreference(
    account.ownerUserId ?? SHARED_PREFERENCES,
  );
  if (!crmAutoCreate) return;
  const crmContact = await repository.createCrmContact(account.ownerUserId, contact.id);
  publish('crm.contact.created', account.id, crmContact);
}

function startFollowUp(
  { publish, translateIncoming, onInbound }: ChannelServices,
  { id: accountId, provider }: Account,
  message: Message,
): void {
  translateIncoming?.(message).catch(() => {
    const failure = { provider, event: 'translation.processIncoming' };
    publish('provider.event.failed', accountId, { ...failure, error: 'Automatic translation failed' });
  });
  onInbound?.(message);
}
