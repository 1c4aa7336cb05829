/** An instant on its way to a true time column; every engine receives it in its own form. */
export interface DatabaseTimestamp {
  readonly kind: 'database-timestamp';
  /** ISO 8601 in UTC with milliseconds. */
  readonly iso: string;
}

export function databaseTimestamp(value: Date | string | number): DatabaseTimestamp {
  const instant = new Date(value);
  if (Number.isNaN(instant.getTime())) throw new Error(`Invalid database timestamp: ${value}`);
  return { kind: 'database-timestamp', iso: instant.toISOString() };
}

export function isDatabaseTimestamp(value: unknown): value is DatabaseTimestamp {
  return (
    typeof value === 'object' &&
    value !== null &&
    'kind' in value &&
    value.kind === 'database-timestamp' &&
    'iso' in value &&
    typeof value.iso === 'string'
  );
}

/** The ISO text of a time as the servers write it: `2024-05-01 16:09:10.123+08`, without an offset in UTC. */
export function instantText(serverText: string): string {
  const [, day, time, hours, minutes] = /^(\S+) ([\d:.]+)([+-]\d\d)?(:\d\d)?/.exec(serverText) ?? [];
  return new Date(`${day}T${time}${hours ? hours + (minutes ?? ':00') : 'Z'}`).toISOString();
}
