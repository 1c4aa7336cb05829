import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { buildMetaApp } from '../../../test/builders/accounts.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { dbTime } from '../records.ts';
import { Repository } from '../repository.ts';
import type { MetaWebhookEvent } from './meta-webhook-events.ts';

const database = await testDatabase();
const repository = new Repository(database);
const app = await buildMetaApp(database);

const staleBefore = '2026-03-01T08:00:00.000Z';
const limits = { maxAttempts: 8, staleBefore };

const receive = (eventHash: string = randomUUID()) =>
  repository.createMetaWebhookEvent({ appConfigId: app.id, eventHash, payloadCipher: 'sealed' });

async function eventInState(status: MetaWebhookEvent['status'], attempts: number, startedAt: string | null) {
  const { id } = await receive();
  await database.query(
    'UPDATE meta_webhook_events SET status = $2, attempts = $3, processing_started_at = $4 WHERE id = $1',
    [id, status, attempts, startedAt && dbTime(startedAt)],
  );
  return id;
}

test('of 20 claims of one event exactly one wins', async () => {
  const { id } = await receive();
  const claims = await Promise.all(
    Array.from({ length: 20 }, () => repository.claimMetaWebhookEvent(id, limits)),
  );
  expect(claims.filter(Boolean)).toEqual([
    expect.objectContaining({ id, status: 'processing', attempts: 1 }),
  ]);
});

test('an event can be claimed until it is done or was tried too often', async () => {
  const later = '2026-03-01T08:00:00.001Z';
  const cases = [
    ['pending', 0, null, true],
    ['failed', 7, later, true],
    ['failed', 8, staleBefore, false],
    ['processing', 1, staleBefore, true],
    ['processing', 1, later, false],
    ['processing', 1, null, false],
    ['processing', 8, staleBefore, false],
    ['processed', 1, staleBefore, false],
  ] as const;
  for (const [status, attempts, startedAt, expected] of cases) {
    const id = await eventInState(status, attempts, startedAt);
    const waiting = await repository.listRecoverableMetaWebhookEvents({ ...limits, limit: 100 });
    const claimed = await repository.claimMetaWebhookEvent(id, limits);
    const label = `${status}, ${attempts} attempts, started ${startedAt}`;
    expect([waiting.some((event) => event.id === id), claimed !== null], label).toEqual([expected, expected]);
  }
});

test('a repeated delivery is the same event, in whatever state it is', async () => {
  const [first, ...repeated] = await Promise.all(Array.from({ length: 5 }, () => receive('body')));
  if (!first) throw new Error('No event');
  expect(new Set(repeated.map(({ id }) => id))).toEqual(new Set([first.id]));
  await repository.markMetaWebhookEventFailed(first.id, 'Nobody works on it');
  expect(await receive('body')).toMatchObject({ status: 'pending', lastError: null });

  await repository.claimMetaWebhookEvent(first.id, limits);
  await repository.markMetaWebhookEventFailed(first.id, 'x'.repeat(5000));
  expect(await receive('body')).toMatchObject({ status: 'failed', lastError: 'x'.repeat(2000) });
  await repository.claimMetaWebhookEvent(first.id, limits);
  await repository.markMetaWebhookEventProcessed(first.id);
  await repository.markMetaWebhookEventFailed(first.id, 'Too late');
  expect(await receive('body')).toMatchObject({ status: 'processed', attempts: 2, lastError: null });
});
