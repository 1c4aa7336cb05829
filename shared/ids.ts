import { z } from 'zod';
import { earliestInstant } from './calendar-day.ts';

/** 8-4-4-4-12 hexadecimal digits. Stored and restored rows hold ids whose version digit is no real UUID version. */
export const idSchema = z.guid();

/** Of a record that is to be made: with it the same request again, after a lost answer, makes no second one. */
export const repeatable = { requestId: idSchema.optional() };

/** A date and time with seconds and with "Z" or a numeric offset, so that it names one instant everywhere. */
export const instantSchema = z.iso.datetime({ offset: true }).refine(isStorable, '时间超出范围');

/** Its offset may lead out of the years with four digits. */
function isStorable(time: string): boolean {
  const instant = Date.parse(time);
  return instant >= Date.parse(earliestInstant) && instant < Date.UTC(10_000, 0);
}
