import { createHash, createHmac, timingSafeEqual } from 'node:crypto';
import { DomainError } from '../../../shared/domain-error.ts';
import type { ClaimLimits, MetaWebhookEvent } from '../../db/accounts/meta-webhook-events.ts';
import type { MetaChannel } from './channel.ts';
import { type MetaPayload, processWebhookPayload } from './webhook-payload.ts';

const MAX_ATTEMPTS = 8;
/** Work on an event that began so long ago was cut off. */
const CLAIM_LIMIT_MS = 5 * 60_000;
const RECOVERY_LIMIT = 100;

/** Whether it is Meta that asks under this address, with the token that our user gave it. */
export async function verifyWebhookSubscription(
  { needs }: MetaChannel,
  webhookKey: string,
  mode: string,
  verifyToken: string,
): Promise<boolean> {
  if (mode !== 'subscribe') return false;
  const app = await needs.repository.getMetaAppSecretByWebhookKey(webhookKey);
  return app !== null && maskSafeEqual(sha256(verifyToken), app.verifyTokenDigest);
}

/** Takes a delivery. It is kept before it is handled, and handled once, however often Meta brings it. */
export async function handleWebhook(
  channel: MetaChannel,
  webhookKey: string,
  signature: string | undefined,
  body: Buffer,
): Promise<void> {
  const { repository, encryption } = channel.needs;
  const app = await repository.getMetaAppSecretByWebhookKey(webhookKey);
  if (!app) throw new DomainError('META_WEBHOOK_NOT_FOUND', 404, 'Meta webhook configuration not found');
  const secret = encryption.decrypt(app.appSecretCipher);
  const [, received = ''] = /^sha256=(.*)$/.exec(signature ?? '') ?? [];
  if (!maskSafeEqual(received, createHmac('sha256', secret).update(body).digest('hex'))) {
    throw new DomainError('META_WEBHOOK_SIGNATURE_INVALID', 401, 'Invalid Meta webhook signature');
  }
  const text = body.toString('utf8');
  const payload = parsePayload(text);

  const event = await repository.createMetaWebhookEvent({
    appConfigId: app.id,
    eventHash: sha256(body),
    payloadCipher: encryption.encrypt(text),
  });
  if (await repository.claimMetaWebhookEvent(event.id, claimLimits(channel))) {
    await processEvent(channel, event, () => payload, 'Meta webhook processing failed');
  } else if (event.status !== 'processed') {
    // Meta won't bring it again, so that it must not be lost if whoever works on it fails.
    lookAgain(channel);
  }
}

/**
 * Takes up what was stored but not done. To be called at the start, before anything else arrives: without another server on
 * the database, nobody works on any of it.
 */
export async function recoverPendingWebhookEvents(
  channel: MetaChannel,
  { isAlone = false } = {},
): Promise<{ processed: number; failed: number }> {
  const { repository, encryption } = channel.needs;
  const limits = { ...claimLimits(channel), ...(isAlone && { staleBefore: new Date('9999-01-01') }) };
  const counts = { processed: 0, failed: 0 };
  const waiting = await repository.listRecoverableMetaWebhookEvents({ ...limits, limit: RECOVERY_LIMIT });
  for (const { id } of waiting) {
    const event = await repository.claimMetaWebhookEvent(id, limits);
    if (!event) continue;
    const payload = () => JSON.parse(encryption.decrypt(event.payloadCipher));
    await processEvent(channel, event, payload, 'Meta webhook recovery failed').then(
      () => counts.processed++,
      () => counts.failed++,
    );
  }
  return counts;
}

/** Takes up what others work on now, or did when they crashed, once they have had their time. */
export function lookAgain(channel: MetaChannel): void {
  channel.clock.after(CLAIM_LIMIT_MS, () => {
    if (channel.closing.signal.aborted) return;
    recoverPendingWebhookEvents(channel).catch(() => lookAgain(channel));
  });
}

async function processEvent(
  channel: MetaChannel,
  { id, appConfigId }: MetaWebhookEvent,
  payload: () => MetaPayload | null,
  unnamedFailure: string,
): Promise<void> {
  const { repository } = channel.needs;
  try {
    await processWebhookPayload(channel, payload(), appConfigId);
    await repository.markMetaWebhookEventProcessed(id);
  } catch (error) {
    const reason = error instanceof Error ? error.message : '';
    await repository.markMetaWebhookEventFailed(id, reason || unnamedFailure);
    throw error;
  }
}

function claimLimits({ clock }: MetaChannel): ClaimLimits {
  return { maxAttempts: MAX_ATTEMPTS, staleBefore: new Date(clock.now() - CLAIM_LIMIT_MS) };
}

function parsePayload(text: string): MetaPayload | null {
  try {
    return JSON.parse(text);
  } catch {
    throw new DomainError('META_WEBHOOK_INVALID_JSON', 400, 'Invalid Meta webhook JSON');
  }
}

function sha256(value: string | Buffer): string {
  return createHash('sha256').update(value).digest('hex');
}

/** Compares hexadecimal texts without telling by its time how much of them agrees. */
function maskSafeEqual(received: string, expected: string): boolean {
  if (!/^[0-9a-f]+$/i.test(received) || received.length !== expected.length) return false;
  return timingSafeEqual(Buffer.from(received, 'hex'), Buffer.from(expected, 'hex'));
}
