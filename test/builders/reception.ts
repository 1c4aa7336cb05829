import { randomUUID } from 'node:crypto';
import { Router } from 'express';
import { onTestFinished } from 'vitest';
import { chatTime } from '../../server/db/chat-time.ts';
import type { Database } from '../../server/db/engine/database.ts';
import { knowledgeRepository } from '../../server/db/knowledge/knowledge-repository.ts';
import { receptionRepository } from '../../server/db/reception/reception-repository.ts';
import { receptionFeature } from '../../server/runtime/features/reception.ts';
import { ProductImageStore } from '../../server/services/products/product-image-store.ts';
import { emptyProduct, type ProductInput } from '../../shared/products/product.ts';
import type { ReceptionJob, ReceptionJobState } from '../../shared/reception/reception-records.ts';
import { defaultReception, type ReceptionInput } from '../../shared/reception/settings-schema.ts';
import type { Message } from '../../shared/types.ts';
import { GraphApi } from '../stand-ins/graph-api.ts';
import { ManualClock } from '../stand-ins/manual-clock.ts';
import type { startModelServer } from '../stand-ins/model-server.ts';
import { buildAccount } from './accounts.ts';
import { randomPhone } from './contacts.ts';
import { serve } from './loopback-server.ts';
import { buildMetaNumber, webhookServer } from './meta-channel.ts';
import { serveRoutes } from './route-server.ts';
import { serverRoutes } from './server-routes.ts';
import { storedChats, storedMessages } from './stored-chats.ts';

type Models = Awaited<ReturnType<typeof startModelServer>>;

/** Settings as they are sent: without what the server keeps of them. */
export function receptionSettings(given: Partial<ReceptionInput> = {}): ReceptionInput {
  const { revision: _, enabledAt: _at, ...settings } = defaultReception();
  return { ...settings, ...given };
}

/**
 * A server whose owner has AI reception switched on for one account and one customer. Its jobs go on only while the clock
 * passes.
 */
export async function openReception(
  database: Database,
  models: Models,
  {
    provider = 'demo',
    importsFolder,
    ...given
  }: Partial<ReceptionInput> & {
    provider?: 'demo' | 'meta';
    importsFolder?: string;
  } = {},
) {
  const graph = new GraphApi();
  const graphUrl = `http://127.0.0.1:${await graph.listen()}`;
  const server = await serverRoutes(database, {
    allowPrivateAiEndpoints: true,
    graphUrl,
    ...(importsFolder && { importsFolder }),
  });
  const { repository, channels, queue, encryption, workbench } = server;
  const clock = new ManualClock();
  const images = new ProductImageStore(importsFolder ?? '');
  const start = async () => {
    const feature = receptionFeature(server, knowledgeRepository(database), images, clock);
    await feature.start?.();
    return feature;
  };
  const feature = await start();
  channels.setProtection(queue);
  onTestFinished(async () => {
    await feature.stop?.();
    await queue.close();
    await feature.close?.();
    graph.close();
  });

  const number = provider === 'meta' ? await buildMetaNumber(database, graph) : undefined;
  const owner = number?.owner ?? randomUUID();
  const accountId =
    number?.accountId ?? (await buildAccount(database, { provider: 'demo', ownerUserId: owner })).id;
  await channels.connect(accountId);
  const model = await repository.createAiProfile({
    name: 'Ours',
    kind: 'openai',
    model: 'm-1',
    baseUrl: models.url,
    ownerUserId: owner,
    apiKeyCipher: encryption.encrypt(owner),
  });
  const routes = Router().use(feature.routes?.['/api/v1'] ?? [], server.routes);
  const { ask } = await serveRoutes(routes, owner);
  const settings = receptionSettings({
    enabled: true,
    providerId: model.id,
    accountIds: [accountId],
    companyInfo: 'We make lamps.',
    ...given,
  });
  const saveSettings = (changes: Partial<ReceptionInput> = {}) =>
    feature.reception.saveSettings(owner, { ...settings, ...changes });
  await saveSettings();

  const phone = randomPhone();
  const webhook = number && (await serve(webhookServer(server.meta))) + number.app.webhookPath;
  let written: Message | undefined;
  /** A customer writes, always the same one unless another number is given; gives the message. */
  async function write(body: string, { from = phone, type = 'text' } = {}): Promise<Message> {
    if (!webhook) {
      written = await server.demo.simulateInbound({ accountId, phone: from, displayName: 'Maria', body });
      return written;
    }
    const id = `w-${randomUUID()}`;
    const timestamp = String(Math.floor(chatTime() / 1000));
    const content = { body, id: 'm', caption: body, emoji: body };
    const message = { id, from: from.slice(1), timestamp, type, [type]: content };
    await graph.deliver(webhook, graph.report({ messages: [message] }));
    written = (await repository.findMessageByIdempotency(accountId, id)) as Message;
    return written;
  }
  const conversation = async () => {
    const [chat] = await storedChats(repository, accountId);
    if (!chat) throw new Error('Nobody has written yet');
    return chat;
  };
  const messages = async () => storedMessages(repository, (await conversation()).id);
  const store = receptionRepository(database);
  const jobs = () => store.jobs(owner);
  /** Lets time pass until the job that answers what was written last has come to one of these states; gives it. */
  async function until(...states: ReceptionJobState[]) {
    let job: ReceptionJob | undefined;
    const isThere = (found: ReceptionJob | undefined) =>
      found !== undefined && states.includes(found.status) && found.messageIds.includes(written?.id ?? '');
    await clock
      .until(async () => {
        [job] = await jobs();
        return isThere(job);
      }, 60_000)
      .catch(() => {});
    if (!job || !isThere(job)) throw new Error(`The last job is ${JSON.stringify(job)}`);
    return job;
  }
  const state = async () => feature.reception.state(owner, (await conversation()).id);
  const sent = async () =>
    (await messages()).filter(({ direction, status }) => direction === 'outbound' && status !== 'failed');
  const addProduct = (product: Partial<ProductInput>) =>
    workbench.createProduct(owner, { ...emptyProduct, name: 'Lamp', status: 'active', ...product });
  return {
    ...server,
    owner,
    accountId,
    graph,
    clock,
    ask,
    settings,
    saveSettings,
    store,
    start,
    feature,
    reception: feature.reception,
    write,
    conversation,
    messages,
    jobs,
    until,
    state,
    sent,
    addProduct,
    approve: (id: string, read?: { reply: string }) => ask('POST', `/reception/jobs/${id}/approve`, read),
  };
}
