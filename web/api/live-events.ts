import { type QueryKey, replaceEqualDeep } from '@tanstack/react-query';
import type { RealtimeEvent } from '../../shared/realtime-event.ts';
import { afterEvent } from './family-rules.ts';
import { queryClient } from './query-client.ts';
import { refreshSoon } from './refresh-soon.ts';

/** Events mostly come in groups. */
const GATHER_MS = 40;
/** Under a stream of events the page rests so many times as long as it took to draw: the user types on. */
const REST = 3;
/** An answer that so many events overtook is read anew. One that never comes must not fill the memory. */
const MOST_MISSED = 1000;

let gathered: RealtimeEvent[] = [];
let isApplying = false;
/** For each reading that is under way, what has come since it began. */
const runningReadings = new Set<RealtimeEvent[]>();

/** Brings what the page has read in line with what the server tells. */
export function takeEvent(event: RealtimeEvent): void {
  for (const missed of runningReadings) if (missed.length <= MOST_MISSED) missed.push(event);
  gathered.push(event);
  if (!isApplying) applyInTurn();
}

async function applyInTurn(): Promise<void> {
  isApplying = true;
  await pause(GATHER_MS);
  while (gathered.length > 0) {
    const beganAt = performance.now();
    applyGathered();
    // By then it has been drawn.
    await pause(0);
    await pause(REST * (performance.now() - beganAt));
  }
  isApplying = false;
}

const pause = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds));

/** The answer of a reading, which may be older than the events that came while it was on its way. */
export async function withLaterEvents<Data>(queryKey: QueryKey, reading: Promise<Data>): Promise<Data> {
  const missed: RealtimeEvent[] = [];
  runningReadings.add(missed);
  try {
    const answer = await reading;
    if (missed.length <= MOST_MISSED) return afterEvents(queryKey, answer, missed);
    refreshSoon(queryKey);
    return answer;
  } finally {
    runningReadings.delete(missed);
  }
}

function applyGathered(): void {
  const events = gathered;
  gathered = [];
  for (const query of queryClient.getQueryCache().getAll()) {
    const { data } = query.state;
    // A first answer takes them in when it comes.
    if (data === undefined) continue;
    const next = replaceEqualDeep(data, afterEvents(query.queryKey, data, events));
    // Not as an answer of the server's: what is old, or marked as old, stays so.
    if (next !== data) query.setState({ data: next });
  }
}

function afterEvents<Data>(queryKey: QueryKey, known: Data, events: readonly RealtimeEvent[]): Data {
  let current = known;
  for (const event of events) {
    const next = afterEvent(queryKey, current, event);
    if (next === undefined) refreshSoon(queryKey);
    else current = next as Data;
  }
  return current;
}
