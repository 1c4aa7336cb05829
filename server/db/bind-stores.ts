import type { Database } from './engine/database.ts';

export type BoundStore<Store> = {
  [Name in keyof Store]: Store[Name] extends (handle: Database, ...args: infer Arguments) => infer Result
    ? (...args: Arguments) => Result
    : never;
};

/** What is in every one of them, where each stands alone in a function's argument. */
type Joined<Stores> = (Stores extends Stores ? (store: BoundStore<Stores>) => void : never) extends (
  joined: infer All,
) => void
  ? All
  : never;

/**
 * The functions of stores on one handle, for their service: `bindStores(database, products).listProducts(owner)`. A
 * store is an object of plain functions whose first argument is the handle or a transaction.
 */
export function bindStores<Stores extends object[]>(
  database: Database,
  ...stores: Stores
): Joined<Stores[number]> {
  const bound: Record<string, unknown> = {};
  for (const [name, operation] of stores.flatMap((store) => Object.entries(store))) {
    if (name in bound) throw new Error(`Two stores have a function "${name}"`);
    bound[name] = operation.bind(null, database);
  }
  return bound as Joined<Stores[number]>;
}
