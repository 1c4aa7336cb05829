import { z } from 'zod';

// What the fields of many forms have in common.

export const text = (limit: number) => z.string().trim().max(limit);
export const requiredText = (limit: number) => text(limit).min(1);
export const percent = (limit: number) => z.number().min(0).max(limit);
