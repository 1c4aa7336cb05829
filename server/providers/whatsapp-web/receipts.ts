import type { WAMessage } from 'baileys';
import { deliveryStatus } from './message-content.ts';
import type { Session } from './sessions.ts';

/** Moves a message up by what WhatsApp says of its delivery. */
export async function noteDelivery(
  session: Session,
  id: string,
  update: Pick<Partial<WAMessage>, 'status' | 'messageStubParameters'>,
): Promise<void> {
  const { repository, publish } = session.needs;
  const stored = await repository.findMessageByIdempotency(session.id, id);
  if (!stored) return;
  // WhatsApp can be quicker than our own note that the message has left, which must not come last.
  await session.shared.sends.get(`${session.id}:${stored.clientMessageId}`)?.catch(() => {});
  const message = await repository.updateMessageStatusMonotonic(stored.id, deliveryStatus(update));
  publish('message.status.changed', session.id, message);
}
