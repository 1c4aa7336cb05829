export interface PostgresStatements {
  readonly version: number;
  readonly name: string;
  /** Separated by semicolons. */
  readonly sql: string;
}
