interface Merged<Value> {
  value: Value;
  /** Both changed the same thing: it is as typed. */
  collides: boolean;
}

/**
 * What a user changed, laid over what others have stored since the user read it: of an object field by field, of a list
 * line by line.
 */
export function mergeChanges<Value>(typed: Value, read: Value, stored: Value): Merged<Value> {
  let collides = false;

  function merge(mine: unknown, base: unknown, theirs: unknown): unknown {
    if (same(mine, base)) return theirs;
    if (same(theirs, base) || same(theirs, mine)) return mine;
    if (Array.isArray(mine) && Array.isArray(base) && Array.isArray(theirs)) {
      const isSameSize = mine.length === base.length && theirs.length === base.length;
      return isSameSize && mine.every(isRecord)
        ? mergeRows(mine, base, theirs)
        : mergeLines(mine, base, theirs);
    }
    if (isRecord(mine) && isRecord(base) && isRecord(theirs)) {
      const fields = Object.keys({ ...theirs, ...mine });
      return Object.fromEntries(
        fields.map((field) => [field, merge(mine[field], base[field], theirs[field])]),
      );
    }
    collides = true;
    return mine;
  }

  /** Some are known by their place. Two halves of two rows make no third one. */
  function mergeRows(mine: unknown[], base: unknown[], theirs: unknown[]): unknown[] {
    return mine.map((row, place) => {
      if (same(row, base[place])) return theirs[place];
      if (!same(theirs[place], base[place]) && !same(theirs[place], row)) collides = true;
      return row;
    });
  }

  function mergeLines(mine: unknown[], base: unknown[], theirs: unknown[]): unknown[] {
    const removed = base.filter((line) => !has(mine, line));
    const added = mine.filter((line) => !has(base, line) && !has(theirs, line));
    // A changed line is one that went and one that came.
    if (added.length > 0 && removed.some((line) => !has(theirs, line))) collides = true;
    return [...theirs.filter((line) => !has(removed, line)), ...added];
  }

  return { value: merge(typed, read, stored) as Value, collides };
}

export function same(left: unknown, right: unknown): boolean {
  return JSON.stringify(left) === JSON.stringify(right);
}

function has(lines: unknown[], line: unknown): boolean {
  return lines.some((other) => same(other, line));
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}
