import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { proto } from 'baileys';
import { describe, expect, test, vi } from 'vitest';
import type { Contact, Message } from '../../../shared/types.ts';
import { buildContact } from '../../../test/builders/contacts.ts';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { soon, startWhatsApp } from '../../../test/builders/linked-whatsapp.ts';
import { startSendQueue } from '../../../test/builders/send-queue.ts';
import { storedMessages } from '../../../test/builders/stored-chats.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { node } from '../../../test/stand-ins/whatsapp/stanza.ts';
import { ensureImportedContact, storeImportedMessages } from '../../db/history/history-import-rows.ts';
import { type WhatsAppSocket, whatsAppLibrary } from './library.ts';

const { RECENT } = proto.HistorySync.HistorySyncType;
const ANA = '5511987654321@s.whatsapp.net';

describe('messages of a linked number', async () => {
  const database = await testDatabase();
  const whatsApp = await startWhatsApp(database);
  const { server, repository, events } = whatsApp;
  server.addPhone('5511987654321', '111222333444');
  const { whatsAppWeb, media, ...rest } = whatsApp.start();
  const account = await whatsApp.link({ whatsAppWeb, media, ...rest });
  const find = (id: string) => repository.findMessageByIdempotency(account.id, id);
  const eventsOf = (id: string) =>
    events.flatMap(({ type, data }) => ((data as Message)?.providerMessageId === id ? [type] : []));
  const chat = await buildConversation(
    database,
    await buildContact(database, { accountId: account.id, phone: '+5511987654321', displayName: 'Ana' }),
  );
  const target = () => ({
    accountId: account.id,
    conversationId: chat.id,
    clientMessageId: randomUUID() as string,
  });

  test('a message is stored once, however often it arrives', async () => {
    server.message(ANA, 'ONCE', { conversation: 'olá' });
    await soon(async () => (await find('ONCE'))?.body).toBe('olá');
    server.device.drop();
    server.message(ANA, 'ONCE', { conversation: 'olá' });
    const messageTimestamp = 1_767_225_600;
    const message = {
      key: { id: 'ONCE', remoteJid: ANA, fromMe: false },
      messageTimestamp,
      message: { conversation: 'olá' },
    };
    await soon(() => whatsAppWeb.connectionInfo(account.id)?.retryAt).toBeDefined();
    await whatsAppWeb.restart(account.id);
    await soon(() => whatsAppWeb.activeConnectionCount()).toBe(1);
    server.device.history({
      syncType: RECENT,
      progress: 100,
      conversations: [
        {
          id: ANA,
          // The newest first.
          messages: ['ONCE', 'LATER', 'EARLIER'].map((id) => ({
            message: { ...message, key: { ...message.key, id }, message: { conversation: id } },
          })),
        },
      ],
    });
    await soon(async () => (await find('EARLIER'))?.occurredAt).toBe('2026-01-01T00:00:00.000Z');
    expect(eventsOf('ONCE')).toEqual(['message.received', 'message.live']);
    expect(eventsOf('EARLIER')).toEqual(['message.received']);
    const bodies = async () => (await storedMessages(repository, chat.id)).map(({ body }) => body);
    await soon(bodies).toEqual(['EARLIER', 'LATER', 'olá']);
  });

  test('who writes for the first time is a new lead, whatever WhatsApp tells of the name', async () => {
    const phones = Array.from({ length: 5 }, (_, index) => `+551190000011${index}`);
    const inGroup = '+5511900000120';
    const address = (phone: string) => `${phone.slice(1)}@s.whatsapp.net`;
    const group = { from: '120363012345678901@g.us', participant: address(inGroup), id: 'IN A GROUP' };
    const text = proto.Message.encode({ conversation: 'oi' }).finish();
    const attrs = { ...group, type: 'text', t: '1', notify: 'Rui' };
    server.device.send(node('message', attrs, [node('plaintext', {}, text)]));
    for (const phone of phones) server.message(address(phone), `FIRST ${phone}`, { conversation: 'Price?' });
    // The names come beside the messages.
    const named = () =>
      events.flatMap(({ type, data }) => (type === 'contact.upserted' ? (data as Contact).phone : []));
    await soon(named).toEqual(expect.arrayContaining([...phones, inGroup]));
    const { rows } = await database.query<{ phone_e164: string; created_source: string }>(
      `SELECT phone_e164, created_source FROM customers WHERE phone_e164 LIKE '+55119000001%' ORDER BY phone_e164`,
    );
    expect(rows.map((row) => Object.values(row))).toEqual([
      ...phones.map((phone) => [phone, 'chat']),
      [inGroup, 'history_sync'],
    ]);
  });

  test('sends, and says of what WhatsApp refuses that it failed, in the chat and in the queue', async () => {
    const sent = await whatsAppWeb.sendMessage({ ...target(), body: 'Price: 12.50' });
    await soon(() => server.received.length).toBe(1);
    server.device.receipt(sent.providerMessageId ?? '', ANA, 'read');
    await soon(async () => (await repository.messageOfAnyOwner(sent.id))?.status).toBe('read');

    const { queue, channels } = await startSendQueue(database, { provider: whatsAppWeb });
    const owner = account.ownerUserId ?? '';
    server.refuseWith = '475';
    const texts = Array.from({ length: 6 }, () => ({ ...target(), body: 'Price: 12.00' }));
    const answers = await Promise.allSettled(texts.map((text) => channels.sendMessage(text)));
    server.refuseWith = undefined;
    expect(answers.map((answer) => answer.status === 'rejected' && answer.reason.code)).toEqual(
      texts.map(() => 'SEND_FAILED'),
    );
    const states = async () => [
      ...(await storedMessages(repository, chat.id)).slice(-6).map(({ status }) => status),
      ...(await queue.status(owner)).failed.map(({ state }) => state),
    ];
    await soon(states).toEqual(Array(12).fill('failed'));
    const [refused] = (await queue.status(owner)).failed;
    await queue.retry(owner, refused?.id ?? '');
    await soon(async () => (await repository.messageOfAnyOwner(refused?.messageId ?? ''))?.status).toBe(
      'accepted',
    );
    await queue.close();
  });

  test('messages that waited while a reply left are read, and so are those after them', async () => {
    const write = (id: string) => server.sealedMessage(ANA, id, { conversation: id });
    const reply = async (body: string) => {
      const count = server.received.length;
      await whatsAppWeb.sendMessage({ ...target(), body });
      await soon(() => server.received.length).toBe(count + 1);
    };
    await write('QUESTION');
    await soon(async () => (await find('QUESTION'))?.body).toBe('QUESTION');
    await reply('Yes');
    server.isHolding = true;
    await write('WAITING');
    await whatsAppWeb.restart(account.id);
    await soon(() => whatsAppWeb.activeConnectionCount()).toBe(1);
    await reply('One moment');
    await write('NEXT');
    server.isHolding = false;
    server.backlog.handOutAll();
    await soon(async () => (await find('NEXT'))?.body).toBe('NEXT');
    expect(server.unread).toEqual([]);
  });

  test('the first messages of a customer cross ours, and all are read', async () => {
    const bob = '5511912345678@s.whatsapp.net';
    server.addPhone('5511912345678', '555666777888');
    const { accountId } = chat;
    const contact = await buildContact(database, { accountId, phone: '+5511912345678' });
    const { id: conversationId } = await buildConversation(database, contact);
    const query = database.query.bind(database);
    const [isEncrypted, mayLeave] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
    const leaving = vi.spyOn(database, 'query').mockImplementation(async (text, params) => {
      // The client library's last look at its keys before the message leaves.
      if (params?.includes('tctoken')) {
        isEncrypted.resolve();
        await mayLeave.promise;
      }
      return query(text, params);
    });
    const sending = whatsAppWeb.sendMessage({ ...target(), conversationId, body: 'Good morning' });
    await isEncrypted.promise;
    await server.sealedMessage(bob, 'FIRST', { conversation: 'Hello' });
    await soon(async () => (await find('FIRST'))?.body).toBe('Hello');
    server.isHolding = true;
    await server.sealedMessage(bob, 'SECOND', { conversation: 'Are you there?' });
    mayLeave.resolve();
    await sending;
    leaving.mockRestore();
    server.isHolding = false;
    server.backlog.handOutAll();
    await soon(async () => (await find('SECOND'))?.body).toBe('Are you there?');
    expect(server.unread).toEqual([]);
  });

  test('the receipt of a message from the phone counts, also while that message is still being stored', async () => {
    const store = Promise.withResolvers<void>();
    const query = vi.spyOn(database, 'query');
    const busy = database.transaction(() => store.promise);
    const deviceSentMessage = { destinationJid: ANA, message: { conversation: 'Price: 11.00' } };
    server.message(`${server.number}@s.whatsapp.net`, 'PHONE', { deviceSentMessage }, { recipient: ANA });
    await soon(() => server.confirmed.has('PHONE')).toBe(true);
    server.device.receipt('PHONE', ANA, 'read');
    await soon(() => query.mock.calls.some(([, params]) => params?.includes('PHONE'))).toBe(true);
    store.resolve();
    await busy;
    await soon(async () => (await find('PHONE'))?.status).toBe('read');
  });

  test('keeps attachments, whatever their sender calls them, and fetches them again from the phone', async () => {
    const bytes = Buffer.from('the list of prices');
    const file = await server.offerFile(bytes, 'document');
    const fileName = 'C:\\prices\\..\\..\\..\\list\u0000\u0007.pdf';
    const message = { documentMessage: { ...file, mimetype: 'application/pdf; x', fileName } };
    server.message(ANA, 'FILE', message);
    const owner = account.ownerUserId ?? '';
    const copyOf = async (id: string) => repository.getMessageMediaStorage(owner, (await find(id))?.id ?? '');
    await soon(() => copyOf('FILE')).toMatchObject({ fileName: 'list.pdf', mimeType: 'application/pdf' });
    const read = async (id: string) => readFile(media.resolve((await copyOf(id))?.storageKey ?? ''));
    expect(await read('FILE')).toEqual(bytes);

    const { id = '' } = (await find('FILE')) ?? {};
    await repository.clearMessageMediaStorage(owner, id);
    await whatsAppWeb.recoverMedia(account.id, id);
    await soon(() => server.phoneRequests.length).toBe(2);
    const webMessageInfoBytes = proto.WebMessageInfo.encode({
      key: { id: 'FILE', remoteJid: ANA, fromMe: false },
      message,
    }).finish();
    server.device.answer({ placeholderMessageResendResponse: { webMessageInfoBytes } });
    await soon(() => copyOf('FILE')).toBeTruthy();
    await soon(() => eventsOf('FILE').filter((type) => type === 'message.media.updated')).toHaveLength(2);

    const elsewhere = { ...file, url: 'https://127.0.0.1/', directPath: null, fileLength: 5 };
    const shown = await server.offerFile(bytes, 'image');
    server.message(ANA, 'PACKED', { imageMessage: shown, buttonsMessage: { imageMessage: elsewhere } });
    await soon(() => copyOf('PACKED')).toBeTruthy();
    expect(await read('PACKED')).toEqual(bytes);
    server.message(ANA, 'ELSEWHERE', { imageMessage: elsewhere });
    const failures = () => events.map(({ data }) => (data as { event?: string } | null)?.event);
    await soon(failures).toContain('media.download');
    expect(await find('ELSEWHERE')).toMatchObject({
      body: '[图片]',
      media: { fileName: 'image-ELSEWHERE.jpg', mimeType: 'image/jpeg', available: false },
    });
  });

  test('sends attachments, and takes messages back', async () => {
    const message = await whatsAppWeb.sendMedia({
      ...target(),
      kind: 'file' as const,
      fileName: '报价.pdf',
      mimeType: 'application/pdf',
      buffer: Buffer.from('the offer'),
      caption: '',
    });
    expect(message).toMatchObject({ status: 'accepted', body: '报价.pdf', messageType: 'file' });
    const received = () => server.received.find(({ id }) => id === message.providerMessageId)?.message;
    await soon(() => received()?.documentMessage).toMatchObject({
      fileName: '报价.pdf',
      mimetype: 'application/pdf',
    });

    // A customer who writes under the id of our message puts no other file in its place.
    const documentMessage = await server.offerFile(Buffer.from('another offer'), 'document');
    server.message(ANA, message.providerMessageId ?? '', { documentMessage });
    server.message(ANA, 'AFTERWARDS', { documentMessage });
    await soon(async () => (await find('AFTERWARDS'))?.media?.available).toBe(true);
    expect((await repository.messageOfAnyOwner(message.id))?.media).toMatchObject({ available: false });

    const revoked = await whatsAppWeb.revokeMessage(account.id, message.id);
    expect(revoked).toMatchObject({ body: '你撤回了一条消息', media: null });
    await soon(() => server.received.at(-1)?.message.protocolMessage?.key?.id).toBe(
      message.providerMessageId,
    );
    const inbound = (await find('ONCE'))?.id ?? '';
    await expect(whatsAppWeb.revokeMessage(account.id, inbound)).rejects.toMatchObject({
      code: 'MESSAGE_NOT_REVOCABLE',
    });
  });

  test('an imported chat is there to be read: nothing is sent into it or taken back from it', async () => {
    const address = 'imported-file:1';
    const contact = { accountId: account.id, providerContactId: address, name: 'Ana' };
    const { id: contactId } = await ensureImportedContact(database, contact);
    const { id: conversationId } = await repository.upsertConversation({
      accountId: account.id,
      contactId,
      providerConversationId: address,
      imported: true,
    });
    const sending = whatsAppWeb.sendMessage({ ...target(), conversationId, body: 'Hello' });
    await expect(sending).rejects.toMatchObject({ code: 'WHATSAPP_ADDRESS_MISSING', httpStatus: 422 });
    expect(await storedMessages(repository, conversationId)).toEqual([]);

    const old = { direction: 'outbound', occurredAt: '2025-01-01T00:00:00.000Z', body: 'USD 12' } as const;
    await storeImportedMessages(database, chat, [{ ...old, sender: 'Me', providerMessageId: 'file:1' }]);
    const { id = '' } = (await find('file:1')) ?? {};
    await expect(whatsAppWeb.revokeMessage(account.id, id)).rejects.toMatchObject({
      code: 'MESSAGE_NOT_REVOCABLE',
    });
  });

  test('what was said with a number that is another contact’s now can’t be taken back there', async () => {
    const { id: accountId, ownerUserId } = account;
    server.addPhone('4915112340001', '111222333555');
    const contact = await buildContact(database, { accountId, phone: '+4915112340001' });
    const conversationId = (await buildConversation(database, contact)).id;
    const { id } = await whatsAppWeb.sendMessage({ ...target(), conversationId, body: 'USD 12' });
    const correct = (contactId: string, phone: string) =>
      repository.updateContactDetails(ownerUserId ?? '', contactId, { phone, company: '' });
    await correct(contact.id, '+4915112340002');
    await correct((await buildContact(database, { accountId })).id, '+4915112340001');
    const { length } = server.received;
    const refusal = {
      code: 'WHATSAPP_ADDRESS_MISSING',
      message: expect.stringContaining('这个号码现在属于另一位联系人'),
    };
    await expect(whatsAppWeb.revokeMessage(accountId, id)).rejects.toMatchObject(refusal);
    // Earlier messages are asked for by the address, too.
    await expect(whatsAppWeb.requestEarlierHistory(accountId, conversationId)).rejects.toMatchObject(refusal);
    expect(server.received).toHaveLength(length);
  });

  test('a chat goes by the time of WhatsApp, whatever this computer’s clock shows', async () => {
    const reconnect = async () => {
      server.device.drop();
      await soon(() => whatsAppWeb.connectionInfo(account.id)?.retryAt).toBeDefined();
      await whatsAppWeb.restart(account.id);
      await soon(() => whatsAppWeb.activeConnectionCount()).toBe(1);
    };
    server.addPhone('5511900000130', '555666777888');
    const { accountId, id: conversationId } = await buildConversation(
      database,
      await buildContact(database, { accountId: account.id, phone: '+5511900000130' }),
    );
    const told: string[] = [];
    async function say(body: string) {
      const clientMessageId = randomUUID();
      const begun = Date.now();
      await whatsAppWeb.sendMessage({ accountId, conversationId, clientMessageId, body });
      const sent = Date.now();
      server.message('5511900000130@s.whatsapp.net', `RE ${body}`, { conversation: `re ${body}` });
      await soon(async () => (await find(`RE ${body}`))?.body).toBe(`re ${body}`);
      told.push(body, `re ${body}`);
      const messages = await storedMessages(repository, conversationId);
      expect(messages.map((message) => message.body)).toEqual(told);
      const occurred = Date.parse(messages.at(-2)?.occurredAt ?? '') - server.aheadMs;
      return Math.max(begun - occurred, occurred - sent);
    }
    // What a busy machine may need, and far less than the clock is wrong.
    const little = 30_000;
    // Two minutes fast, then one, and then somebody sets it right while the program runs.
    server.aheadMs = -120_000;
    await reconnect();
    expect(await say('one')).toBeLessThan(little);
    server.aheadMs = -60_000;
    await reconnect();
    expect(await say('two')).toBeLessThan(little);
    server.aheadMs = 0;
    await say('three');
    expect(await say('four')).toBeLessThan(little);
  });

  test('nothing that arrives stops the channel', async () => {
    const { connections } = server;
    const text = { conversation: 'not for us' };
    for (const from of ['1203630@g.us', 'status@broadcast', '17@broadcast', '120@newsletter']) {
      server.message(from, `FROM-${from}`, text, { participant: ANA });
    }
    server.message(ANA, 'STICKER', { stickerMessage: {} });
    server.message(ANA, 'REACTION', { reactionMessage: { text: '👍', key: { id: 'ONCE' } } });
    server.message(ANA, 'EMPTY', {});
    server.message('nobody', 'NOBODY', text);
    server.device.receipt('UNKNOWN', ANA);
    const broken = Buffer.from('ffffffffff', 'hex');
    server.device.send(node('message', { from: ANA, id: 'BROKEN', t: 'x' }, [node('plaintext', {}, broken)]));
    server.device.send(node('message', { from: ANA }, [node('enc', { type: 'msg', v: '2' }, broken)]));
    server.device.fromOwnPhone({
      type: proto.Message.ProtocolMessage.Type.HISTORY_SYNC_NOTIFICATION,
      historySyncNotification: { syncType: RECENT, initialHistBootstrapInlinePayload: broken },
    });
    server.message(ANA, 'NUL', { conversation: 'a\u0000b' });
    server.message(ANA, 'LAST', text);
    await soon(async () => (await find('LAST'))?.body).toBe('not for us');
    expect((await find('NUL'))?.body).toBe('ab');
    const ignored = ['STICKER', 'REACTION', 'EMPTY', 'NOBODY', 'BROKEN', 'FROM-1203630@g.us'];
    expect(await Promise.all(ignored.map(find))).toEqual(ignored.map(() => null));
    expect(server.connections).toBe(connections);
    expect(await repository.listSessionValues(account.id, 'inbound-replay')).toEqual([]);
  });

  test('a message that WhatsApp counts as received is stored, also when the user logs out right then', async () => {
    const created = vi.spyOn(whatsAppLibrary, 'createSocket');
    await whatsAppWeb.restart(account.id);
    await soon(() => whatsAppWeb.activeConnectionCount()).toBe(1);
    const socket: WhatsAppSocket = created.mock.results.at(-1)?.value;
    // The confirmation is out, and the library hears of it only when the connection has ended.
    type Line = { send: (data: Uint8Array, done: () => void) => void };
    const { socket: line } = socket.ws as unknown as { socket: Line };
    const send = line.send.bind(line);
    vi.spyOn(line, 'send').mockImplementationOnce((data: Uint8Array, done: () => void) =>
      send(data, () => void socket.ended.then(done)),
    );
    await server.sealedMessage(ANA, 'JUST TOLD', { conversation: 'Order: 500 pcs' });
    await soon(() => server.confirmed.has('JUST TOLD')).toBe(true);
    await whatsAppWeb.disconnect(account.id, true);
    await soon(async () => (await find('JUST TOLD'))?.body).toBe('Order: 500 pcs');
  });
});
