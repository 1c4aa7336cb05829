import { uptime } from 'node:os';

// What customers write carries the time of its channel, and so does all else in a chat. This computer's clock may be minutes
// away from that, or a year. The channels agree with each other, so the whole process has one difference.

/** So little says nothing: channels give whole seconds, and their word takes a moment to get here. */
const TOLERANCE_MS = 2000;
/** Channels don't stray further from each other. */
const MOST_EARLY_MS = 60_000;

/** No channel tells a time outside of these; what does is a mistake, such as 0 or the largest number there is. */
const EARLIEST = Date.UTC(2020, 0);
const LATEST = Date.UTC(2100, 0);

/** How far the channels are ahead of this computer's clock; 0 until one of them has told its time. */
let aheadMs = 0;
let isTold = false;
const told = Promise.withResolvers<void>();
/** This computer's clock against one that nobody can set, and that goes on while the computer sleeps. */
const readOffset = () => Date.now() - uptime() * 1000;
let clockOffset = readOffset();

/** The channels' time in ms, now or when this computer's clock shows something else. */
export function chatTime(local: number = Date.now()): number {
  const offset = readOffset();
  const setBy = offset - clockOffset;
  if (Math.abs(setBy) > TOLERANCE_MS) {
    clockOffset = offset;
    if (isTold) aheadMs -= setBy;
  }
  return local + aheadMs;
}

/** The same as ISO 8601 in UTC, for what we say and what becomes of it. */
export const chatNow = () => new Date(chatTime()).toISOString();

/** Whether a channel has told its time since the start. */
export const isChatTimeTold = () => isTold;

/** Kept when one does. */
export const chatTimeTold = told.promise;

/** A channel says what time it is, in ms. */
export function tellChatTime(time: number): void {
  if (!(time > EARLIEST && time < LATEST)) return;
  const lateBy = chatTime() - time;
  if (lateBy < 0 || lateBy > TOLERANCE_MS) aheadMs -= lateBy;
  isTold = true;
  told.resolve();
}

/**
 * A message has just come in that was written then. It is as late as that, and may be much later. Gives the time back, or
 * nothing for one that cannot be.
 */
export function noteWrittenAt(time: string | null | undefined): string | undefined {
  const writtenAt = Date.parse(time ?? '');
  if (!time || !(writtenAt < LATEST)) return undefined;
  const earlyBy = writtenAt - chatTime();
  // Once a channel has told its time, one message with a wrong date doesn't move everybody's.
  if (earlyBy > 0 && (!isTold || earlyBy < MOST_EARLY_MS)) aheadMs += earlyBy;
  return time;
}
