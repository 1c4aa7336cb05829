import { z } from 'zod';
import { idSchema } from '../ids.ts';
import { E164_PHONE_PATTERN } from '../types.ts';

// What the page sends to add and to change contacts.

export const phoneSchema = z.string().trim().regex(E164_PHONE_PATTERN, 'Phone must use strict E.164 format');

export const manualContactSchema = z.object({
  accountId: idSchema,
  displayName: z.string().trim().min(1).max(80),
  phone: phoneSchema,
  createCrmContact: z.boolean().default(false),
});

export const contactAliasSchema = z.strictObject({ alias: z.string().trim().max(160) });

export const contactDetailsSchema = z.strictObject({
  phone: z.string().regex(E164_PHONE_PATTERN, '请填写含国家码的电话号码，如 +8613800138000'),
  company: z.string().trim().max(200),
});
export type ContactDetails = z.infer<typeof contactDetailsSchema>;

/** A customer as the CRM sends it. */
const externalContactSchema = z.object({
  id: z.string().trim().min(1).max(191),
  name: z.string().trim().min(1).max(120),
  phone: phoneSchema,
});
export type ExternalContact = z.infer<typeof externalContactSchema>;

export const crmContactImportSchema = z.object({
  accountId: idSchema,
  externalContact: externalContactSchema.optional(),
});
