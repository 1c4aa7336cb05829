import { z } from 'zod';
import { percent, requiredText, text } from '../field-schemas.ts';
import { idSchema } from '../ids.ts';

// The settings document of an owner: who the seller is, what must not be said, and how prices are made.

/** Most documents are kept as JSON in columns that hold 65,535 bytes on MySQL. */
export function fitsTextColumn(value: unknown): boolean {
  return new TextEncoder().encode(JSON.stringify(value)).length <= 60_000;
}

const webAddress = (accepts: (value: string) => boolean) =>
  z.string().trim().refine(accepts, '请填写不含用户名或密码的 HTTP(S) 地址');
export const httpUrlSchema = webAddress(isWebAddress);
const optionalHttpUrlSchema = webAddress((value) => value === '' || isWebAddress(value));

function isWebAddress(value: string): boolean {
  const url = value.length <= 2000 ? URL.parse(value) : null;
  return url !== null && ['http:', 'https:'].includes(url.protocol) && !url.username && !url.password;
}

const modelFormSchema = z.strictObject({
  baseUrl: optionalHttpUrlSchema,
  model: text(160),
  temperature: z.number().min(0).max(2),
  apiKey: z.string().max(4096).optional(),
  clearApiKey: z.boolean().optional(),
});

/** What keeps the model section from being used, or null. */
export function validateModelForm(
  model: z.input<typeof modelFormSchema>,
  hasSavedKey: boolean,
): string | null {
  const { data } = modelFormSchema.safeParse(model);
  if (!data) return '请检查模型地址、模型名和温度（0–2）。';
  if (!data.baseUrl || !data.model) return '请填写模型地址和模型名。';
  const keepsKey = hasSavedKey && !data.clearApiKey;
  return data.apiKey?.trim() || keepsKey ? null : '请填写 API Key。';
}

export const identitySchema = z.strictObject({
  company: text(200),
  categories: text(2000),
  markets: z.array(requiredText(80)).max(30),
  role: z.enum(['beginner', 'experienced']),
  website: optionalHttpUrlSchema.default(''),
});

export const privacySchema = z.strictObject({
  prohibited: z.array(requiredText(500)).max(100),
  excludePriceScreenshots: z.boolean(),
  excludeContactDetails: z.boolean(),
});

export const profitModeSchema = z.enum(['markup', 'margin', 'none']);

/** At a margin of 100 % there is none. */
export function hasPrice({
  profitMode,
  profitRate,
}: {
  profitMode: string;
  profitRate: number | null;
}): boolean {
  return profitMode !== 'margin' || profitRate !== 100;
}
export const hasNoPrice = { path: ['profitRate'], message: '售价毛利率必须小于 100%' };

export const pricingSettingsSchema = z
  .strictObject({
    profitMode: profitModeSchema.default('markup'),
    profitRate: percent(100).nullable().default(null),
    minProfitRate: percent(100).nullable().default(null),
    importProviderId: idSchema.nullable().default(null),
  })
  .refine(hasPrice, hasNoPrice);

const shippingOriginSchema = z.strictObject({
  name: requiredText(120),
  address: requiredText(1000),
  isDefault: z.boolean(),
});

const marginTiersSchema = z
  .strictObject({
    floor: percent(99.99).default(4),
    target: percent(99.99).default(10),
    list: percent(99.99).default(18),
    allowCustom: z.boolean().default(true),
  })
  .refine(
    ({ floor, target, list }) => floor <= target && target <= list,
    '利润档位须满足：底线 ≤ 目标 ≤ 挂牌',
  );

export const businessPricingSchema = z.strictObject({
  taxMode: z.enum(['trade', 'manufacture']).default('trade'),
  origins: z
    .array(shippingOriginSchema)
    .max(50)
    .refine((origins) => origins.filter((origin) => origin.isDefault).length <= 1, '只能有一个默认发货地')
    .default([]),
  marginTiers: marginTiersSchema.prefault({}),
});

export const themePreferenceSchema = z.enum(['system', 'light', 'dark-navigation']);
export const appearanceInputSchema = z.strictObject({ theme: themePreferenceSchema });

export const settingsInputSchema = z
  .strictObject({
    model: modelFormSchema,
    identity: identitySchema,
    privacy: privacySchema,
    pricing: pricingSettingsSchema.exactOptional(),
    appearance: themePreferenceSchema.exactOptional(),
    business: businessPricingSchema.exactOptional(),
  })
  .refine((settings) => fitsTextColumn(settings), '设置内容过长，请缩短后再保存');

type SellerIdentity = z.infer<typeof identitySchema>;
type PrivacySettings = z.infer<typeof privacySchema>;
type PricingSettings = z.infer<typeof pricingSettingsSchema>;
export type BusinessPricing = z.infer<typeof businessPricingSchema>;
export type ThemePreference = z.infer<typeof themePreferenceSchema>;

/** The document as the server answers it; the model's key and the permissions of the server stay there. */
export interface WorkbenchSettings {
  model: { baseUrl: string; model: string; temperature: number; hasApiKey: boolean };
  identity: SellerIdentity;
  privacy: PrivacySettings;
  pricing: PricingSettings;
  business: BusinessPricing;
  appearance: ThemePreference | null;
  /** The default model service, once one was chosen. */
  aiProviderId?: string;
  updatedAt: string | null;
}

const defaultPricingSettings: PricingSettings = pricingSettingsSchema.parse({});
const defaultBusinessPricing: BusinessPricing = businessPricingSchema.parse({});

export const defaultWorkbenchSettings: WorkbenchSettings = {
  model: { baseUrl: '', model: '', temperature: 0.3, hasApiKey: false },
  identity: { company: '', categories: '', markets: [], role: 'beginner', website: '' },
  privacy: { prohibited: [], excludePriceScreenshots: true, excludeContactDetails: true },
  pricing: defaultPricingSettings,
  business: defaultBusinessPricing,
  appearance: null,
  updatedAt: null,
};
