import { randomUUID } from 'node:crypto';
import { pino } from 'pino';
import { channelAccounts } from '../../server/db/accounts/channel-accounts.ts';
import type { Database } from '../../server/db/engine/database.ts';
import { Repository } from '../../server/db/repository.ts';
import type { ChannelProvider } from '../../server/providers/channel-provider.ts';
import { ProviderManager } from '../../server/providers/provider-manager.ts';
import { OperationSettingsStore } from '../../server/services/operations/operation-settings-store.ts';
import type { SendingNeeds } from '../../server/services/sending/queue-state.ts';
import { SendProtection } from '../../server/services/sending/send-protection.ts';
import type { RealtimeEventType } from '../../shared/realtime-event.ts';
import type { Conversation } from '../../shared/types.ts';
import { ChannelStandIn } from '../stand-ins/channel.ts';
import { buildAccount } from './accounts.ts';
import { buildContact } from './contacts.ts';
import { buildConversation } from './conversations.ts';

type Options = Partial<SendingNeeds> & {
  at?: ConstructorParameters<typeof ChannelStandIn>[1];
  /** The channel of all accounts, if it is to be a real one. */
  provider?: ChannelProvider;
};

/** The send queue with its way to a channel, as after the start of the server. Without a file and without pauses. */
export async function startSendQueue(database: Database, { at, provider, ...needs }: Options = {}) {
  const repository = new Repository(database);
  const events: { type: RealtimeEventType; accountId: string | null; data: unknown }[] = [];
  const publish: SendingNeeds['publish'] = (type, accountId, data) => events.push({ type, accountId, data });
  const queue = new SendProtection({
    repository,
    publish,
    settings: new OperationSettingsStore(undefined),
    logger: pino({ enabled: false }),
    path: undefined,
    delayMs: 0,
    ...needs,
  });
  await queue.load();
  const channel = provider ?? new ChannelStandIn({ repository, publish }, at);
  const channels = new ProviderManager({
    repository,
    providers: { demo: channel, whatsapp_web: channel, meta: channel },
    demoProviderEnabled: true,
    officialOnly: false,
  });
  channels.setProtection(queue);
  return { queue, channels, repository, events };
}

/** A chat on a connected account, which is a new one unless given. */
export async function buildOpenChat(database: Database, accountId?: string): Promise<Conversation> {
  const account = accountId ? { id: accountId } : await buildAccount(database, { provider: 'demo' });
  await channelAccounts.updateAccountStatus(database, account.id, 'connected');
  return buildConversation(database, await buildContact(database, { accountId: account.id }));
}

/** A text for the chat, under an id of its own unless one is given. */
export function textFor(
  { id, accountId }: Conversation,
  body = 'Hello',
  clientMessageId = randomUUID() as string,
) {
  return { accountId, conversationId: id, clientMessageId, body };
}
