import type { Message } from '../../../shared/types.ts';
import { noteReport } from '../send-outcome.ts';
import { forgetSentMessage } from './sent-messages.ts';
import type { Session } from './sessions.ts';

/** What the user deletes for everyone on the phone is withdrawn here too. */
export async function noteWithdrawn(session: Session, id: string): Promise<void> {
  const message = await session.needs.repository.findMessageByIdempotency(session.id, id);
  if (message?.direction === 'outbound' && !message.revokedAt) await markWithdrawn(session, message);
}

/** The customer has it no more: its file is deleted, too. */
export async function markWithdrawn(session: Session, message: Message): Promise<Message> {
  const { repository, media, publish } = session.needs;
  // The customer had it, whatever was known of the send: it must not leave once more.
  await noteReport(session.needs, message, 'accepted');
  const owner = await repository.getMessageOwnerUserId(message.id);
  const copy = owner && (await repository.getMessageMediaStorage(owner, message.id));
  if (copy) await media.remove(copy.storageKey);
  await forgetSentMessage(session, message.providerMessageId ?? '');
  const revoked = await repository.markMessageRevoked(message.id);
  publish('message.revoked', session.id, revoked);
  return revoked;
}
