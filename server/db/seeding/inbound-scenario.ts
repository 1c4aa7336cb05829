import type { Conversation } from '../../../shared/types.ts';
import type { Repository } from '../repository.ts';

const owner = 'u_admin';

const account = {
  name: 'Meta 入站体验账号',
  provider: 'meta' as const,
  phone: '+491713920010',
  purposeLabel: '本地入站体验',
  leadTypes: ['询价', '样品', '批发'],
  region: '欧洲',
  priority: 1,
  riskAccepted: true,
  ownerUserId: owner,
};

const customer = { displayName: 'Jonas Weber', phone: '+491713920042' };

/** One an hour, the last an hour ago. */
const texts = [
  'Hello, we need 500 units of the LED engineering light. Please send your best FOB price.',
  'Could you confirm the lead time? We need samples before approving the order.',
  'Can we schedule a meeting on Thursday at 15:00 to review the quotation and payment terms?',
];

/** A customer who has written to an official number, to try things out without one. Repeated, it adds nothing. */
export async function seedInboundScenario(
  repository: Repository,
): Promise<{ owner: string; conversation: Conversation }> {
  const known = (await repository.listAccounts(owner)).find(({ name }) => name === account.name);
  const { id: accountId, status } = known ?? (await repository.createAccount(account));
  if (status !== 'connected') {
    await repository.updateAccountStatus(accountId, 'connected', { phone: account.phone });
  }
  const address = `${customer.phone.slice(1)}@s.whatsapp.net`;
  const contact = await repository.upsertContact({
    ...customer,
    profileName: customer.displayName,
    accountId,
    providerContactId: address,
    source: 'meta',
    origin: 'inbound_message',
  });
  const conversation = await repository.upsertConversation({
    accountId,
    contactId: contact.id,
    providerConversationId: address,
  });
  for (const [index, body] of texts.entries()) {
    await repository.createMessage({
      accountId,
      conversationId: conversation.id,
      providerMessageId: `meta-ux-${index + 1}`,
      direction: 'inbound',
      body,
      status: 'delivered',
      sourceLanguage: 'en',
      occurredAt: new Date(Date.now() - (texts.length - index) * 3_600_000).toISOString(),
    });
  }
  await repository.createCrmContact(owner, contact.id);
  return { owner, conversation };
}
