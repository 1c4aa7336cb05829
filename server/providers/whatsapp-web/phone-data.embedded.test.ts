import { proto } from 'baileys';
import { describe, expect, test } from 'vitest';
import { buildContact } from '../../../test/builders/contacts.ts';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { soon, startWhatsApp } from '../../../test/builders/linked-whatsapp.ts';
import { storedChats } from '../../../test/builders/stored-chats.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { node } from '../../../test/stand-ins/whatsapp/stanza.ts';

const { FULL, ON_DEMAND } = proto.HistorySync.HistorySyncType;
const ANA = '5511987654321@s.whatsapp.net';

describe('what a phone hands over', async () => {
  const database = await testDatabase();
  const whatsApp = await startWhatsApp(database);
  const { server, repository, events } = whatsApp;
  server.addPhone('5511987654321', '111222333444');
  const channel = whatsApp.start();
  const { whatsAppWeb, history, avatars } = channel;
  const { id, ownerUserId } = await whatsApp.link(channel);
  const request = async () => (await history.status(id))?.phoneRequest;
  const lastTransportId = () => server.phoneRequests.at(-1)?.id ?? '';
  const chatWith = (jid: string, ids: string[]): proto.IConversation => ({
    id: jid,
    name: 'Ana Souza',
    messages: ids.map((messageId) => ({
      message: {
        key: { id: messageId, remoteJid: jid, fromMe: false },
        messageTimestamp: 1_767_225_600,
        message: { conversation: messageId },
      },
    })),
  });

  test('the whole history, once its user agrees', async () => {
    await whatsAppWeb.requestInitialHistory(id);
    await soon(() => server.phoneRequests.length).toBe(1);
    expect(await request()).toMatchObject({ status: 'waiting', transportId: lastTransportId() });
    await expect(whatsAppWeb.requestInitialHistory(id)).rejects.toMatchObject({
      code: 'HISTORY_REQUEST_PENDING',
    });
    const answer = async (responseCode: number) =>
      server.device.answer({
        fullHistorySyncOnDemandRequestResponse: {
          requestMetadata: { requestId: (await request())?.id ?? '' },
          responseCode,
        },
      });
    await answer(2);
    await soon(request).toMatchObject({
      status: 'failed',
      message: '手机未同意共享历史，请在手机确认后重试',
    });

    await whatsAppWeb.requestInitialHistory(id);
    await soon(() => server.phoneRequests.length).toBe(2);
    await answer(0);
    await soon(request).toMatchObject({ status: 'accepted' });
    const ids = Array.from({ length: 620 }, (_, index) => `OLD${index}`);
    server.device.history({ syncType: FULL, progress: 100, conversations: [chatWith(ANA, ['PUSHED'])] });
    await soon(() => repository.findMessageByIdempotency(id, 'PUSHED')).toBeTruthy();
    expect(await request()).toMatchObject({ status: 'accepted' });
    const set = { syncType: FULL, progress: 100, conversations: [chatWith(ANA, ids)] };
    server.device.history(set, { peerDataRequestSessionId: lastTransportId() });
    await soon(request).toMatchObject({ status: 'received' });
    expect(await history.status(id)).toMatchObject({ status: 'completed', messages: 621, conversations: 1 });
    await soon(async () => (await repository.listSessionValues(id, 'history-replay')).length).toBe(0);
    expect(events.some(({ type }) => type === 'message.live')).toBe(false);
    const [chat] = await storedChats(repository, id);
    expect(chat).toMatchObject({ contactName: 'Ana Souza', unreadCount: 0 });
    // The phone may show a chat under the name in its address book.
    expect(await repository.contactOfAnyOwner(chat?.contactId ?? '')).toMatchObject({ profileName: '' });
  });

  test('all of it still, when a message of a group can’t be opened later', async () => {
    const attrs = { from: '120363012345678901@g.us', participant: ANA, id: 'GROUP', type: 'text', t: '1' };
    const sealed = node('enc', { type: 'skmsg', v: '2' }, Buffer.from('for others'));
    server.device.send(node('message', attrs, [sealed]));
    await soon(() => server.unread).toContain('GROUP');
    await history.pending(id, 0);
    expect(await history.status(id)).toMatchObject({ status: 'completed', phase: 'completed' });
  });

  test('earlier messages of one chat', async () => {
    const chat = (await storedChats(repository, id))[0]?.id ?? '';
    await whatsAppWeb.requestEarlierHistory(id, chat);
    await soon(() => server.phoneRequests.at(-1)?.request.historySyncOnDemandRequest).toMatchObject({
      chatJid: '111222333444@lid',
      onDemandMsgCount: 50,
    });
    await expect(whatsAppWeb.requestEarlierHistory(id, chat)).rejects.toMatchObject({ httpStatus: 409 });
    const set = { syncType: ON_DEMAND, conversations: [chatWith(ANA, ['OLDEST'])] };
    server.device.history(set, { peerDataRequestSessionId: lastTransportId() });
    await soon(request).toMatchObject({ kind: 'earlier', status: 'received' });

    const empty = await buildConversation(database, await buildContact(database, { accountId: id }));
    await expect(whatsAppWeb.requestEarlierHistory(id, empty.id)).rejects.toMatchObject({
      code: 'HISTORY_ANCHOR_MISSING',
    });
  });

  test('chats without a message, which are not new for that', async () => {
    const conversations = Array.from({ length: 12 }, (_, index) => ({
      id: `49151123456${10 + index}@s.whatsapp.net`,
    }));
    const before = await repository.countConversationsSince(ownerUserId ?? '', Date.now() - 600_000);
    server.device.history({ syncType: FULL, conversations });
    const stored = async () => (await storedChats(repository, id)).map((chat) => chat.providerConversationId);
    await soon(stored).toEqual(expect.arrayContaining(conversations.map((chat) => chat.id)));
    expect(await repository.countConversationsSince(ownerUserId ?? '', Date.now() - 600_000)).toBe(before);
  });

  test('contacts with their pictures and addresses', async () => {
    server.files.set('/ana.jpg', Buffer.from('ffd8ffe0', 'hex'));
    server.pictures.set('5511987654321', 'https://web.whatsapp.com/ana.jpg');
    server.device.history({
      syncType: 4,
      pushnames: [
        { id: ANA, pushname: 'aninha' },
        { id: '777@lid', pushname: 'who?' },
      ],
    });
    await soon(() => whatsAppWeb.syncContacts(id)).toMatchObject({
      note: expect.stringContaining('另有 1 位 LID 联系人'),
    });
    expect(await repository.getContactByAccountPhone(id, '+5511987654321')).toMatchObject({
      displayName: 'Ana Souza',
      profileName: 'aninha',
    });
    const changed = { from: ANA, id: 'PICTURE', type: 'picture' };
    server.device.send(node('notification', changed, [node('set')]));
    await soon(() => avatars.localPath(ownerUserId ?? '', id, ANA)).toMatch(/\.jpg$/);
    expect(await whatsAppWeb.resolveContactAddress(id, '+5511987654321')).toBe(ANA);
    expect(await whatsAppWeb.resolveContactAddress(id, '+5511900000000')).toBeNull();
  });
});
