import { proto } from 'baileys';
import { describe, test } from 'vitest';
import { soon, startWhatsApp } from '../../../test/builders/linked-whatsapp.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';

const ANA = '5511987654321@s.whatsapp.net';
const FRIEND = '5511900000001@s.whatsapp.net';

describe('what came in the night', async () => {
  const database = await testDatabase();
  const whatsApp = await startWhatsApp(database);
  const { server, repository } = whatsApp;
  const first = whatsApp.start();
  const { id } = await whatsApp.link(first);

  test('is all there in the morning, whatever contacts have put into their status', async () => {
    server.statusUpdate(FRIEND, 'EVENING STATUS');
    await soon(() => server.confirmed.has('EVENING STATUS')).toBe(true);
    await first.whatsAppWeb.shutdown();
    server.statusUpdate(FRIEND, 'STATUS');
    // By an earlier release.
    server.backlog.refuse('STATUS');
    server.statusUpdate(FRIEND, 'NEW STATUS', 'status');
    const ids = Array.from({ length: 300 }, (_, index) => `NIGHT ${index}`);
    for (const messageId of ids) server.message(ANA, messageId, { conversation: messageId });
    server.statusUpdate(FRIEND, 'LAST STATUS');

    const second = whatsApp.start();
    await second.whatsAppWeb.connect(id);
    const unstored = async () => {
      const { rows } = await database.query<{ id: string }>(
        'SELECT provider_message_id AS id FROM messages WHERE account_id = $1',
        [id],
      );
      const stored = new Set(rows.map((row) => row.id));
      return ids.filter((messageId) => !stored.has(messageId)).length;
    };
    await soon(unstored).toBe(0);
    for (const status of ['STATUS', 'NEW STATUS', 'LAST STATUS']) {
      await soon(() => server.confirmed.has(status)).toBe(true);
    }
    server.message(ANA, 'MORNING', { conversation: 'Good morning' });
    await soon(async () => (await repository.findMessageByIdempotency(id, 'MORNING'))?.body).toBe(
      'Good morning',
    );
    await second.whatsAppWeb.shutdown();
  });

  test('the first words of who clicked an advertisement come from the phone, whatever breaks meanwhile', async () => {
    const hidden = '999888777666@lid';
    const third = whatsApp.start();
    await third.whatsAppWeb.connect(id);
    await soon(() => third.whatsAppWeb.activeConnectionCount()).toBe(1);
    server.absentMessage(hidden, 'ADVERTISED', { sender_pn: '5511900000002@s.whatsapp.net' });
    await soon(() => server.confirmed.has('ADVERTISED')).toBe(true);
    await third.whatsAppWeb.shutdown();
    server.phoneRequests.length = 0;

    await whatsApp.start().whatsAppWeb.connect(id);
    await soon(() => server.phoneRequests[0]?.request.placeholderMessageResendRequest).toMatchObject([
      { messageKey: { id: 'ADVERTISED', remoteJid: hidden } },
    ]);
    const webMessageInfoBytes = proto.WebMessageInfo.encode({
      key: { id: 'ADVERTISED', remoteJid: hidden, fromMe: false },
      message: { conversation: 'Is this still available?' },
    }).finish();
    server.device.answer({ placeholderMessageResendResponse: { webMessageInfoBytes } });
    const stored = () => repository.findMessageByIdempotency(id, 'ADVERTISED');
    await soon(async () => (await stored())?.body).toBe('Is this still available?');
    await soon(() => repository.listSessionValues(id, 'absent-message')).toEqual([]);
  });
});
