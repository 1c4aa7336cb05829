import { noteReport } from '../send-outcome.ts';
import { forgetSentMessage } from './sent-messages.ts';
import type { Session } from './sessions.ts';

/** What the user deletes for everyone on the phone is withdrawn here too, and its file deleted. */
export async function noteWithdrawn(session: Session, id: string): Promise<void> {
  const { repository, media, publish } = session.needs;
  const message = await repository.findMessageByIdempotency(session.id, id);
  if (message?.direction !== 'outbound' || message.revokedAt) return;
  // The customer had it, whatever was known of the send: it must not leave once more.
  await noteReport(session.needs, message, 'accepted');
  const owner = await repository.getMessageOwnerUserId(message.id);
  const copy = owner && (await repository.getMessageMediaStorage(owner, message.id));
  if (copy) await media.remove(copy.storageKey);
  await forgetSentMessage(session, id);
  publish('message.revoked', session.id, await repository.markMessageRevoked(message.id));
}
