import { randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { proto } from 'baileys';
import { describe, expect, test } from 'vitest';
import { hiddenCorrection } from '../../../shared/messages/correction.ts';
import type { Message } from '../../../shared/types.ts';
import { soon, startWhatsApp } from '../../../test/builders/linked-whatsapp.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { sealedCorrection } from '../../../test/stand-ins/whatsapp/sealed-correction.ts';

const ANA = '5511987654321@s.whatsapp.net';
const HIDDEN_ANA = '111222333444@lid';

describe('what was said otherwise later', async () => {
  const database = await testDatabase();
  const whatsApp = await startWhatsApp(database);
  const { server, repository, events } = whatsApp;
  server.addPhone('5511987654321', '111222333444');
  const first = whatsApp.start();
  const { id, ownerUserId } = await whatsApp.link(first);
  const find = (messageId: string) => repository.findMessageByIdempotency(id, messageId);
  const bodyOf = async (messageId: string) => (await find(messageId))?.body;
  const secret = randomBytes(32);

  test('a customer corrects a message, also after a restart, and it comes as one of its own', async () => {
    const messageContextInfo = { messageSecret: secret };
    await server.sealedMessage(ANA, 'ORDER', { conversation: '500 boxes', messageContextInfo });
    await soon(() => bodyOf('ORDER')).toBe('500 boxes');
    const order = { id: 'ORDER', secret, author: ANA };
    await server.sealedMessage(ANA, 'TO 50', sealedCorrection(order, '50 boxes'));
    await soon(() => bodyOf('TO 50')).toBe('✎ 50 boxes');
    expect(await bodyOf('ORDER')).toBe('500 boxes');
    const heard = events.filter(({ data }) => (data as Message | null)?.providerMessageId === 'TO 50');
    expect(heard.map(({ type }) => type)).toEqual(['message.received', 'message.live']);

    await first.whatsAppWeb.shutdown();
    const again = sealedCorrection({ ...order, author: HIDDEN_ANA }, '60 boxes');
    await server.sealedMessage(ANA, 'TO 60', again, { sender_lid: HIDDEN_ANA });
    // Of what was said before the phone was linked, nobody here has the secret.
    await server.sealedMessage(ANA, 'UNKNOWN', sealedCorrection({ ...order, id: 'BEFORE' }, '7 boxes'));
    await whatsApp.start().whatsAppWeb.connect(id);
    await soon(() => bodyOf('TO 60')).toBe('✎ 60 boxes');
    await soon(() => find('UNKNOWN')).toMatchObject({ body: hiddenCorrection, messageType: 'system' });
    const rows = await repository.listSessionValues(id, 'message-secret');
    expect(rows).toHaveLength(1);
    expect(rows[0]?.cipherText).not.toContain(secret.toString('base64'));
  });

  test('what the user deletes for everyone on the phone is gone here with its file, what customers delete stays', async () => {
    const own = `${server.number}@s.whatsapp.net`;
    const say = (messageId: string, message: proto.IMessage) =>
      server.message(
        own,
        messageId,
        { deviceSentMessage: { destinationJid: ANA, message } },
        { recipient: ANA },
      );
    const deletion = (messageId: string, fromMe: boolean) => ({
      protocolMessage: {
        type: proto.Message.ProtocolMessage.Type.REVOKE,
        key: { id: messageId, remoteJid: ANA, fromMe },
      },
    });
    const file = await server.offerFile(Buffer.from('our lowest price'), 'document');
    say('PRICE', { documentMessage: { ...file, mimetype: 'application/pdf', fileName: 'price.pdf' } });
    await soon(async () => (await find('PRICE'))?.media?.available).toBe(true);
    const message = await find('PRICE');
    const copy = await repository.getMessageMediaStorage(ownerUserId ?? '', message?.id ?? '');
    const path = first.media.resolve(copy?.storageKey ?? '');
    expect(existsSync(path)).toBe(true);

    server.message(ANA, 'NOT MINE', deletion('PRICE', false));
    server.message(ANA, 'REGRET', deletion('ORDER', true));
    say('WITHDRAWN', deletion('PRICE', true));
    await soon(() => find('PRICE')).toMatchObject({ body: '你撤回了一条消息', media: null });
    expect(existsSync(path)).toBe(false);
    const revoked = () =>
      events.flatMap(({ type, data }) => (type === 'message.revoked' ? (data as { id: string }).id : []));
    await soon(revoked).toEqual([message?.id]);
    expect(await bodyOf('ORDER')).toBe('500 boxes');
  });
});
