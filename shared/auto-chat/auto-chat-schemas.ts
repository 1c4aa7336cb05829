import { z } from 'zod';
import { requiredText, text } from '../field-schemas.ts';
import { idSchema } from '../ids.ts';

const engineSchema = z.enum(['auto', 'rules', 'ai', 'cli']);
const hour = z.int().min(0).max(23);

/** A zone that this machine's time functions know. */
const zoneSchema = requiredText(64).refine((zone) => {
  try {
    return Boolean(new Intl.DateTimeFormat('en', { timeZone: zone }));
  } catch {
    return false;
  }
}, '时区无法识别');

export const autoChatSettingsSchema = z.object({
  enabled: z.boolean(),
  mode: z.enum(['off', 'draft', 'auto']),
  engine: engineSchema.optional(),
  accountId: idSchema.nullable().optional(),
  profileId: requiredText(191).nullable().optional(),
  providerId: idSchema.nullable().optional(),
  cliModel: text(64).optional(),
  cliEffort: text(16).optional(),
  language: requiredText(32).optional(),
  tone: text(64).optional(),
  dailyLimit: z.int().min(0).max(1000).optional(),
  minIntervalMinutes: z.int().min(0).max(1440).optional(),
  activeHoursStart: hour.optional(),
  activeHoursEnd: hour.optional(),
  timezone: zoneSchema.optional(),
  escalateKeywords: z.array(requiredText(40)).max(50).optional(),
  guardrails: z.array(requiredText(300)).max(30).optional(),
  confidenceThreshold: z.number().min(0).max(1).optional(),
});

export type AutoChatSettingsInput = z.infer<typeof autoChatSettingsSchema>;

const composeMessageSchema = z.object({
  direction: z.enum(['inbound', 'outbound']),
  body: z.string().max(4000),
  occurredAt: text(40).default(''),
  /** The Chinese text that the companion shows. It helps to find answers, and no model reads it. */
  zh: z.string().max(4000).default(''),
});

/** An open chat as the browser companion reads it from the page, oldest first. */
export const composeSchema = z.object({
  messages: z.array(composeMessageSchema).min(1).max(40),
  contact: z
    .object({ phone: text(32).default(''), name: text(180).default('') })
    .default({ phone: '', name: '' }),
  accountId: idSchema.nullable().optional(),
  engine: engineSchema.optional(),
  model: text(64).optional(),
  effort: text(16).optional(),
  language: text(32).optional(),
  tone: text(64).optional(),
});

export type ComposeInput = z.infer<typeof composeSchema>;
