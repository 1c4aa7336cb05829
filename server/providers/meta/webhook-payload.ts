import { isHiddenAddress, phoneOfAddress } from '../../../shared/contacts/chat-address.ts';
import { languageOfMessage } from '../../../shared/translation/detect-language.ts';
import type { Account, Message, MessageStatus } from '../../../shared/types.ts';
import { noteWrittenAt } from '../../db/chat-time.ts';
import { receiveMessage } from '../receive-message.ts';
import { noteReport } from '../send-outcome.ts';
import { takenNumber } from '../taken-number.ts';
import { isOpen, type MetaChannel } from './channel.ts';
import { inboundMessageContent, type MetaMessage } from './webhook-messages.ts';

/** What we read of a delivery. */
export interface MetaPayload {
  object?: string;
  entry?: {
    /** The business account. */
    id?: string;
    changes?: { field?: string; value?: MetaChange }[];
  }[];
}

interface MetaChange {
  metadata?: { phone_number_id?: string };
  contacts?: MetaSender[];
  messages?: MetaMessage[];
  statuses?: MetaStatus[];
}

/** The number is left out, or empty, when its owner hides it. */
interface MetaSender {
  wa_id?: string;
  user_id?: string;
  profile?: { name?: string; username?: string };
}

interface MetaStatus {
  /** That of the sent message. */
  id?: string;
  /** To whom it went, by number and by hidden address. */
  recipient_id?: string;
  recipient_user_id?: string;
  status?: string;
  timestamp?: string;
}

const knownStatuses = new Map<string | undefined, MessageStatus>([
  ['sent', 'accepted'],
  ['delivered', 'delivered'],
  ['read', 'read'],
  ['failed', 'failed'],
]);

/** Handles all of a delivery, whatever fails in between. */
export async function processWebhookPayload(
  channel: MetaChannel,
  payload: MetaPayload | null,
  appConfigId: string,
): Promise<void> {
  if (payload?.object !== 'whatsapp_business_account') return;
  const entries = payload.entry ?? [];
  const changes = entries.flatMap(({ id, changes = [] }) =>
    changes.map((change) => ({ wabaId: id, ...change })),
  );
  await forEach(changes, async ({ wabaId, field, value }) => {
    const phoneNumberId = value?.metadata?.phone_number_id;
    if (field === 'messages' && phoneNumberId) {
      await processChange(channel, value, { appConfigId, wabaId, phoneNumberId });
    }
  });
}

async function processChange(
  channel: MetaChannel,
  change: MetaChange,
  source: { appConfigId: string; wabaId: string | undefined; phoneNumberId: string },
): Promise<void> {
  const { repository } = channel.needs;
  const { appConfigId, wabaId, phoneNumberId } = source;
  const credential = await repository.getMetaCredentialByPhoneNumberId(phoneNumberId);
  if (credential?.appConfigId !== appConfigId || (wabaId && wabaId !== credential.wabaId)) {
    await repository.audit('meta.webhook.orphan', 'meta_app', appConfigId, 'ignored', { phoneNumberId });
    return;
  }
  const { accountId } = credential;
  await repository.touchMetaWebhook(accountId);
  const account = await channel.account(accountId);
  if (isOpen(account, credential) || (await wasLeftOpen(channel, account))) {
    const steps = [processInboundMessages, processStatuses];
    return forEach(steps, (step) => step(channel, account, change));
  }
  await processStatuses(channel, account, change);
  const inboundMessages = change.messages?.length ?? 0;
  await repository.audit('meta.webhook.paused', 'account', accountId, 'ignored', { inboundMessages });
}

/**
 * Whether the account was online, and nobody has logged it out: its token ran out, or a new one is not verified yet. Customers
 * go on writing, and Meta brings nothing twice. What they write to a number that another account has by now is there.
 */
async function wasLeftOpen({ needs }: MetaChannel, account: Account): Promise<boolean> {
  const { status, phone, lastConnectedAt } = account;
  if (status === 'logged_out' || !lastConnectedAt || !phone) return false;
  return !(await takenNumber(needs.repository, account, phone));
}

