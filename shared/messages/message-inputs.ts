import { z } from 'zod';
import { phoneSchema } from '../contacts/contact-inputs.ts';
import { idSchema } from '../ids.ts';

// What the page sends to put a message into a conversation, and to keep attachments.

const sendTarget = {
  accountId: idSchema,
  /** Names one send of the account, however often it is asked for. */
  clientMessageId: z.string().min(8).max(100),
};

/** The run whose draft the text came from. */
const draftSource = { aiDraftRunId: idSchema.optional() };

export const messageSchema = z.object({
  ...sendTarget,
  ...draftSource,
  body: z.string().trim().min(1).max(10_000),
});

/** The query of an upload, whose body is the file itself. */
export const mediaUploadSchema = z.object({
  ...sendTarget,
  ...draftSource,
  kind: z.enum(['image', 'video', 'file']),
  fileName: z.string().trim().min(1).max(180),
  mimeType: z.string().trim().min(1).max(120),
  caption: z.string().trim().max(2000).default(''),
});
export type MediaUpload = z.infer<typeof mediaUploadSchema>;

export const templateMessageSchema = z.object({
  ...sendTarget,
  templateName: z
    .string()
    .trim()
    .max(512)
    .regex(/^[a-z0-9_]+$/, 'Template name must use lowercase letters, numbers, or underscores'),
  languageCode: z
    .string()
    .trim()
    .regex(/^[a-z]{2,3}(_[A-Z]{2})?$/, 'Template language must look like en_US'),
  bodyParameters: z.array(z.string().trim().min(1).max(1024)).max(20).default([]),
});

export const revocationSchema = z.object({ accountId: idSchema });

export const mediaRetentionSchema = z
  .object({ mode: z.enum(['immediate', 'days']), days: z.int().min(0).max(365) })
  .refine(({ mode, days }) => mode === 'days' || days === 0, {
    path: ['days'],
    error: '立即清理模式的天数必须为 0',
  })
  .refine(({ mode, days }) => mode === 'immediate' || days > 0, {
    path: ['days'],
    error: '保留模式至少为 1 天',
  });

/** What a customer writes whom the user of a demo account plays. */
export const demoMessageSchema = z.object({
  accountId: idSchema,
  displayName: z.string().trim().min(1).max(80),
  phone: phoneSchema,
  body: z.string().trim().min(1).max(10_000),
});
