import { expect, onTestFinished, test } from 'vitest';
import type { Message } from '../../../shared/types.ts';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { serve } from '../../../test/builders/loopback-server.ts';
import { buildMessage } from '../../../test/builders/messages.ts';
import {
  buildMetaChannel,
  buildMetaChat,
  startMeta,
  verifyToken,
  webhookServer,
} from '../../../test/builders/meta-channel.ts';
import { textFor } from '../../../test/builders/send-queue.ts';
import { storedChats, storedMessages } from '../../../test/builders/stored-chats.ts';
import { sharedDatabase, testDatabase } from '../../../test/engines/test-database.ts';
import { ManualClock } from '../../../test/stand-ins/manual-clock.ts';
import { Repository } from '../../db/repository.ts';

const database = await testDatabase();
const customer = '4915112345678';

async function start(given?: Parameters<typeof startMeta>[1]) {
  const started = await startMeta(database, given);
  const { graph, meta, app, accountId, repository, events } = started;
  await meta.connect(accountId);
  events.length = 0;
  const url = (await serve(webhookServer(meta))) + app.webhookPath;
  const deliver = (value: object) => graph.deliver(url, graph.report(value));
  /** What is kept of the deliveries. */
  const kept = async () => {
    const { rows } = await database.query(
      `SELECT status, attempts, last_error FROM meta_webhook_events WHERE app_config_id = $1 ORDER BY received_at`,
      [app.id],
    );
    return rows;
  };
  const messages = async () => {
    const chats = await storedChats(repository, accountId);
    return (await Promise.all(chats.map(({ id }) => storedMessages(repository, id)))).flat();
  };
  return { ...started, url, deliver, kept, messages };
}

function text(id: string, body: unknown = 'Hola, ¿precio?') {
  return { id, from: customer, timestamp: '1767225600', type: 'text', text: { body } };
}

const received = { status: 200, text: 'EVENT_RECEIVED' };

test('what a customer writes is stored with its time, and told to all who wait for it', async () => {
  const heard: string[] = [];
  const { deliver, kept, messages, events, repository, owner, accountId, credential } = await start({
    translateIncoming: () => Promise.reject(new Error('No model')),
    onInbound: ({ body }) => heard.push(body),
  });
  await repository.updateTranslationPreference({ crmAutoCreate: true }, owner);
  const contacts = [{ wa_id: customer, profile: { name: 'María' } }];
  const others = [
    { ...text('w2'), from: '12' },
    { ...text('w3'), id: undefined },
  ];
  expect(await deliver({ contacts, messages: [text('w1'), ...others, text('w1')] })).toEqual(received);

  expect(await messages()).toMatchObject([
    {
      direction: 'inbound',
      status: 'delivered',
      providerMessageId: 'w1',
      sourceLanguage: 'es',
      occurredAt: '2026-01-01T00:00:00.000Z',
    },
  ]);
  const contact = { displayName: 'María', phone: `+${customer}`, source: 'meta', origin: 'inbound_message' };
  expect(await repository.contactsOfAnyOwner(accountId)).toMatchObject([contact]);
  const stored = ['contact.upserted', 'conversation.upserted', 'message.received', 'message.live'];
  expect(events.map(({ type }) => type)).toEqual([...stored, 'crm.contact.created', 'provider.event.failed']);
  expect(heard).toEqual(['Hola, ¿precio?']);
  expect(await kept()).toEqual([{ status: 'processed', attempts: 1, last_error: null }]);
  expect((await credential())?.lastWebhookAt).not.toBeNull();
});

test('Meta finds our address with the token that the user chose', async () => {
  const { url } = await start();
  const right = { 'hub.mode': 'subscribe', 'hub.verify_token': verifyToken, 'hub.challenge': '<1158>' };
  const ask = async (address: string, query: Record<string, string>, more = '') => {
    const response = await fetch(`${address}?${new URLSearchParams(query)}${more}`);
    return [response.status, response.headers.get('content-type'), await response.text()];
  };
  const type = 'text/plain; charset=utf-8';
  expect(await ask(url, right)).toEqual([200, type, '<1158>']);
  for (const [address, query, more] of [
    [`${url}x`, right, ''],
    [url, { ...right, 'hub.mode': 'unsubscribe' }, ''],
    [url, { ...right, 'hub.verify_token': 'a guess' }, ''],
    [url, { ...right, 'hub.challenge': '' }, ''],
    [url, right, '&hub.verify_token=again'],
  ] as const) {
    expect(await ask(address, query, more)).toEqual([403, type, 'Verification failed']);
  }
});

