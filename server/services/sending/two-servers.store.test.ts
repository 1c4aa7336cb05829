import { expect, test } from 'vitest';
import { buildOpenChat, startSendQueue, textFor } from '../../../test/builders/send-queue.ts';
import { storedMessages } from '../../../test/builders/stored-chats.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { ManualClock } from '../../../test/stand-ins/manual-clock.ts';
import { Repository } from '../../db/repository.ts';

const database = await testDatabase();

async function buildChat() {
  const chat = await buildOpenChat(database);
  const { rows } = await database.query<{ owner: string }>(
    'SELECT owner_user_id AS owner FROM channel_accounts WHERE id = $1',
    [chat.accountId],
  );
  return { chat, owner: rows[0]?.owner ?? '' };
}

test('a message that two servers are asked for leaves once, and neither stays in doubt', async () => {
  const { chat, owner } = await buildChat();
  const clock = new ManualClock();
  let sent = 0;
  const at = (step: string) => {
    if (step === 'delivered') sent++;
  };
  const servers = [
    await startSendQueue(database, { clock, at }),
    await startSendQueue(database, { clock, at }),
  ];
  const text = textFor(chat);
  await clock.during(Promise.allSettled(servers.map(({ channels }) => channels.sendMessage(text))));
  for (const { queue } of servers) {
    await clock.until(async () => (await queue.status(owner)).failed.length === 0);
  }
  expect(sent).toBe(1);
  expect(await storedMessages(new Repository(database), chat.id)).toMatchObject([{ status: 'accepted' }]);
});

test('what a server was sending when it died is the user’s to decide on, also at another server', async () => {
  const { chat, owner } = await buildChat();
  const clock = new ManualClock();
  const text = textFor(chat);
  let isClaimed = false;
  const dead = await startSendQueue(database, {
    at(step) {
      isClaimed ||= step === 'stored';
      return step === 'stored' ? new Promise(() => {}) : undefined;
    },
  });
  void dead.channels.sendMessage(text);
  await expect.poll(() => isClaimed).toBe(true);

  const sent: string[] = [];
  const { queue, channels, repository } = await startSendQueue(database, {
    clock,
    at: (step, command) => void (step === 'delivered' && sent.push(command.clientMessageId)),
  });
  await expect(clock.during(channels.sendMessage(text))).rejects.toMatchObject({ code: 'SEND_UNKNOWN' });
  const [kept] = (await queue.status(owner)).failed;
  expect([kept?.state, sent]).toEqual(['unknown', []]);
  await queue.retry(owner, kept?.id ?? '', 'resend');
  await clock.until(() => sent.length > 0);
  await clock.until(async () => (await storedMessages(repository, chat.id))[0]?.status === 'accepted');
  expect(sent).toEqual([text.clientMessageId]);
});
