/*
 * Checks that chat times follow the channels however wrong the computer's clock is. Each case
 * loads a fresh copy of the module under a faked Date, while performance.now() keeps running and
 * serves as the right time. Errors are compared in whole minutes.
 */
import { afterEach, expect, test, vi } from 'vitest';

const minute = 60_000;
const year = 365 * 24 * 60 * minute;
afterEach(() => vi.useRealTimers());

/** A new process whose clock is so far from the right time, and somebody who sets it. */
async function start(offByMs: number) {
  // The base lies in January 2027, inside the years that a channel may tell.
  const right = () => performance.now() + 1_800_000_000_000;
  vi.useFakeTimers({ toFake: ['Date'], now: right() + offByMs });
  // The difference is kept in module variables, so without this a case would inherit it from the
  // one before.
  vi.resetModules();
  const chat = await import('./chat-time.ts');
  return {
    ...chat,
    right,
    setClock: (newOffByMs: number) => vi.setSystemTime(right() + newOffByMs),
    /** How far what is stamped now is from the right time, in minutes. */
    error: () => Math.round(Math.abs(chat.chatTime() - right()) / minute),
  };
}

test.each([
  ['right', 0],
  ['two minutes fast', 2 * minute],
  ['a year fast', year],
  ['years slow, as with an empty battery', -7 * year],
])(
  'a chat has the time of its channel on a clock that is %s, and when that is set right',
  async (_, offBy) => {
    const { tellChatTime, noteWrittenAt, setClock, error, right, isChatTimeTold } = await start(offBy);
    expect(isChatTimeTold()).toBe(false);
    // Not a number, two times in 1970, one in 2106 and one far beyond: all outside the accepted
    // range.
    const nonsense = [Number.NaN, 0, 1000, 0xffffffff * 1000, right() * 1000];
    for (const time of nonsense) tellChatTime(time);
    expect(isChatTimeTold()).toBe(false);
    tellChatTime(right());
    expect([isChatTimeTold(), error()]).toEqual([true, 0]);
    // Old messages say nothing of the present time.
    noteWrittenAt(new Date(right() - 5 * minute).toISOString());
    noteWrittenAt(undefined);
    expect(noteWrittenAt('2106-02-07T06:28:15.000Z')).toBeUndefined();
    // A year early is more than the minute allowed once a channel has told its time, so nothing
    // moves.
    noteWrittenAt(new Date(right() + year).toISOString());
    expect(error()).toBe(0);
    setClock(0);
    expect(error()).toBe(0);
    setClock(year);
    expect(error()).toBe(0);
  },
);

test('before a channel has told its time, a message that comes in says how late it is at least', async () => {
  const { noteWrittenAt, error, right } = await start(-10 * minute);
  expect(error()).toBe(10);
  noteWrittenAt(new Date(right()).toISOString());
  expect(error()).toBe(0);
});
