import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import type { HistoryPhoneRequest } from '../../../shared/history/history-records.ts';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { buildMessage } from '../../../test/builders/messages.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { ManualClock } from '../../../test/stand-ins/manual-clock.ts';
import { readHistorySync } from '../../db/history/history-sync-rows.ts';
import { HistorySyncService } from './history-sync.ts';

const database = await testDatabase();

async function start() {
  const clock = new ManualClock();
  const service = new HistorySyncService({ database, publish: () => {}, clock });
  const { id } = await buildAccount(database);
  const request = (given: Partial<HistoryPhoneRequest> = {}): HistoryPhoneRequest => ({
    id: randomUUID(),
    kind: 'initial',
    startedAt: new Date(clock.now()).toISOString(),
    status: 'submitting',
    ...given,
  });
  const stored = () => readHistorySync(database, id);
  return { clock, service, id, request, stored };
}

const nothing = async () => ({ conversations: [], messages: [], added: 0, pendingMessages: 0 });

test('keeps counts in memory and writes them now and then, but a turn of the run at once', async () => {
  const { clock, service, id, stored } = await start();
  const conversation = await buildConversation(database);
  const batch = (name: string) => async () => {
    const message = await buildMessage(database, { id: conversation.id, accountId: id });
    return { conversations: [conversation.id], messages: [name, message.id], added: 1, pendingMessages: 0 };
  };
  await service.history(id, batch('first'), { syncType: 2 });
  const afterFirst = await stored();
  await service.history(id, batch('second'), { syncType: 2 });
  expect(await stored()).toEqual(afterFirst);
  expect(await service.status(id)).toMatchObject({ messages: 4, newMessages: 2, conversations: 1 });
  await clock.pass(2100);
  await expect.poll(async () => (await stored())?.messageIds).toHaveLength(4);

  await service.history(id, batch('third'), { syncType: 2, progress: 100 });
  expect(await stored()).toMatchObject({ status: 'completed', totalMessages: 3, newMessages: 3 });
});

test('a run that falls silent pauses, and a request without an answer ends', async () => {
  const { clock, service, id, request, stored } = await start();
  await service.request(id, request());
  await expect(service.request(id, request())).rejects.toMatchObject({ code: 'HISTORY_REQUEST_PENDING' });
  const earlier = (conversationId: string) => request({ kind: 'earlier', conversationId });
  await expect(service.request(id, earlier('a'))).rejects.toMatchObject({ httpStatus: 409 });
  await clock.pass(90_000);
  expect(await service.status(id)).toMatchObject({
    phase: 'partial',
    phoneRequest: { status: 'no-response' },
  });
  await service.request(id, earlier('a'));
  await service.request(id, earlier('b'));
  await expect(service.request(id, earlier('b'))).rejects.toMatchObject({ httpStatus: 409 });
  await clock.pass(120_000);
  await expect.poll(async () => (await stored())?.status).toBe('paused');
});

test('after a cancellation only answers to new requests are wanted', async () => {
  const { service, id, request } = await start();
  const first = request();
  await service.request(id, first);
  await service.requestUpdate(id, first.id, { status: 'waiting', transportId: 'T1' });
  expect(await service.cancel(id)).toMatchObject({
    phase: 'cancelled',
    phoneRequest: { status: 'cancelled' },
  });
  await service.history(id, () => Promise.reject(new Error('not to be called')), {});
  await service.received(id, ['m']);
  expect(await service.status(id)).toMatchObject({ receivedMessages: 0 });
  expect(await service.isCancelled(id)).toBe(true);

  const second = request();
  await service.request(id, second);
  // The phone was quicker than the note that the request is on its way.
  await service.requestUpdate(id, second.id, { status: 'accepted' });
  await service.requestUpdate(id, second.id, { status: 'waiting', transportId: 'T2' });
  expect(await service.status(id)).toMatchObject({ phoneRequest: { status: 'accepted', transportId: 'T2' } });
  const stale = await Promise.all(
    [undefined, 'T1', 'T2'].map((transport) => service.staleResponse(id, transport)),
  );
  expect(stale).toEqual([true, true, false]);
});

test('a restart interrupts the run, and a stop leaves nothing unwritten', async () => {
  const { clock, service, id, request, stored } = await start();
  await service.request(id, request());
  await service.history(id, nothing, {});
  await service.received(id, ['one', 'two']);
  await service.close();
  expect((await stored())?.receivedMessageIds).toEqual(['one', 'two']);
  expect(await service.isCancelled(id)).toBe(true);

  const next = new HistorySyncService({ database, publish: () => {}, clock });
  expect(await next.status(id)).toMatchObject({
    status: 'paused',
    interruptedAt: expect.any(String),
    receivedMessages: 2,
    phoneRequest: { status: 'no-response', message: expect.stringContaining('上次运行中断') },
  });
});

test('a batch that can’t be stored pauses the run and is its caller’s to repeat', async () => {
  const { service, id } = await start();
  const fail = () => Promise.reject(new Error('No space left'));
  await expect(service.history(id, fail, {})).rejects.toThrow('No space left');
  expect(await service.status(id)).toMatchObject({
    phase: 'failed',
    error: expect.stringContaining('部分历史未写入'),
  });
  await service.history(id, nothing, {});
  expect(await service.status(id)).toMatchObject({ phase: 'receiving' });
});
