import { queries } from './query-table.ts';

type Keys<Entry> = Entry extends { queryKey: infer Key }
  ? Key
  : Entry extends (of: infer Of) => { queryKey: infer Key }
    ? (of?: Of) => Key
    : never;

/** The names under which the page keeps what it read, for those who change it there or have it read again. */
export const queryKeys = Object.fromEntries(
  Object.entries(queries).map(([name, entry]) => [
    name,
    typeof entry === 'function' ? (of: never) => entry(of).queryKey : entry.queryKey,
  ]),
) as { [Name in keyof typeof queries]: Keys<(typeof queries)[Name]> };
