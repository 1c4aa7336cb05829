import { randomUUID } from 'node:crypto';
import { proto } from 'baileys';
import { describe, expect, test, vi } from 'vitest';
import type { Conversation } from '../../../shared/types.ts';
import { buildContact } from '../../../test/builders/contacts.ts';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { soon, startWhatsApp } from '../../../test/builders/linked-whatsapp.ts';
import { storedChats } from '../../../test/builders/stored-chats.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { patience } from '../../../test/patience.ts';
import { sealValue } from '../whatsapp-web-auth-store.ts';
import { messageCopyId } from './kept-copies.ts';

const { RECENT } = proto.HistorySync.HistorySyncType;

describe('who hides their number from a linked phone', async () => {
  const database = await testDatabase();
  const whatsApp = await startWhatsApp(database);
  const { server, repository } = whatsApp;
  let channel = whatsApp.start();
  const { id: accountId, ownerUserId } = await whatsApp.link(channel);
  const chatsOf = async (name: string) =>
    (await storedChats(repository, accountId)).filter(({ contactName }) => contactName === name);
  const contactsOf = async (name: string) =>
    (await repository.contactsOfAnyOwner(accountId)).filter(({ displayName }) => displayName === name);
  const kept = () => repository.listSessionValues(accountId, 'inbound-replay');
  const answer = (chat: Conversation | undefined) =>
    channel.whatsAppWeb.sendMessage({
      accountId,
      conversationId: chat?.id ?? '',
      clientMessageId: randomUUID(),
      body: 'USD 12',
    });
  async function restart(): Promise<void> {
    await channel.whatsAppWeb.shutdown();
    channel = whatsApp.start();
    await channel.whatsAppWeb.connect(accountId);
    await vi.waitUntil(() => channel.whatsAppWeb.activeConnectionCount() === 1, patience);
  }

  test('is read and answered, also after a restart, and is the same once the number is told', async () => {
    const [number, hidden] = ['4915112340001@s.whatsapp.net', '100200300401@lid'];
    server.addPhone('4915112340001', '100200300401');
    server.message(hidden, 'MIA 1', { conversation: 'Price?' }, { notify: 'Mia' });
    await soon(() => chatsOf('Mia')).toMatchObject([{ contactPhone: '', unreadCount: 1 }]);
    await soon(kept).toEqual([]);
    await restart();
    const [chat] = await chatsOf('Mia');
    await answer(chat);
    expect(server.tried).toEqual([hidden]);

    server.message(hidden, 'MIA 2', { conversation: 'OK' }, { notify: 'Mia', sender_pn: number });
    await soon(() => chatsOf('Mia')).toMatchObject([
      { id: chat?.id, contactPhone: '+4915112340001', unreadCount: 2 },
    ]);
    expect(await contactsOf('Mia')).toMatchObject([{ customerId: expect.any(String) }]);
  });

  test('is never taken for the user, who writes to them on the phone', async () => {
    const hidden = '100200300410@lid';
    const write = (id: string, attrs = {}) => {
      const deviceSentMessage = { destinationJid: hidden, message: { conversation: id } };
      server.message(`${server.lid}@lid`, id, { deviceSentMessage }, { recipient: hidden, ...attrs });
    };
    const chat = async () =>
      (await chatsOf('Uma')).map(({ contactPhone, lastMessage }) => [contactPhone, lastMessage]);
    server.message(hidden, 'UMA 1', { conversation: 'Price?' }, { notify: 'Uma' });
    await soon(chat).toEqual([['', 'Price?']]);
    write('USD 12');
    await soon(chat).toEqual([['', 'USD 12']]);
    write('USD 11', { peer_recipient_pn: '4915112340011@s.whatsapp.net' });
    await soon(chat).toEqual([['+4915112340011', 'USD 11']]);
  });

  test('is not taken for the user, as whom an earlier version has noted them', async () => {
    const number = sealValue(channel.encryption, server.number);
    await repository.setSessionValue(accountId, 'lid-mapping', '100200300411_reverse', number);
    await restart();
    server.message('100200300411@lid', 'ZOE', { conversation: 'Price?' }, { notify: 'Zoe' });
    await soon(() => repository.findMessageByIdempotency(accountId, 'ZOE')).toBeTruthy();
    expect(await chatsOf('Zoe')).toMatchObject([{ contactPhone: '', unreadCount: 1 }]);
  });

  test('is the same when the phone tells the number beside a chat', async () => {
    const hidden = '100200300402@lid';
    server.message(hidden, 'LEO 1', { conversation: 'Price?' }, { notify: 'Leo' });
    await soon(() => chatsOf('Leo')).toHaveLength(1);
    const [before] = await chatsOf('Leo');
    server.device.history({
      syncType: RECENT,
      progress: 100,
      conversations: [{ id: hidden, pnJid: '4915112340002@s.whatsapp.net', messages: [] }],
    });
    await soon(() => chatsOf('Leo')).toMatchObject([{ id: before?.id, contactPhone: '+4915112340002' }]);
  });

  test('stays who they are when the number was known, also for a device that was linked anew', async () => {
    const [number, hidden] = ['4915112340003@s.whatsapp.net', '100200300403@lid'];
    server.addPhone('4915112340003', '100200300403');
    server.message(hidden, 'EVA 1', { conversation: 'Price?' }, { notify: 'Eva', sender_pn: number });
    await soon(() => chatsOf('Eva')).toMatchObject([{ contactPhone: '+4915112340003' }]);
    await database.query(
      `DELETE FROM provider_session_keys WHERE account_id = $1 AND key_type LIKE '%lid-mapping%'`,
      [accountId],
    );
    await restart();
    // Somebody else has the number by now.
    server.addPhone('4915112340003', '100200300421');
    await answer((await chatsOf('Eva'))[0]);
    expect(server.tried.at(-1)).toBe(hidden);
    server.message(hidden, 'EVA 2', { conversation: 'Hello?' }, { notify: 'Eva' });
    await soon(() => chatsOf('Eva')).toMatchObject([{ contactPhone: '+4915112340003', unreadCount: 2 }]);
    await answer((await chatsOf('Eva'))[0]);
    expect(server.tried.at(-1)).toBe(hidden);
  });

  test.each(['at once', 'after a restart'])(
    'is not taken for the next owner of the number: %s',
    async (when) => {
      const isLater = when === 'after a restart';
      const digits = isLater ? '4915112340008' : '4915112340007';
      const [former, present] = isLater
        ? ['100200300417@lid', '100200300418@lid']
        : ['100200300407@lid', '100200300408@lid'];
      const name = `Ada ${digits}`;
      const sender_pn = `${digits}@s.whatsapp.net`;
      server.message(former, `ADA 1 ${when}`, { conversation: 'Price?' }, { notify: name, sender_pn });
      await soon(() => chatsOf(name)).toHaveLength(1);
      server.message(present, `BEN 1 ${when}`, { conversation: 'Hello' }, { notify: 'Ben', sender_pn });
      await soon(() => chatsOf(name)).toMatchObject([{ unreadCount: 2 }]);
      if (isLater) await restart();
      server.message(former, `ADA 2 ${when}`, { conversation: 'New number' }, { notify: name });
      await soon(async () => (await chatsOf(name)).map((chat) => chat.contactPhone).sort()).toEqual([
        '',
        `+${digits}`,
      ]);
    },
  );

  test('is not written to in the place of the next owner, who has not written yet', async () => {
    const [number, next] = ['+4915112340009', '+4915112340010'];
    server.addPhone(number.slice(1), '100200300419');
    const sender_lid = '100200300419@lid';
    server.message(
      `${number.slice(1)}@s.whatsapp.net`,
      'IDA',
      { conversation: 'Hi' },
      { notify: 'Ida', sender_lid },
    );
    await soon(() => chatsOf('Ida')).toHaveLength(1);
    const [former] = await chatsOf('Ida');
    await answer(former);
    expect(server.tried.at(-1)).toBe(sender_lid);

    server.addPhone(number.slice(1), '100200300420');
    await repository.updateContactDetails(ownerUserId ?? '', former?.contactId ?? '', {
      phone: next,
      company: '',
    });
    const providerContactId = (await channel.whatsAppWeb.resolveContactAddress(accountId, number)) ?? '';
    const typed = {
      accountId,
      phone: number,
      providerContactId,
      displayName: 'Jon',
      origin: 'manual',
    } as const;
    await answer(await buildConversation(database, await buildContact(database, typed)));
    expect(server.tried.at(-1)).toBe('100200300420@lid');
    server.message(sender_lid, 'IDA 2', { conversation: 'Hidden now' }, { notify: 'Ida' });
    await soon(() => repository.findMessageByIdempotency(accountId, 'IDA 2')).toBeTruthy();
    expect(await chatsOf('Jon')).toMatchObject([{ unreadCount: 0 }]);
  });

  test('is read while WhatsApp refuses to tell their address, and answered only at that', async () => {
    server.addPhone('4915112340012', '100200300412');
    server.ownerQuestion = 'refused';
    const number = '4915112340012@s.whatsapp.net';
    await server.sealedMessage(number, 'NIA', { conversation: 'Price?' }, { notify: 'Nia' });
    await soon(() => chatsOf('Nia')).toHaveLength(1);
    const [chat] = await chatsOf('Nia');
    const { length } = server.tried;
    await expect(answer(chat)).rejects.toMatchObject({ code: 'SEND_FAILED' });
    server.ownerQuestion = 'answered';
    await answer(chat);
    expect(server.tried.slice(length)).toEqual(['100200300412@lid']);
  });

  test('gets a chat for what has waited since an earlier version', async () => {
    const item = {
      key: { remoteJid: '100200300404@lid', id: 'TOM 1', fromMe: false },
      pushName: 'Tom',
      messageTimestamp: 1_767_225_600,
      message: { conversation: 'Anybody there?' },
    };
    const copy = sealValue(channel.encryption, { item, historical: false });
    await repository.setSessionValue(accountId, 'inbound-replay', messageCopyId(item), copy);
    await restart();
    await soon(() => chatsOf('Tom')).toMatchObject([{ unreadCount: 1, lastMessage: 'Anybody there?' }]);
    await soon(kept).toEqual([]);
  });

  test('waits with earlier chats while the phone may still tell the number', async () => {
    const [hidden, other] = ['100200300405@lid', '100200300406@lid'];
    const known = await buildContact(database, { accountId, phone: '+4915112340005', displayName: 'Kim' });
    await buildConversation(database, known);
    const said = (id: string, remoteJid: string, pushName: string) => ({
      id: remoteJid,
      messages: [
        {
          message: {
            key: { id, remoteJid, fromMe: false },
            pushName,
            messageTimestamp: 1_767_225_600,
            message: { conversation: id },
          },
        },
      ],
    });
    const find = (id: string) => repository.findMessageByIdempotency(accountId, id);
    server.device.history({
      syncType: RECENT,
      progress: 50,
      conversations: [said('KIM 1', hidden, 'Kim'), said('SAM 1', other, 'Sam')],
    });
    await soon(async () => (await kept()).length).toBe(2);
    expect(await find('KIM 1')).toBeNull();
    server.device.history({
      syncType: RECENT,
      progress: 100,
      conversations: [{ id: hidden, pnJid: '4915112340005@s.whatsapp.net', messages: [] }],
    });
    await soon(() => find('SAM 1')).toMatchObject({ body: 'SAM 1' });
    await soon(() => find('KIM 1')).toMatchObject({ body: 'KIM 1' });
    expect(await chatsOf('Kim')).toHaveLength(1);
    expect(await chatsOf('Sam')).toMatchObject([{ contactPhone: '', unreadCount: 0 }]);
  });
});