function processInboundMessages(
  channel: MetaChannel,
  account: Account,
  { messages = [], contacts = [] }: MetaChange,
): Promise<void> {
  return forEach(messages, (message) => {
    const { from, from_user_id: userId } = message;
    const sender = contacts.find(({ wa_id, user_id }) => (from ? wa_id === from : user_id === userId));
    // Two deliveries can bring the same message at once.
    return channel.inbound.run(account.id, () =>
      storeMessage(channel, account, message, sender?.profile?.name || sender?.profile?.username),
    );
  });
}

async function storeMessage(
  { needs }: MetaChannel,
  account: Account,
  message: MetaMessage,
  profileName: string | undefined,
): Promise<void> {
  const { id, timestamp, system } = message;
  const { repository } = needs;
  if (!id) return;
  if (system) await followNewId(needs, account.id, system);
  if (system?.type === 'user_changed_user_id') return;
  // What the system tells names the old number beside the new id.
  const address = system?.user_id
    ? message.from || system.user_id
    : await addressOf(needs, account.id, message.from, message.from_user_id);
  if (!address || (await repository.findMessageByIdempotency(account.id, id))) return;
  const content = inboundMessageContent(message);
  await receiveMessage(
    needs,
    account,
    { providerContactId: address, profileName, phone: phoneOfAddress(address) || null },
    {
      ...content,
      providerMessageId: id,
      sourceLanguage: content.messageType === 'text' ? languageOfMessage(content) : null,
      occurredAt: noteWrittenAt(instantOf(timestamp)),
    },
  );
}

/** Who changes their number gets another id with it. Without the new number they can be written to by that id alone. */
async function followNewId(
  { repository }: MetaChannel['needs'],
  accountId: string,
  { type, previous_user_id: earlier, user_id: present }: NonNullable<MetaMessage['system']>,
): Promise<void> {
  if (!earlier || !present) return;
  const isUntold = type === 'user_changed_user_id';
  const address = isUntold ? await repository.findOpenAddress(accountId, earlier) : earlier;
  await repository.replaceHiddenAddress(accountId, address, present);
}

/** Where somebody is found and answered: by number, unless Meta has never told it. */
async function addressOf(
  { repository, publish }: MetaChannel['needs'],
  accountId: string,
  number: string | undefined,
  userId: string | undefined,
): Promise<string | undefined> {
  const phone = phoneOfAddress(number ?? '');
  if (!userId || !isHiddenAddress(userId)) return phone ? number : undefined;
  if (!phone) return repository.findOpenAddress(accountId, userId);
  // Who was two contacts may be one now.
  if (await repository.noteNumberBehind(accountId, userId, phone)) {
    publish('contact.upserted', accountId, { imported: true });
  }
  return number;
}

function processStatuses(
  channel: MetaChannel,
  { id: accountId }: Account,
  { statuses = [] }: MetaChange,
): Promise<void> {
  return forEach(statuses, async ({ id, status, timestamp, recipient_id, recipient_user_id }) => {
    // Who was written to by number may answer without it.
    await channel.inbound.run(accountId, () =>
      addressOf(channel.needs, accountId, recipient_id, recipient_user_id),
    );
    const known = knownStatuses.get(status);
    const sent = id && known ? await findSentMessage(channel, accountId, id) : null;
    if (!sent || !known) return;
    await noteReport(channel.needs, sent, known, { providerOccurredAt: instantOf(timestamp) });
  });
}

/** Meta can report on a message before its own answer to the send has been recorded. */
async function findSentMessage(
  { needs: { repository }, pendingSends }: MetaChannel,
  accountId: string,
  providerMessageId: string,
): Promise<Message | null> {
  const sends = [...pendingSends].filter(([key]) => key.startsWith(`${accountId}:`)).map(([, send]) => send);
  const find = () => repository.findMessageByIdempotency(accountId, providerMessageId);
  const message = await find();
  if (message || sends.length === 0) return message;
  await Promise.allSettled(sends);
  return find();
}

/** The time of a webhook, which is given in seconds. */
function instantOf(timestamp: string | undefined): string | null {
  const time = new Date(Number(timestamp) * 1000);
  return time.getTime() > 0 ? time.toISOString() : null;
}

/** Handles one after the other, and fails with the first error only when all have had their turn. */
async function forEach<Item>(items: Item[], handle: (item: Item) => Promise<void>): Promise<void> {
  const failures: unknown[] = [];
  for (const item of items) {
    try {
      await handle(item);
    } catch (error) {
      failures.push(error);
    }
  }
  if (failures.length > 0) throw failures[0];
}
