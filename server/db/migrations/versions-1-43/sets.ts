/** Few enough for one statement. */
const SET_SIZE = 500;

/** Hands on all rows, many at a time: whoever starts the program waits for each statement. */
export async function inSets<Row>(
  rows: readonly Row[],
  handle: (set: Row[]) => Promise<void>,
): Promise<void> {
  for (let start = 0; start < rows.length; start += SET_SIZE) {
    await handle(rows.slice(start, start + SET_SIZE));
  }
}
