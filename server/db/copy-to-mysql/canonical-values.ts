import type { Hash } from 'node:crypto';
import { databaseTimestamp } from '../engine/database-timestamp.ts';
import type { SqlValue } from '../engine/parameter-values.ts';
import type { CatalogueTable } from '../schema/table-catalogue.ts';

export type Row = Record<string, SqlValue>;

// PostgreSQL keeps these two as binary fractions, MySQL with three decimals.
const thousandths = new Set(['confidence', 'confidence_threshold']);

/** Feeds one row into the hashes of its table. Equal rows give equal hashes, whichever engine they were read from. */
export function updateHashes(
  hashes: { primaryKey: Hash; content: Hash },
  table: CatalogueTable,
  row: Row,
): void {
  const values = (columns: readonly string[]) =>
    JSON.stringify(columns.map((column) => canonicalValue(table, column, row[column])));
  hashes.primaryKey.update(`${values(table.primaryKey)}\n`);
  hashes.content.update(`${values(table.columns)}\n`);
}

function canonicalValue(table: CatalogueTable, column: string, value: SqlValue) {
  if (value === null || value === undefined) return null;
  if (table.temporalColumns.includes(column)) return normalizeTemporal(value);
  if (thousandths.has(column)) return String(inThousandths(value));
  if (value instanceof Uint8Array) return { base64: Buffer.from(value).toString('base64') };
  if (typeof value === 'boolean') return value ? '1' : '0';
  return String(value);
}

/** The value that MySQL stores for one of PostgreSQL. */
export function mysqlValue(table: CatalogueTable, column: string, value: SqlValue): SqlValue {
  if (value === null || value === undefined) return null;
  if (table.temporalColumns.includes(column)) return databaseTimestamp(normalizeTemporal(value) ?? '');
  return thousandths.has(column) ? inThousandths(value) : value;
}

/** The instant as ISO 8601 text in UTC with milliseconds. Text without a zone, as the servers write it, is UTC. */
export function normalizeTemporal(value: unknown): string | null {
  if (value === null || value === undefined) return null;
  const withoutZone = /^(\d{4}-\d\d-\d\d) (\d\d:\d\d:\d\d(?:\.\d+)?)$/.exec(String(value));
  const instant =
    value instanceof Date
      ? value
      : new Date(withoutZone ? `${withoutZone[1]}T${withoutZone[2]}Z` : `${value}`);
  if (Number.isNaN(instant.getTime())) throw new Error(`Invalid temporal database value: ${value}`);
  return instant.toISOString();
}

const inThousandths = (value: SqlValue) => Number(Number(value).toFixed(3));
