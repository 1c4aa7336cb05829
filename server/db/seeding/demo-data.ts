import type { AiProfile } from '../../../shared/ai-models/ai-profile.ts';
import type { Account, Contact, Message } from '../../../shared/types.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import { dbTime, now } from '../records.ts';
import type { Repository } from '../repository.ts';

const received = { direction: 'inbound', status: 'delivered' } as const;

const europe = {
  account: {
    name: '欧洲销售',
    phone: '+44 20 7946 0128',
    purposeLabel: '欧洲询盘',
    leadTypes: ['批发', '经销商'],
    region: '欧洲',
    priority: 10,
  },
  rule: { name: '欧洲批发线索', leadType: '批发', region: '欧洲', priority: 10 },
};

const latinAmerica = {
  account: {
    name: '拉美业务',
    phone: '+52 55 5555 0142',
    purposeLabel: '拉美线索',
    leadTypes: ['零售', '样品'],
    region: '拉丁美洲',
    priority: 20,
  },
  rule: { name: '拉美样品线索', leadType: '样品', region: '拉丁美洲', priority: 20 },
};

const carmen = {
  name: 'Carmen Ruiz',
  phone: '+34600000118',
  messages: [
    {
      ...received,
      sourceLanguage: 'es',
      body: 'Hola, nos interesan 500 unidades. ¿Podrían compartir el precio FOB?',
      translation: { text: '您好，我们对 500 件产品感兴趣。可以提供 FOB 报价吗？', tokenUsage: 28 },
    },
    {
      direction: 'outbound',
      status: 'read',
      sourceLanguage: 'en',
      body: 'Thank you, Carmen. I will prepare the quotation today.',
    },
  ],
} as const;

const oliver = {
  name: 'Oliver Bennett',
  phone: '+447700900164',
  messages: [
    {
      ...received,
      sourceLanguage: 'en',
      body: 'Could you confirm the lead time for the custom packaging?',
    },
  ],
} as const;

const diego = {
  name: 'Diego Morales',
  phone: '+525555550173',
  messages: [
    {
      ...received,
      sourceLanguage: 'es',
      body: 'Necesitamos muestras antes de confirmar el pedido.',
      translation: { text: '我们需要先收到样品，再确认订单。', tokenUsage: 18 },
    },
  ],
} as const;

interface DemoPerson {
  name: string;
  phone: string;
  messages: readonly (Pick<Message, 'direction' | 'status' | 'sourceLanguage' | 'body'> & {
    translation?: { text: string; tokenUsage: number };
  })[];
}

/** In SQL: after the name of a column that holds an account's id. */
export const isDemoAccount = `IN (SELECT id FROM channel_accounts WHERE provider = 'demo')`;

/** Gives a new installation something to look at. Once there is any demo account, nothing more is created. */
export async function seedDemo(
  database: DatabaseTransaction,
  repository: Repository,
  config: { nodeEnv: string },
): Promise<{ created: boolean } & DemoRowCounts> {
  refuseDemoInProduction(config);
  const owner = demoOwner(config);
  const translator = await mockTranslator(repository, owner);
  await database.query(
    `UPDATE translation_preferences SET auto_translate = 1, provider_id = $1, updated_at = $2
     WHERE id = 'default' AND provider_id IS NULL`,
    [translator.id, dbTime(now())],
  );
  const present = await countDemoRows(database);
  if (present.accounts > 0) return { created: false, ...present };
  await createDemoData(repository, translator, owner);
  return { created: true, ...(await countDemoRows(database)) };
}

export function refuseDemoInProduction({ nodeEnv }: { nodeEnv: string }): void {
  if (nodeEnv === 'production') throw new Error('Demo seed is disabled in production');
}

/** The desktop shows its one user nothing but their own records. */
function demoOwner({ nodeEnv }: { nodeEnv: string }): string | null {
  if (process.env.WHATSAPP_STANDALONE === 'true') return 'u_admin';
  return nodeEnv === 'test' ? 'test-user' : null;
}

