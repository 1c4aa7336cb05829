import { z } from 'zod';

// What the fields of many forms have in common.

/** Words copied out of a PDF hold one where a line had broken them. No workbook with it opens. */
const noCharacter = /[\uFFFE\uFFFF]/g;
export const text = (limit: number) =>
  z
    .string()
    .overwrite((value) => value.replace(noCharacter, ''))
    .trim()
    .max(limit);
export const requiredText = (limit: number) => text(limit).min(1);
export const percent = (limit: number) => z.number().min(0).max(limit);
/** A day that exists, as "YYYY-MM-DD". */
export const calendarDaySchema = z.iso.date('日期无效');
