import { languageOfMessage } from '../../../shared/translation/detect-language.ts';
import { type Account, isE164PhoneNumber, type Message, type MessageStatus } from '../../../shared/types.ts';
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
  contacts?: { wa_id?: string; profile?: { name?: string } }[];
  messages?: MetaMessage[];
  statuses?: MetaStatus[];
}

interface MetaStatus {
  /** That of the sent message. */
  id?: string;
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
 * Whether the account is offline without anybody's wish, as when its token ran out: customers go on writing, and Meta brings
 * nothing twice. What they write to a number that another account has by now is there.
 */
async function wasLeftOpen({ needs }: MetaChannel, account: Account): Promise<boolean> {
  const { status, phone } = account;
  if (status !== 'credential_invalid' && status !== 'degraded') return false;
  return phone !== null && !(await takenNumber(needs.repository, account, phone));
}

function processInboundMessages(
  channel: MetaChannel,
  account: Account,
  { messages = [], contacts = [] }: MetaChange,
): Promise<void> {
  return forEach(messages, (message) => {
    const sender = contacts.find(({ wa_id }) => wa_id === message.from);
    // Two deliveries can bring the same message at once.
    return channel.inbound.run(account.id, () =>
      storeMessage(channel, account, message, sender?.profile?.name),
    );
  });
}

async function storeMessage(
  { needs }: MetaChannel,
  account: Account,
  message: MetaMessage,
  profileName: string | undefined,
): Promise<void> {
  const { id, from, timestamp } = message;
  const phone = `+${from}`;
  if (!id || !from || !isE164PhoneNumber(phone)) return;
  if (await needs.repository.findMessageByIdempotency(account.id, id)) return;
  const content = inboundMessageContent(message);
  await receiveMessage(
    needs,
    account,
    { providerContactId: from, profileName, phone },
    {
      ...content,
      providerMessageId: id,
      sourceLanguage: content.messageType === 'text' ? languageOfMessage(content) : null,
      occurredAt: noteWrittenAt(instantOf(timestamp)),
    },
  );
}

function processStatuses(
  channel: MetaChannel,
  { id: accountId }: Account,
  { statuses = [] }: MetaChange,
): Promise<void> {
  return forEach(statuses, async ({ id, status, timestamp }) => {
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
