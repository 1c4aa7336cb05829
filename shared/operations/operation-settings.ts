import { z } from 'zod';

/** The two hourly limits are kept for stored files; sending is paced by the queue alone. */
export const operationSettingsSchema = z.strictObject({
  updateFeedUrl: z
    .string()
    .trim()
    .max(2048)
    .refine((url) => url === '' || /^https?:\/\//.test(url), '请输入 http:// 或 https:// 地址')
    .default(''),
  conversationHourlyLimit: z.int().min(1).max(10_000).default(60),
  globalHourlyLimit: z.int().min(1).max(100_000).default(300),
});
export type OperationSettings = z.infer<typeof operationSettingsSchema>;
