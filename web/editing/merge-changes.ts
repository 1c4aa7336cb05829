declare class MergeMark {
  private readonly isMerged: true;
}

/**
 * What may be written into a record that exists. Only this file gives it, and a copy with other fields has lost it: a form
 * that sends back what it had read doesn't compile.
 */
export type Merged<Value> = Value & MergeMark;

/** One field alone, which a tick or a choice sets by itself: nothing that was read goes along. */
export type Choice<Fields, Name extends keyof Fields = keyof Fields> = {
  [One in Name]-?: Required<Pick<Fields, One>> & { readonly [Other in Exclude<keyof Fields, One>]?: never };
}[Name];

/** One text among many that are typed, and what stood there before. */
export interface TypedText {
  text: string;
  before: string;
}

interface Edit<Fields> {
  /** The whole record as it is to be. */
  whole: Merged<Fields>;
  /** Nothing but what the user changed. */
  changes: Merged<Partial<Fields>>;
}

/** Refuses an edit: both changed the same thing. */
export class ChangedElsewhere extends Error {
  override readonly name = 'ChangedElsewhere';

  constructor() {
    super('设置已在另一处修改，本次填写尚未保存；请核对后再保存');
  }
}

/**
 * The one way to edit a record: what a user changed since the form was filled, laid over what is stored now. `latest` is
 * read right before it is written.
 */
export function overLatest<Fields extends object>(
  typed: Fields,
  filledFrom: Fields,
  latest: Fields,
): Edit<Fields> {
  const { value, collides } = mergeChanges(typed, filledFrom, latest);
  if (collides) throw new ChangedElsewhere();
  const changed = Object.entries(value).filter(
    ([field]) => !same(typed[field as keyof Fields], filledFrom[field as keyof Fields]),
  );
  return {
    whole: value as Merged<Fields>,
    changes: Object.fromEntries(changed) as Merged<Partial<Fields>>,
  };
}

/** The same for what a button changes by itself in what was read right before. */
export function changeLatest<Fields extends object>(
  latest: Fields,
  changes: Partial<Fields>,
): Merged<Fields> {
  return overLatest({ ...latest, ...changes }, latest, latest).whole;
}

/** All of it was typed or chosen just now: nothing that was read goes along. */
export function allNew<Fields>(fields: Fields): Merged<Fields> {
  return fields as Merged<Fields>;
}

/** Some fields, for a record that is written in parts. */
export function partOf<Fields extends object, Name extends keyof Fields>(
  merged: Merged<Fields>,
  ...names: Name[]
): Merged<Pick<Fields, Name>> {
  const given = names.filter((name) => name in merged);
  return Object.fromEntries(given.map((name) => [name, merged[name]])) as Merged<Pick<Fields, Name>>;
}

/** The same record in another form, such as the one that the server takes. */
export function inForm<Fields, Other>(
  merged: Merged<Fields>,
  change: (fields: Fields) => Other,
): Merged<Other> {
  return change(merged) as Merged<Other>;
}

/**
 * What a user changed, laid over what others have stored since the user read it: of an object field by field, of a list
 * line by line. Where both changed the same thing it collides, and is as typed.
 */
export function mergeChanges<Value>(
  typed: Value,
  read: Value,
  stored: Value,
): { value: Value; collides: boolean } {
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
      const merged = fields.map((field) => [field, merge(mine[field], base[field], theirs[field])]);
      return { ...Object.fromEntries(merged), ...mergePrice(mine, base, theirs) };
    }
    collides = true;
    return mine;
  }

  /** An amount that was typed in dollars is none in euros, and one for a container none for a ton. */
  function mergePrice(mine: Fields, base: Fields, theirs: Fields): Fields {
    const [typed, read, stored] = [mine, base, theirs].map(priceOf);
    if (same(typed, read)) return stored ?? {};
    if (!same(stored, read) && !same(stored, typed)) collides = true;
    return typed ?? {};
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

type Fields = Record<string, unknown>;

const priceFields = ['amount', 'rate', 'currency', 'basis', 'unit', 'containerType'];

/** What only together says what is paid; nothing of a record without a currency. */
export function priceOf(record: object): Fields {
  const fields = 'currency' in record ? priceFields.filter((field) => field in record) : [];
  return Object.fromEntries(fields.map((field) => [field, record[field as keyof typeof record]]));
}

function isRecord(value: unknown): value is Fields {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}
