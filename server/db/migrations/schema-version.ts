import type { DatabaseTransaction } from '../engine/database.ts';

/** One step of the schema, the same on every engine. Once it is on the main branch, it never changes. */
export interface SchemaVersion {
  readonly version: number;
  readonly name: string;
  /** On MySQL it runs again from its start after an interruption, and meets what it has done. */
  apply(transaction: DatabaseTransaction): Promise<void>;
}

/** The versions that a database has passed, and how it passes another one. */
export interface Ledger {
  passed: ReadonlySet<number>;
  pass(version: SchemaVersion): Promise<void>;
}
