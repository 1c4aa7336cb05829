import type { ReachoutTimelockState } from 'baileys';
import { chatTime } from '../../db/chat-time.ts';
import type { WhatsAppSocket } from './library.ts';
import type { Session } from './sessions.ts';

/** Of a lock without an end, WhatsApp's own client thinks so. */
const USUAL_LOCK_MS = 60_000;

/** Notes the lock: WhatsApp tells when it changes, and is asked for it at each connection. */
export function watchNewChatLock(session: Session, socket: WhatsAppSocket): void {
  socket.ev.on('connection.update', ({ connection, reachoutTimeLock }) => {
    if (connection === 'open') session.run('new-chat-lock', () => askForNewChatLock(session, socket));
    if (reachoutTimeLock) session.run('new-chat-lock', () => noteLock(session, reachoutTimeLock));
  });
}

/** Whether the account is locked. What is known stays when there is no answer. */
export async function askForNewChatLock(session: Session, socket: WhatsAppSocket): Promise<boolean> {
  const answer = socket.fetchAccountReachoutTimelock().catch(() => undefined);
  // The library waits a minute for the answer of a line that is gone.
  const lock = await Promise.race([answer, socket.ended.then(() => undefined)]);
  // The library also tells it like news. Whoever asks wants it noted by now.
  if (lock) await noteLock(session, lock);
  return lock?.isActive === true;
}

async function noteLock(session: Session, { isActive, timeEnforcementEnds }: ReachoutTimelockState) {
  const { repository, publish } = session.needs;
  const end = timeEnforcementEnds?.getTime() ?? chatTime() + USUAL_LOCK_MS;
  const until = isActive ? new Date(end).toISOString() : null;
  const show = async () => {
    const account = await repository.accountOfAnyOwner(session.id);
    const connectionInfo = { ...session.info };
    if (account) publish('account.connection.changed', session.id, { ...account, connectionInfo });
  };
  const isNew = await repository.lockNewChats(session.id, until);
  const leftMs = Math.max(0, end - chatTime());
  if (isActive) session.startTimer('newChats', leftMs, () => session.run('new-chat-lock', show));
  else session.stopTimer('newChats');
  if (isNew) await show();
}
