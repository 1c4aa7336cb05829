import { z } from 'zod';

/** 8-4-4-4-12 hexadecimal digits. Stored and restored rows hold ids whose version digit is no real UUID version. */
export const idSchema = z.guid();

/** A date and time with seconds and with "Z" or a numeric offset, so that it names one instant everywhere. */
export const instantSchema = z.iso.datetime({ offset: true });
