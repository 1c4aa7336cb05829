// What customers write carries the time of its channel, and so does all else in a chat. This computer's clock may be minutes
// away from that, or a year. The channels agree with each other, so the whole process has one difference.

/** So little says nothing: channels give whole seconds, and their word takes a moment to get here. */
const TOLERANCE_MS = 2000;

/** How far the channels are ahead of this computer's clock; 0 until one of them has told its time. */
let aheadMs = 0;
let isTold = false;
const told = Promise.withResolvers<void>();
/** This computer's clock against one that nobody can set. */
let clockOffset = Date.now() - performance.now();

/** The channels' time in ms, now or when this computer's clock shows something else. */
export function chatTime(local: number = Date.now()): number {
  const offset = Date.now() - performance.now();
  const setBy = offset - clockOffset;
  if (Math.abs(setBy) > TOLERANCE_MS) {
    clockOffset = offset;
    // Or the computer has slept. We are late then until a channel speaks, which does less harm than to be early.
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
  if (!(time > 0)) return;
  const lateBy = chatTime() - time;
  if (lateBy < 0 || lateBy > TOLERANCE_MS) aheadMs -= lateBy;
  isTold = true;
  told.resolve();
}

/** A message has just come in that was written then. It is as late as that, and may be much later. */
export function noteWrittenAt(time: string | undefined): void {
  const earlyBy = Date.parse(time ?? '') - chatTime();
  if (earlyBy > 0) aheadMs += earlyBy;
}