async function mockTranslator(repository: Repository, ownerUserId: string | null): Promise<AiProfile> {
  const existing = (await repository.aiProfilesOfAllOwners()).find(({ kind }) => kind === 'mock');
  if (existing) return existing;
  const name = '本机 Mock 翻译';
  return repository.createAiProfile({ name, kind: 'mock', model: 'mock-translate-v1', ownerUserId });
}

async function createDemoData(
  repository: Repository,
  translator: AiProfile,
  ownerUserId: string | null,
): Promise<void> {
  const createAccount = async ({ account }: typeof europe) => {
    const given = { ...account, provider: 'demo', riskAccepted: true, ownerUserId } as const;
    const { id } = await repository.createAccount(given);
    return repository.updateAccountStatus(id, 'connected', { phone: account.phone });
  };
  const european = await createAccount(europe);
  const latinAmerican = await createAccount(latinAmerica);

  const firstContact = await createChat(repository, translator, european, carmen);
  await createChat(repository, translator, european, oliver);
  await createChat(repository, translator, latinAmerican, diego);

  const createRule = ({ rule }: typeof europe, preferred: Account, fallback: Account) => {
    const accounts = { preferredAccountId: preferred.id, fallbackAccountId: fallback.id };
    return repository.createRoutingRule({ ...rule, ...accounts, enabled: true, ownerUserId });
  };
  await createRule(europe, european, latinAmerican);
  await createRule(latinAmerica, latinAmerican, european);
  await repository.createCrmContact(ownerUserId, firstContact.id);
}

async function createChat(
  repository: Repository,
  translator: AiProfile,
  { id: accountId }: Account,
  person: DemoPerson,
): Promise<Contact> {
  const { name: displayName, phone } = person;
  const address = `${phone.slice(1)}@s.whatsapp.net`;
  const contact = await repository.upsertContact({
    accountId,
    providerContactId: address,
    displayName,
    profileName: displayName,
    phone,
    source: 'demo',
  });
  const conversation = await repository.upsertConversation({
    accountId,
    contactId: contact.id,
    providerConversationId: address,
  });
  const firstName = displayName.split(' ')[0]?.toLowerCase();
  for (const [index, { translation, ...message }] of person.messages.entries()) {
    const { id } = await repository.createMessage({
      ...message,
      accountId,
      conversationId: conversation.id,
      providerMessageId: `demo-${firstName}-${index + 1}`,
    });
    if (!translation) continue;
    const pending = await repository.createPendingTranslation({
      messageId: id,
      sourceLanguage: message.sourceLanguage,
      targetLanguage: 'zh-CN',
      profileId: translator.id,
      model: translator.model,
      trigger: 'automatic',
    });
    await repository.completeTranslation(pending.id, translation.text, translation.tokenUsage);
  }
  return contact;
}

interface DemoRowCounts {
  accounts: number;
  contacts: number;
  conversations: number;
  messages: number;
  /** Also those that name an account of the user's own. */
  routingRules: number;
  crmContacts: number;
  /** Also those that the demo data did not bring. */
  mockProfiles: number;
}

export async function countDemoRows(database: DatabaseTransaction): Promise<DemoRowCounts> {
  const count = async (source: string) => {
    const { rows } = await database.query(`SELECT COUNT(*) AS total FROM ${source}`);
    return Number(rows[0]?.total);
  };
  return {
    accounts: await count(`channel_accounts WHERE provider = 'demo'`),
    contacts: await count(`contacts WHERE account_id ${isDemoAccount}`),
    conversations: await count(`conversations WHERE account_id ${isDemoAccount}`),
    messages: await count(`messages WHERE account_id ${isDemoAccount}`),
    routingRules: await count(
      `routing_rules WHERE preferred_account_id ${isDemoAccount} OR fallback_account_id ${isDemoAccount}`,
    ),
    crmContacts: await count(`crm_contacts WHERE source = 'demo'`),
    mockProfiles: await count(`ai_provider_profiles WHERE kind = 'mock'`),
  };
}
