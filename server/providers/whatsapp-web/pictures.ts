import type { Session } from './sessions.ts';

const LOOKUP_LIMIT_MS = 8000;

/** Has the profile pictures behind these addresses looked up, if the account is online and has an owner. */
export function queuePictures(session: Session, jids: string[], { changed = false } = {}): void {
  const { repository, avatars, publish } = session.needs;
  if (!session.socket || session.isOffline) return;
  const schedule = async () => {
    const owner = (await repository.getAccount(session.id))?.ownerUserId;
    if (!owner || session.isOffline) return;
    for (const jid of jids) {
      avatars.schedule({
        owner,
        accountId: session.id,
        jid,
        isOnline: () => session.isConnected,
        // Its turn may come when the account has another connection.
        lookup: async () => session.socket?.profilePictureUrl(jid, 'image', LOOKUP_LIMIT_MS),
        dispatcher: session.dispatcher,
        changed,
        onUpdated: () => publish('contact.avatar.updated', session.id, { accountId: session.id }),
      });
    }
  };
  // A picture that is missing is no failure.
  void schedule().catch(() => {});
}
