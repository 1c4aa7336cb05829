/** One step of the schema on the embedded engine and on PostgreSQL. A released step is never changed. */
export interface Migration {
  readonly version: number;
  readonly name: string;
  /** Statements separated by semicolons. */
  readonly sql: string;
}
