import { repeatHistory } from './history-sets.ts';
import { handleKeptMessages, unfinishedText } from './inbound.ts';
import { type KeptMessage, listCopies, revivedMessage } from './kept-copies.ts';
import type { Session } from './sessions.ts';

const PAUSE_MS = 30_000;
const TIMED_REPEATS = 3;

/**
 * To be called after every event: takes up messages whose sender has become known, or of whom nothing more will be
 * told, and lets what has failed wait for another try. To wait for a sender is no failure.
 */
export function followUp(session: Session): void {
  if (session.isOffline) return;
  const { waitingMessages, failedMessages, failedHistory, needs } = session;
  void needs.history.pending(session.id, waitingMessages.size + failedMessages.size).catch(() => {});
  const isKnown = [...waitingMessages.values()].some((lid) => session.phones.has(lid));
  if (isKnown || (waitingMessages.size > 0 && !session.isHistoryComing)) repeat(session);
  else if (failedMessages.size + failedHistory.size > 0) repeatLater(session);
  else session.repeats = 0;
}

/** Takes up all that is left: of an earlier run, of a failure, or of senders who were not known. */
export function repeat(session: Session): void {
  session.run('messages.upsert', () => repeatAll(session).finally(() => followUp(session)));
}

function repeatLater(session: Session): void {
  if (session.hasTimer('replay') || session.repeats > TIMED_REPEATS) return;
  session.repeats++;
  if (session.repeats > TIMED_REPEATS) {
    const note = '本地历史保存重试 3 次仍未完成；已保留恢复记录，请检查磁盘和连接后重启重试';
    void session.needs.history.failure(session.id, note).catch(() => {});
    return;
  }
  session.startTimer('replay', PAUSE_MS, () => repeat(session));
}

/** Messages come first: a long history must not hold them up. */
async function repeatAll(session: Session): Promise<void> {
  // One that has not begun yet finds what is left by then.
  session.nextRepeat ??= session.shared.arrivals.run(session.id, () => {
    session.nextRepeat = undefined;
    return repeatMessages(session);
  });
  await session.nextRepeat;
  session.repeatingHistory ??= repeatHistory(session).finally(() => {
    session.repeatingHistory = undefined;
  });
  await session.repeatingHistory;
}

async function repeatMessages(session: Session): Promise<void> {
  const { history } = session.needs;
  const copies = await listCopies<KeptMessage>(session, 'inbound-replay');
  const messages = [...session.unkeptMessages];
  session.waitingMessages.clear();
  session.failedMessages.clear();
  const isHistoryWanted = !(await history.isCancelled(session.id));
  for (const { id, open } of copies) {
    try {
      const { item, historical, isFromHistory = false } = open();
      if (isHistoryWanted || !isFromHistory)
        messages.push({ item: revivedMessage(item), historical, isFromHistory });
    } catch {
      session.failedMessages.add(id);
      session.report('messages.upsert', new Error(unfinishedText));
    }
  }
  for (const { message, historical } of await handleKeptMessages(session, messages)) {
    if (historical) await history.recovered(session.id, message.conversationId, message.id);
  }
}
