import { z } from 'zod';
import { idSchema, repeatable } from '../ids.ts';
import { E164_PHONE_PATTERN } from '../types.ts';

// What the page sends to link a number, to reach Meta and to route leads.

const name = z.string().trim().min(1).max(80);
const label = z.string().trim().max(80);
const priority = z.int().min(0).max(10_000);

export const accountSchema = z.object({
  name,
  provider: z.enum(['demo', 'whatsapp_web', 'meta']),
  phone: z.string().trim().max(40).optional(),
  purposeLabel: label.optional(),
  leadTypes: z.array(z.string().trim().min(1).max(40)).max(20).optional(),
  region: label.optional(),
  priority: priority.optional(),
  riskAccepted: z.boolean().optional(),
  ...repeatable,
});
export type AccountInput = z.infer<typeof accountSchema>;

/** With `retryOnly` a code that may still come is waited for. */
export const loginPauseSchema = z.object({ retryOnly: z.boolean().optional() });

export const pairingSchema = z.strictObject({
  phone: z.string().trim().regex(E164_PHONE_PATTERN, '请输入带国家码的完整手机号'),
});

/** Meta numbers all that it keeps. */
const metaId = (what: string) =>
  z.string().trim().min(4).max(40).regex(/^\d+$/, `${what} must contain only digits`);
const secret = (limit: number) => z.string().min(8).max(limit);

export const metaAppSchema = z.object({
  name,
  appId: metaId('Meta App ID'),
  appSecret: secret(500),
  verifyToken: secret(500),
});
export type MetaAppInput = z.infer<typeof metaAppSchema>;

export const metaConfigurationSchema = z.object({
  appConfigId: idSchema,
  wabaId: metaId('WABA ID'),
  phoneNumberId: metaId('Phone Number ID'),
  accessToken: secret(2000),
  graphApiVersion: z
    .string()
    .trim()
    .regex(/^v\d+\.\d+$/, 'Graph API version must look like v23.0'),
});
export type MetaConfigurationInput = z.infer<typeof metaConfigurationSchema>;

const requiredProvider: Partial<Record<string, string>> = {
  free_first: 'whatsapp_web',
  official_first: 'meta',
};

export const integrationPreferenceSchema = z
  .object({
    strategy: z.enum(['free_first', 'official_first', 'hybrid']),
    defaultProvider: z.enum(['whatsapp_web', 'meta']),
  })
  .superRefine(({ strategy, defaultProvider }, context) => {
    const required = requiredProvider[strategy] ?? defaultProvider;
    if (required === defaultProvider) return;
    const message = `${strategy} requires ${required} as the default provider`;
    context.addIssue({ code: 'custom', path: ['defaultProvider'], message });
  });
export type IntegrationPreferenceInput = z.infer<typeof integrationPreferenceSchema>;

export const routingRuleSchema = z
  .object({
    name,
    leadType: label.default(''),
    region: label.default(''),
    preferredAccountId: idSchema,
    fallbackAccountId: idSchema.nullable().default(null),
    priority: priority.default(100),
    enabled: z.boolean().default(true),
  })
  .refine((rule) => rule.fallbackAccountId !== rule.preferredAccountId, {
    path: ['fallbackAccountId'],
    message: 'Fallback account must differ from the preferred account',
  });

export const leadSchema = z.object({ leadType: z.string().default(''), region: z.string().default('') });
