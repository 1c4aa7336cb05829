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
  });
});