test('a delivery that Meta has not signed, or that is none, leaves no row', async () => {
  const { graph, url, kept } = await start();
  const payload = JSON.stringify(graph.report({ messages: [text('w1')] }));
  const signature = graph.sign(payload);
  const signed = (value: string) => ({ 'x-hub-signature-256': value });
  const tooLarge = JSON.stringify('x'.repeat(2 * 1024 * 1024));
  for (const [address, body, headers, status, code] of [
    [`${url}x`, payload, {}, 404, 'META_WEBHOOK_NOT_FOUND'],
    [url, payload, signed(''), 401, 'META_WEBHOOK_SIGNATURE_INVALID'],
    [url, payload, signed(signature.replace('sha256=', '')), 401, 'META_WEBHOOK_SIGNATURE_INVALID'],
    [url, payload, signed(graph.sign(`${payload} `)), 401, 'META_WEBHOOK_SIGNATURE_INVALID'],
    [url, payload, signed(`sha256=${'é'.repeat(64)}`), 401, 'META_WEBHOOK_SIGNATURE_INVALID'],
    [url, '{', {}, 400, 'META_WEBHOOK_INVALID_JSON'],
    [url, payload, { 'content-type': 'text/plain' }, 400, 'META_WEBHOOK_RAW_BODY_REQUIRED'],
    [url, tooLarge, {}, 413, 'MEDIA_TOO_LARGE'],
  ] as const) {
    const answer = await graph.deliver(address, body, headers);
    expect([answer.status, JSON.parse(answer.text).code]).toEqual([status, code]);
  }
  expect(await kept()).toEqual([]);

  const upperCase = signature.replace(/=.*/, (digits) => digits.toUpperCase());
  expect(await graph.deliver(url, payload, signed(upperCase))).toEqual(received);
});

test('a report on a message can come before the message is known to have left', async () => {
  const { graph, meta, accountId, repository, deliver, kept, events } = await start();
  const chat = await buildMetaChat(database, accountId, `+${customer}`);
  await buildMessage(database, chat);
  const report = { statuses: [{ id: 'out1', status: 'failed', timestamp: '1767225600' }] };
  let reporting: Promise<unknown> | undefined;
  graph.answer = async ({ resource }) => {
    if (!resource.endsWith('/messages')) return undefined;
    reporting = deliver(report);
    await expect.poll(kept).toMatchObject([{ status: 'processing' }]);
    // Meta gets impatient, and is told that we have it.
    expect(await deliver(report)).toEqual(received);
    return { body: { messages: [{ id: 'out1' }] } };
  };
  const sent = await meta.sendMessage(textFor(chat));
  expect(sent.status).toBe('accepted');
  expect(await reporting).toEqual(received);
  expect(await repository.messageOfAnyOwner(sent.id)).toMatchObject({ status: 'failed' });
  expect(events.at(-1)).toMatchObject({
    type: 'message.status.changed',
    data: { id: sent.id, status: 'failed', providerOccurredAt: '2026-01-01T00:00:00.000Z' },
  });
  expect(await kept()).toMatchObject([{ status: 'processed', attempts: 1 }]);
});

test('one message that cannot be stored keeps no other from the chat, and is tried eight times', async () => {
  const { graph, url, accountId, repository, kept, messages } = await start();
  const chat = await buildMetaChat(database, accountId, `+${customer}`);
  const { id } = await repository.createMessage({
    accountId,
    conversationId: chat.id,
    providerMessageId: 'out1',
    direction: 'outbound',
    body: 'Hello',
    status: 'accepted',
  });
  const report = graph.report({
    messages: [text('w1', 42), text('w2')],
    statuses: [{ id: 'out1', status: 'read' }],
  });
  const answers: number[] = [];
  for (let attempt = 0; attempt < 9; attempt++) answers.push((await graph.deliver(url, report)).status);
  expect(answers).toEqual([...Array(8).fill(500), 200]);
  expect(await kept()).toEqual([
    { status: 'failed', attempts: 8, last_error: expect.stringContaining('trim') },
  ]);
  expect((await messages()).map(({ providerMessageId }) => providerMessageId).sort()).toEqual(['out1', 'w2']);
  expect(await repository.messageOfAnyOwner(id)).toMatchObject({ status: 'read' });
});

test.each([
  ['at once', true],
  ['once another server has had its time for it', false],
])(
  'a delivery that a crash left half done is finished %s, though Meta was told that we have it',
  async (_when, isAlone) => {
    // The first process stores the message and gets no further.
    const dying = Object.assign(new Repository(database), {
      markMetaWebhookEventProcessed: () => new Promise<void>(() => {}),
    });
    const { graph, graphPort, app, deliver, kept, messages } = await start({ repository: dying });
    const delivery = { messages: [text('w1'), text('w2')] };
    deliver(delivery).catch(() => {});
    await expect.poll(messages).toHaveLength(2);

    const clock = new ManualClock();
    const { meta, events } = buildMetaChannel(database, graphPort, { clock });
    onTestFinished(() => meta.shutdown());
    await database.query(
      `DELETE FROM messages WHERE provider_message_id = 'w2' AND account_id IN
    (SELECT account_id FROM meta_account_credentials WHERE app_config_id = $1)`,
      [app.id],
    );
    const processed = isAlone ? 1 : 0;
    expect(await meta.recoverPendingWebhookEvents({ isAlone })).toEqual({ processed, failed: 0 });
    const url = (await serve(webhookServer(meta))) + app.webhookPath;
    expect(await graph.deliver(url, graph.report(delivery))).toEqual(received);
    if (!isAlone) {
      expect(await kept()).toMatchObject([{ status: 'processing', attempts: 1 }]);
      await clock.pass(5 * 60_000);
    }
    await expect.poll(kept).toMatchObject([{ status: 'processed', attempts: 2 }]);
    expect(await messages()).toHaveLength(2);
    expect(events.filter(({ type }) => type === 'message.live')).toHaveLength(1);
  },
);

