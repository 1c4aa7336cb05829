import { z } from 'zod';
import { text } from '../field-schemas.ts';
import { idSchema } from '../ids.ts';
import { authorizationSchema, publicFactSchema } from './business-records.ts';

const receptionLanguages = ['auto', 'en', 'zh-CN', 'es', 'pt', 'fr', 'de', 'ru', 'ar', 'ja', 'ko'] as const;

/** What an owner decides about AI reception. */
export const receptionInputSchema = z.strictObject({
  enabled: z.boolean(),
  /** The model service that answers. */
  providerId: idSchema.nullable(),
  accountIds: z.array(idSchema).max(50),
  companyInfo: text(6000),
  instructions: text(6000),
  /** `auto` follows the customer. */
  language: z.enum(receptionLanguages),
  /** How long a customer has to be quiet before an answer is prepared. */
  debounceSeconds: z.int().min(2).max(15),
  dailyLimit: z.int().min(1).max(1000),
  allowQuotedPrices: z.boolean(),
  /** From the first message of a burst on. */
  maxWaitSeconds: z.int().min(2).max(120).default(15),
  /** Counts in the demo only: on a real channel a person confirms each reply. */
  deliveryMode: z.enum(['review', 'automatic']).default('review'),
  publicFacts: z.array(publicFactSchema).max(200).default([]),
  authorizations: z.array(authorizationSchema).max(200).default([]),
});

export type ReceptionInput = z.infer<typeof receptionInputSchema>;

export interface ReceptionSettings extends ReceptionInput {
  /** Another one after each save. A reply that was made under another one is never sent. */
  revision: string;
  /** When reception was last switched on; null while it is off. */
  enabledAt: string | null;
}

export function defaultReception(): ReceptionSettings {
  return {
    enabled: false,
    providerId: null,
    accountIds: [],
    companyInfo: '',
    instructions: '',
    language: 'auto',
    debounceSeconds: 4,
    dailyLimit: 100,
    allowQuotedPrices: false,
    maxWaitSeconds: 15,
    deliveryMode: 'review',
    publicFacts: [],
    authorizations: [],
    revision: 'initial',
    enabledAt: null,
  };
}
