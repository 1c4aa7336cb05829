import { expect, test } from 'vitest';
import type { Message } from '../../shared/types.ts';
import { buildMessage } from '../../test/builders/messages.ts';
import { buildOpenChat, textFor } from '../../test/builders/send-queue.ts';
import { testDatabase } from '../../test/engines/test-database.ts';
import { ChannelStandIn } from '../../test/stand-ins/channel.ts';
import { Repository } from '../db/repository.ts';

const database = await testDatabase();
const repository = new Repository(database);

test('two calls for one send are one message', async () => {
  const steps: string[] = [];
  const channel = new ChannelStandIn({ repository, publish: () => {} }, (step) => void steps.push(step));
  const text = textFor(await buildOpenChat(database));
  const messages = await Promise.all([channel.sendMessage(text), channel.sendMessage(text)]);
  expect(messages[0]).toMatchObject({ status: 'accepted', providerMessageId: expect.any(String) });
  expect(messages[1]).toBe(messages[0]);
  expect(steps).toEqual(['checked', 'stored', 'delivered', 'answered']);
});

test('of two servers that are asked for one message in the same instant, one sends it', async () => {
  const chat = await buildOpenChat(database);
  for (let round = 0; round < 10; round++) {
    const text = textFor(chat);
    let sent = 0;
    const servers = [1, 2].map(
      () =>
        new ChannelStandIn({ repository, publish: () => {} }, (step) => {
          if (step === 'delivered') sent++;
        }),
    );
    const answers = await Promise.allSettled(servers.map((server) => server.sendMessage(text)));
    expect(sent).toBe(1);
    const [refused] = answers.filter(({ status }) => status === 'rejected');
    if (refused) expect(refused).toMatchObject({ reason: { code: 'SEND_UNKNOWN', httpStatus: 409 } });
    const stored = await repository.findMessageByIdempotency(chat.accountId, null, text.clientMessageId);
    expect(stored?.status).toBe('accepted');
  }
});

test.each([
  // what an earlier attempt left, and what a new one does
  ['queued', null, 'sends'],
  ['queued', 'wamid.1', 'sends'],
  ['failed', null, 'sends'],
  ['failed', 'wamid.1', 'SEND_UNKNOWN'],
  ['sending', null, 'SEND_UNKNOWN'],
  ['accepted', null, 'SEND_UNKNOWN'],
  ['accepted', 'wamid.1', 'gives the earlier message'],
  ['read', null, 'gives the earlier message'],
] as const)('after "%s" with the id %s a new attempt %s', async (status, id, outcome) => {
  let isSent = false;
  const channel = new ChannelStandIn({ repository, publish: () => {} }, (step) => {
    isSent ||= step === 'delivered';
  });
  const chat = await buildOpenChat(database);
  const text = textFor(chat);
  const { clientMessageId } = text;
  const providerMessageId = id && `${id}.${clientMessageId}`;
  const earlier = await buildMessage(database, chat, {
    direction: 'outbound',
    clientMessageId,
    providerMessageId,
    status,
  });
  const answer = await channel.sendMessage(text).catch((error) => error as { code: string });
  expect(isSent).toBe(outcome === 'sends');
  if (outcome === 'SEND_UNKNOWN') expect(answer).toMatchObject({ code: outcome, httpStatus: 409 });
  else expect((answer as Message).id).toBe(earlier.id);
});
