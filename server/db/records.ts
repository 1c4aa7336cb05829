import { databaseTimestamp } from './engine/database-timestamp.ts';

/** The current time as ISO 8601 in UTC with milliseconds. */
export const now = () => new Date().toISOString();

/** The form in which a time goes to a true time column. */
export const dbTime = databaseTimestamp;

/** Flags come back as booleans, numbers or text, depending on engine and column. */
export const toBoolean = (value: unknown) => value === true || value === 1 || value === '1';

/** The list in a JSON column; the fallback for anything else that may stand there. */
export function parseJsonArray<Item = unknown>(value: unknown, fallback: Item[] = []): Item[] {
  if (typeof value !== 'string') return fallback;
  try {
    const parsed: unknown = JSON.parse(value);
    return Array.isArray(parsed) ? parsed : fallback;
  } catch {
    return fallback;
  }
}

/** A record as its columns hold it: the named fields are still to be read from their stored form. */
export type Stored<Full, Unread extends keyof Full> = Omit<Full, Unread> & Record<Unread, unknown>;

/**
 * In the place of an owner: the installation's own preferences. Some of them every owner starts with, and an account that
 * belongs to nobody goes by them.
 */
export const SHARED_PREFERENCES = 'default';

/** For operations that never answer without an owner; the types alone do not keep an empty text out. */
export function requireOwner(owner: string): void {
  if (!owner) throw new Error('Owner identity required');
}
