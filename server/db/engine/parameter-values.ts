import { type DatabaseTimestamp, isDatabaseTimestamp } from './database-timestamp.ts';

/** What a statement takes as a parameter. */
export type SqlValue = string | number | bigint | boolean | null | undefined | Uint8Array | DatabaseTimestamp;

/** The placeholders of a list, since each of its values is a parameter: `$3, $4` for two values from 3 on. */
export const parameterList = (values: readonly SqlValue[], first: number) =>
  values.map((_, index) => `$${first + index}`).join(', ');

export function postgresParams(params: readonly SqlValue[]): SqlValue[] {
  return params.map((value) => {
    const param = checkedValue(value);
    return isDatabaseTimestamp(param) ? param.iso : param;
  });
}

export function mysqlParam(value: SqlValue): SqlValue {
  const param = checkedValue(value);
  return isDatabaseTimestamp(param) ? param.iso.replace('T', ' ').replace(/Z$/, '') : param;
}

/**
 * Types end where data from outside begins: in place of one `?`, the MySQL client writes an array as several
 * values and NaN as a column name, and so changes the statement.
 */
function checkedValue(value: SqlValue): SqlValue {
  switch (typeof value) {
    case 'string':
      // PostgreSQL stores no U+0000, and a message that holds one must not be lost.
      return value.includes('\0') ? value.replaceAll('\0', '') : value;
    case 'number':
      if (Number.isFinite(value)) return value;
      throw new Error(`${value} cannot be an SQL parameter`);
    case 'undefined':
      return null;
    case 'bigint':
    case 'boolean':
      return value;
    default:
      if (value === null || value instanceof Uint8Array || isDatabaseTimestamp(value)) return value;
      throw new Error(`${Array.isArray(value) ? 'An array' : 'An object'} cannot be an SQL parameter`);
  }
}
