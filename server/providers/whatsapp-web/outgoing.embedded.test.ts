import { randomUUID } from 'node:crypto';
import { proto } from 'baileys';
import { describe, expect, test, vi } from 'vitest';
import type { Message } from '../../../shared/types.ts';
import { buildContact } from '../../../test/builders/contacts.ts';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { soon, startWhatsApp } from '../../../test/builders/linked-whatsapp.ts';
import { startSendQueue } from '../../../test/builders/send-queue.ts';
import { storedChats, storedMessages } from '../../../test/builders/stored-chats.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { patience } from '../../../test/patience.ts';
import { ManualClock } from '../../../test/stand-ins/manual-clock.ts';

const ANA = { number: '5511987654321@s.whatsapp.net', hidden: '111222333444@lid' };
const DAY_MS = 86_400_000;

describe('what leaves by a linked phone', async () => {
  const database = await testDatabase();
  const whatsApp = await startWhatsApp(database);
  const { server, repository } = whatsApp;
  server.addPhone('5511987654321', '111222333444');
  const clock = new ManualClock();
  let channel = whatsApp.start();
  const { id: accountId } = await whatsApp.link(channel);
  await restart();
  const { id: conversationId } = await buildConversation(
    database,
    await buildContact(database, { accountId, phone: '+5511987654321' }),
  );
  const target = () => ({ accountId, conversationId, clientMessageId: randomUUID() as string });
  const send = (body: string) => channel.whatsAppWeb.sendMessage({ ...target(), body });
  const sendOffer = () =>
    channel.whatsAppWeb.sendMedia({
      ...target(),
      kind: 'file',
      fileName: 'offer.pdf',
      mimeType: 'application/pdf',
      buffer: Buffer.from('the offer'),
      caption: '',
    });
  /** Where the messages went that this work sent. */
  async function triedDuring(work: () => Promise<unknown>): Promise<string[]> {
    const { length } = server.tried;
    await work();
    return server.tried.slice(length);
  }
  async function restart(): Promise<void> {
    await channel.whatsAppWeb.shutdown();
    channel = whatsApp.start(clock);
    await channel.whatsAppWeb.connect(accountId);
    await vi.waitUntil(() => channel.whatsAppWeb.activeConnectionCount() === 1, patience);
  }

  test('goes to the address that WhatsApp knows a customer by, and the chat stays one', async () => {
    const { id, providerMessageId } = await send('USD 12');
    expect(server.tried).toEqual([ANA.hidden]);
    server.device.receipt(providerMessageId ?? '', ANA.hidden, 'read');
    await soon(async () => (await repository.messageOfAnyOwner(id))?.status).toBe('read');
    server.message(ANA.hidden, 'REPLY', { conversation: 'OK' }, { sender_pn: ANA.number });
    await soon(() => repository.findMessageByIdempotency(accountId, 'REPLY')).toMatchObject({
      conversationId,
    });
    await channel.whatsAppWeb.revokeMessage(accountId, id);
    await soon(() => server.received.at(-1)).toMatchObject({
      to: ANA.hidden,
      message: { protocolMessage: { key: { id: providerMessageId } } },
    });
    expect(await storedChats(repository, accountId)).toHaveLength(1);
  });

  test('goes to the number after that for an account that still writes there', async () => {
    server.isMoved = false;
    const sent: string[] = [];
    const tried = await triedDuring(async () => {
      sent.push((await send('one')).id, (await sendOffer()).id);
      await channel.whatsAppWeb.revokeMessage(accountId, sent[0] ?? '');
    });
    expect(tried).toEqual([ANA.hidden, ANA.number, ANA.hidden, ANA.number, ANA.hidden, ANA.number]);
    const withdrawal = server.received.at(-1)?.message.protocolMessage;
    expect(withdrawal?.key?.remoteJid).toBe(ANA.number);
    // The refusals at the other address have been heard of by now.
    const messages = await Promise.all(sent.map((id) => repository.messageOfAnyOwner(id)));
    expect(messages.map((message) => message?.status)).toEqual(sent.map(() => 'accepted'));
  });

  test('stays in doubt when the line falls silent behind the refusal at one of two addresses', async () => {
    const refuse = vi.spyOn(server, 'refusalOf').mockImplementationOnce(() => {
      server.isDeaf = true;
      return '400';
    });
    await expect(clock.during(send('in doubt'))).rejects.toMatchObject({ code: 'SEND_UNKNOWN' });
    refuse.mockRestore();
    server.isDeaf = false;
    // What WhatsApp said before has been heard by now.
    const { id, providerMessageId } = await send('next');
    server.device.receipt(providerMessageId ?? '', ANA.number, 'read');
    await soon(async () => (await repository.messageOfAnyOwner(id))?.status).toBe('read');
    const messages = await storedMessages(repository, conversationId);
    expect(messages.find(({ body }) => body === 'in doubt')?.status).toBe('unknown');
  });

  test('is never tried a second time when it was taken for a first message to a stranger', async () => {
    server.isMoved = true;
    server.refuseWith = '463';
    const refused = () => expect(send('three')).rejects.toMatchObject({ code: 'STRANGER_REFUSED' });
    expect(await triedDuring(refused)).toEqual([ANA.hidden]);
    server.refuseWith = undefined;
  });

  test('goes to no stranger while WhatsApp forbids it, and to those who have written as ever', async () => {
    server.addPhone('5511900000002', '555666777888');
    const stranger = await buildConversation(
      database,
      await buildContact(database, { accountId, phone: '+5511900000002' }),
    );
    const { queue, channels } = await startSendQueue(database, { provider: channel.whatsAppWeb });
    const owner = (await repository.accountOfAnyOwner(accountId))?.ownerUserId ?? '';
    const writeTo = (id: string) => channels.sendMessage({ ...target(), conversationId: id, body: 'Hello' });
    const lockedUntil = async () => (await repository.accountOfAnyOwner(accountId))?.newChatsLockedUntil;
    const held = async () =>
      (await queue.status(owner)).failed.filter((send) => send.conversationId === stranger.id);
    const refusal = { code: 'NEW_CHATS_LOCKED' };

    server.lockedUntil = new Date(Math.ceil(Date.now() / 1000) * 1000 + DAY_MS);
    const end = server.lockedUntil.toISOString();
    const tried = await triedDuring(async () => {
      await expect(writeTo(stranger.id)).rejects.toMatchObject(refusal);
      await expect(writeTo(stranger.id)).rejects.toMatchObject(refusal);
      await expect(channels.requireFreeWords(accountId, stranger.id)).rejects.toMatchObject(refusal);
      const failed = await held();
      expect(failed).toMatchObject(Array(2).fill({ state: 'failed', canResend: false, lockedUntil: end }));
      await expect(queue.retry(owner, failed[0]?.id ?? '')).rejects.toMatchObject(refusal);
      await writeTo(conversationId);
    });
    expect(tried).toEqual(['555666777888@lid', ANA.hidden]);
    await restart();
    expect(await lockedUntil()).toBe(end);

    server.lockedUntil = undefined;
    server.device.tellLock();
    await soon(lockedUntil).toBeNull();
    const again = { canResend: true, lockedUntil: null, reason: '发送失败，可重试' };
    expect(await held()).toMatchObject([again, again]);
    await queue.close();
  });

  test('comes again for a phone that could not read it, until it is withdrawn', async () => {
    const copiesOf = (id: string | null) =>
      server.received.filter((copy) => copy.id === id).map(({ message }) => message);
    const ask = (id: string | null) => server.device.askAgain(id ?? '', ANA.hidden);
    const offer = await sendOffer();
    const { providerMessageId: text } = await send('USD 11');
    await restart();
    ask(offer.providerMessageId);
    await soon(() => copiesOf(offer.providerMessageId)).toHaveLength(2);
    const [first, second] = copiesOf(offer.providerMessageId);
    expect(second?.documentMessage).toEqual(first?.documentMessage);

    // The library has just sent it, and would do so again.
    await channel.whatsAppWeb.revokeMessage(accountId, offer.id);
    const withdrawal = server.received.at(-1)?.id ?? '';
    for (const id of [offer.providerMessageId, text, withdrawal]) ask(id);
    await soon(() => copiesOf(withdrawal)).toHaveLength(2);
    expect(copiesOf(text)[1]?.extendedTextMessage?.text).toBe('USD 11');
    expect(copiesOf(offer.providerMessageId)).toHaveLength(2);

    // Nobody has what a customer's phone can't read.
    server.refuseWith = '463';
    ask(text);
    const find = () => repository.findMessageByIdempotency(accountId, text ?? '');
    await soon(async () => (await find())?.status).toBe('failed');
    server.refuseWith = undefined;
  });

  test('is taken back once it has left, and never leaves again after that', async () => {
    const { queue, channels } = await startSendQueue(database, { provider: channel.whatsAppWeb });
    const owner = (await repository.accountOfAnyOwner(accountId))?.ownerUserId ?? '';
    const find = (id: string) => repository.findMessageByIdempotency(accountId, null, id);
    const withdrawalOf = (message: Message | null) => ({
      message: { protocolMessage: { key: { id: message?.providerMessageId } } },
    });
    const isUploaded = Promise.withResolvers<void>();
    server.uploading = isUploaded.promise;
    const offer = { ...target(), kind: 'file', fileName: 'offer.pdf', mimeType: 'application/pdf' } as const;
    const sending = channels.sendMedia({ ...offer, buffer: Buffer.from('the offer'), caption: '' });
    await soon(async () => (await find(offer.clientMessageId))?.status).toBe('sending');
    const uploading = await find(offer.clientMessageId);
    const { length } = server.received;
    const withdrawing = channels.revokeMessage(accountId, uploading?.id ?? '');
    isUploaded.resolve();
    server.uploading = undefined;
    await sending;
    expect(await withdrawing).toMatchObject({ revokedAt: expect.any(String), media: null });
    expect(server.received.slice(length)).toMatchObject([
      { id: uploading?.providerMessageId },
      withdrawalOf(uploading),
    ]);

    // In doubt, and sent again, which is to wait for its turn.
    const text = { ...target(), body: 'USD 10' };
    server.isDeaf = true;
    await expect(clock.during(channels.sendMessage(text))).rejects.toMatchObject({ code: 'SEND_UNKNOWN' });
    server.isDeaf = false;
    await queue.close();
    const { id = '' } = (await find(text.clientMessageId)) ?? {};
    const paced = await startSendQueue(database, { provider: channel.whatsAppWeb, delayMs: 3000, clock });
    await paced.queue.retry(owner, `${accountId}:${text.clientMessageId}`, 'resend');
    expect((await find(text.clientMessageId))?.status).toBe('queued');
    await paced.channels.revokeMessage(accountId, id);
    await clock.until(async () => (await paced.queue.status(owner)).queued === 0);
    const held = (await paced.queue.status(owner)).failed.map(({ messageId }) => messageId);
    expect(held).not.toContain(id);
    expect(server.received.slice(length + 2)).toMatchObject([withdrawalOf(await find(text.clientMessageId))]);
    await paced.queue.close();
  });

  test('is asked for by both addresses when its file is gone here', async () => {
    const { id, providerMessageId, body } = await sendOffer();
    server.phoneRequests.length = 0;
    await channel.whatsAppWeb.recoverMedia(accountId, id);
    const keys = () =>
      server.phoneRequests.map(({ request }) => request.placeholderMessageResendRequest?.[0]?.messageKey);
    const key = { id: providerMessageId, fromMe: true };
    await soon(keys).toMatchObject([
      { ...key, remoteJid: ANA.hidden },
      { ...key, remoteJid: ANA.number },
    ]);
    const documentMessage = {
      ...(await server.offerFile(Buffer.from('the offer'), 'document')),
      fileName: body,
    };
    const webMessageInfoBytes = proto.WebMessageInfo.encode({
      key: { ...key, remoteJid: ANA.hidden },
      message: { documentMessage },
    }).finish();
    server.device.answer({ placeholderMessageResendResponse: { webMessageInfoBytes } });
    await soon(async () => (await repository.messageOfAnyOwner(id))?.media?.available).toBe(true);
    expect(await storedChats(repository, accountId)).toHaveLength(2);
    server.phoneRequests.length = 0;
  });

  test('asks for earlier messages in other words when the phone says nothing', async () => {
    const asked = () =>
      server.phoneRequests.flatMap(({ request: { historySyncOnDemandRequest: request } }) =>
        request ? [[request.chatJid, Number(request.oldestMsgTimestampMs)]] : [],
      );
    const ms = (await repository.oldestWhatsAppMessage(conversationId))?.timestamp ?? 0;
    const seconds = Math.floor(ms / 1000);
    await channel.whatsAppWeb.requestEarlierHistory(accountId, conversationId);
    await soon(asked).toEqual([[ANA.hidden, seconds]]);
    await clock.pass(30_000);
    await soon(asked).toHaveLength(2);
    const transportId = server.phoneRequests.at(-1)?.id;
    await clock.pass(30_000);
    await soon(asked).toHaveLength(3);
    expect(asked().slice(1)).toEqual([
      [ANA.number, seconds],
      [ANA.number, ms],
    ]);
    const messages = [
      { message: { key: { id: 'OLDEST', remoteJid: ANA.hidden }, message: { conversation: 'Hi' } } },
    ];
    const set = {
      syncType: proto.HistorySync.HistorySyncType.ON_DEMAND,
      conversations: [{ id: ANA.hidden, messages }],
    };
    server.device.history(set, { peerDataRequestSessionId: transportId ?? null });
    const request = async () => (await channel.history.status(accountId))?.phoneRequest?.status;
    await soon(request).toBe('received');
  });

  test('holds up nothing when the answer to an upload breaks off', async () => {
    server.breaksUploads = true;
    await expect(clock.during(sendOffer())).rejects.toMatchObject({ code: 'SEND_FAILED' });
    server.breaksUploads = false;
    expect(await sendOffer()).toMatchObject({ status: 'accepted' });
  });

  test('stays in its chat when the line is lost before WhatsApp’s echo of it is stored', async () => {
    server.addPhone('5511987654322', '111222333445');
    const contact = await buildContact(database, { accountId, phone: '+5511987654322' });
    const chat = await buildConversation(database, contact);
    const chats = (await storedChats(repository, accountId)).length;
    const isOffline = Promise.withResolvers<void>();
    const { query } = database;
    const asking = vi.spyOn(database, 'query').mockImplementation(async (text, params) => {
      if (text.startsWith('INSERT') && params?.includes('inbound-replay')) await isOffline.promise;
      return query.call(database, text, params);
    });
    const copyIs = (verb: string) =>
      asking.mock.calls.some(([text, params]) => text.startsWith(verb) && params?.includes('inbound-replay'));
    await channel.whatsAppWeb.sendMessage({ ...target(), conversationId: chat.id, body: 'Hello' });
    await soon(() => copyIs('INSERT')).toBe(true);
    server.state = 'down';
    server.device.drop();
    await soon(() => channel.whatsAppWeb.activeConnectionCount()).toBe(0);
    isOffline.resolve();
    await soon(() => copyIs('DELETE')).toBe(true);
    asking.mockRestore();
    server.state = 'up';
    await restart();
    expect(await storedChats(repository, accountId)).toHaveLength(chats);
  });

  test('comes again for computers that could not read it, and stays sent whatever becomes of that', async () => {
    const lid = '555666777999';
    server.addPhone('5511900000003', lid);
    const link = () => [5, 6].map((device) => server.addComputer(lid, device));
    const [computer = '', other = ''] = link();
    const contact = await buildContact(database, { accountId, phone: '+5511900000003' });
    const chat = await buildConversation(database, contact);
    const say = (body: string) =>
      channel.whatsAppWeb.sendMessage({ ...target(), conversationId: chat.id, body });
    const copies = ({ providerMessageId }: Message, device = 5) =>
      server.received.filter((copy) => copy.id === providerMessageId && copy.device === device).length;
    const ask = ({ providerMessageId }: Message, from = computer) =>
      server.device.askAgain(providerMessageId ?? '', from);

    const offer = await say('USD 10');
    link();
    ask(offer);
    ask(offer, other);
    await soon(() => [copies(offer), copies(offer, 6)]).toEqual([2, 2]);
    // Whoever never gets it right is not answered for ever.
    for (const count of [3, 4, 5, 6]) {
      ask(offer);
      await soon(() => copies(offer)).toBe(count);
    }
    const next = await say('USD 11');
    for (const message of [offer, offer, next]) ask(message);
    await soon(() => copies(next)).toBe(2);
    expect(copies(offer)).toBe(6);

    const { length } = server.tried;
    server.refuseWith = '463';
    ask(next);
    await soon(() => server.tried.slice(length)).toEqual([computer]);
    server.refuseWith = undefined;
    server.device.receipt(next.providerMessageId ?? '', `${lid}@lid`, 'read');
    const shown = () =>
      whatsApp.events.flatMap(({ type, data }) =>
        type === 'message.status.changed' && (data as Message).id === next.id ? (data as Message).status : [],
      );
    await soon(shown).toContain('read');
    expect(shown()).not.toContain('failed');

    // Another customer can't have it sent there, by naming the computer in an answer to an event.
    const tried = server.tried.length;
    const eventCreationMessageKey = {
      id: next.providerMessageId,
      remoteJid: ANA.hidden,
      participant: computer,
    };
    server.message(ANA.hidden, 'EVENT', { encEventResponseMessage: { eventCreationMessageKey } });
    server.message(ANA.hidden, 'AFTERWARDS', { conversation: 'Hello' });
    await soon(() => repository.findMessageByIdempotency(accountId, 'AFTERWARDS')).toBeTruthy();
    expect(server.tried).toHaveLength(tried);
  });
});
