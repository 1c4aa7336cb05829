/** Of the six connections that a browser opens to a server. Reading finds another, also beside translations. */
let free = 2;
const FIRST_TURN_MS = 1000;

interface Turn {
  isOver: boolean;
  end: AbortController;
}

const turns = new Set<Turn>();
const waiting: (() => void)[] = [];

/**
 * For requests that are answered only when a message has left: on a dead line that may take hours. While others wait, one
 * that has had its turn gives its connection up and asks again later. The server knows the message by its id, so that it
 * stays one.
 */
export async function inTurn<Answer>(ask: (signal: AbortSignal) => Promise<Answer>): Promise<Answer> {
  // Ever longer, so that a large file comes through on a slow connection too.
  for (let turnMs = FIRST_TURN_MS; ; turnMs *= 2) {
    if (free > 0) free--;
    else await connectionOfAnother();
    const turn: Turn = { isOver: false, end: new AbortController() };
    turns.add(turn);
    const timer = setTimeout(() => {
      turn.isOver = true;
      makeRoom();
    }, turnMs);
    try {
      return await ask(turn.end.signal);
    } catch (error) {
      if (!turn.end.signal.aborted) throw error;
    } finally {
      clearTimeout(timer);
      turns.delete(turn);
      const next = waiting.shift();
      if (next) next();
      else free++;
    }
  }
}

function connectionOfAnother(): Promise<void> {
  const handedOver = new Promise<void>((resolve) => waiting.push(resolve));
  makeRoom();
  return handedOver;
}

function makeRoom(): void {
  if (waiting.length === 0) return;
  const longest = [...turns].find(({ isOver, end }) => isOver && !end.signal.aborted);
  longest?.end.abort();
}
