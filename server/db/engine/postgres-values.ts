import { instantText } from './database-timestamp.ts';

const asWritten = (text: string) => text;

/**
 * How both PostgreSQL clients read these column types, by type number, so that every engine gives the same
 * values: times as ISO text, days as YYYY-MM-DD, and numbers that may exceed JavaScript's as decimal text.
 */
export const postgresParsers: Record<number, (text: string) => string> = {
  20: asWritten, // bigint
  1082: asWritten, // date
  1114: instantText, // timestamp
  1184: instantText, // timestamptz
  1700: asWritten, // numeric
};