test('two servers that get the same deliveries at once store each message once', async () => {
  const { graph, graphPort, app, url, kept, messages, events } = await start();
  const other = buildMetaChannel(await sharedDatabase(database), graphPort);
  onTestFinished(() => other.meta.shutdown());
  const otherUrl = (await serve(webhookServer(other.meta))) + app.webhookPath;
  const deliveries = Array.from({ length: 10 }, (_, index) =>
    graph.report({ messages: [text(`w${index}`)] }),
  );
  const answers = await Promise.all(
    deliveries.flatMap((delivery) => [url, otherUrl].map((address) => graph.deliver(address, delivery))),
  );
  expect(answers).toEqual(Array(20).fill(received));
  expect(await messages()).toHaveLength(10);
  expect(await kept()).toEqual(Array(10).fill({ status: 'processed', attempts: 1, last_error: null }));
  const live = [...events, ...other.events].filter(({ type }) => type === 'message.live');
  expect(new Set(live.map(({ data }) => (data as Message).providerMessageId)).size).toBe(live.length);
  expect(live).toHaveLength(10);
});

test('a number whose token ran out goes on taking messages, unless another account has it now', async () => {
  const { graph, meta, account, accountId, repository, deliver, messages, configure, url } = await start();
  const chatted = async () => (await messages()).map(({ providerMessageId }) => providerMessageId);
  for (const [status, shown, id] of [
    [401, 'credential_invalid', 'w1'],
    [400, 'degraded', 'w2'],
  ] as const) {
    graph.answer = () => ({ status });
    await expect(meta.connect(accountId)).rejects.toMatchObject({ message: expect.stringContaining('HTTP') });
    expect(await account()).toMatchObject({ status: shown });
    expect(await deliver({ messages: [text(id)] })).toEqual(received);
  }
  // The new one is saved, and not verified yet.
  await configure();
  expect(await account()).toMatchObject({ status: 'unconfigured' });
  await deliver({ messages: [text('w3')] });
  const taken = ['w1', 'w2', 'w3'];
  expect(await chatted()).toEqual(taken);
  const phone = (await account())?.phone;
  const { id } = await buildAccount(database, { provider: 'whatsapp_web', phone });
  await repository.updateAccountStatus(id, 'connected');
  await deliver({ messages: [text('w4')] });
  expect(await chatted()).toEqual(taken);

  await repository.updateAccountStatus(id, 'logged_out');
  await configure({ phoneNumberId: '4711' });
  await graph.deliver(url, graph.report({ messages: [text('w5')] }, { phoneNumberId: '4711' }));
  expect(await chatted()).toEqual(taken);
});

test('messages are taken while an account connects, and left alone while it is paused', async () => {
  const { graph, url, meta, accountId, app, repository, deliver, messages } = await start();
  await repository.updateAccountStatus(accountId, 'connecting');
  await deliver({ messages: [text('w1')] });
  expect(await messages()).toHaveLength(1);
  await meta.disconnect(accountId);
  const [{ conversationId } = { conversationId: '' }] = await messages();
  const { id } = await repository.createMessage({
    accountId,
    conversationId,
    providerMessageId: 'out1',
    direction: 'outbound',
    body: 'Hello',
    status: 'accepted',
  });
  await deliver({ messages: [text('w2'), text('w3')], statuses: [{ id: 'out1', status: 'delivered' }] });
  expect(await messages()).toHaveLength(2);
  expect(await repository.messageOfAnyOwner(id)).toMatchObject({ status: 'delivered' });

  for (const ids of [{ phoneNumberId: '1' }, { wabaId: '1' }]) {
    expect(await graph.deliver(url, graph.report({ messages: [text('w4')] }, ids))).toEqual(received);
  }
  expect(await graph.deliver(url, { object: 'page' })).toEqual(received);
  const { rows } = await database.query<{ action: string; details_json: string }>(
    `SELECT action, details_json FROM audit_logs WHERE action LIKE 'meta.webhook.%' AND target_id IN ($1, $2)`,
    [accountId, app.id],
  );
  const audits = rows.map(({ action, details_json }) => [action, JSON.parse(details_json)]);
  expect(audits).toHaveLength(3);
  expect(audits).toContainEqual(['meta.webhook.paused', { inboundMessages: 2 }]);
  expect(audits).toContainEqual(['meta.webhook.orphan', { phoneNumberId: '1' }]);
  expect(audits).toContainEqual(['meta.webhook.orphan', { phoneNumberId: graph.phoneNumberId }]);
});
