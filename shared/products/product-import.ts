import { z } from 'zod';
import { httpUrlSchema } from '../settings/workbench-settings.ts';
import { withoutGroups } from '../text.ts';
import { emptyProduct, type ProductInput } from './product.ts';

// What was found in a price list, a picture or on a web page, until the owner has looked at each product.

/** What a column of a table or a model may fill, in the order in which it is shown. */
export const importFields = {
  model: '型号',
  name: '品名',
  category: '分类',
  unit: '单位',
  specifications: '规格说明',
  hsCode: 'HS Code',
  origin: '原产地',
  moq: 'MOQ',
  leadTime: '交期',
  packaging: '包装说明',
  certifications: '认证',
  exwPrice: 'EXW 基价',
  costCurrency: '成本币种',
  packagingCost: '包装费',
  inlandFreight: '国内运费',
  exportCustoms: '出口报关费',
  portCharges: '起运港杂费',
  loadingCost: '装船费',
  freightCost: '国际运费',
  insuranceRate: '保险费率 %',
  destinationCharges: '目的地费用',
  importDutyRate: '进口关税率 %',
  lastMile: '末端配送费',
  unloadingCost: '卸货费',
  commissionRate: '佣金率 %',
  bankFee: '银行费',
  profitRate: '利润率 %',
  minProfitRate: '利润底线 %',
  cartonQty: '每箱件数',
  cartonSize: '外箱尺寸',
  cartonWeight: '每箱毛重',
  cbm: '每箱体积',
  unitsPer20GP: '20GP 件数',
  unitsPer40HQ: '40HQ 件数',
  images: '图片地址',
  videos: '视频地址',
  docs: '资料地址',
  fobPrice: '原文 FOB 报价（待核实）',
} satisfies Partial<Record<keyof ProductInput, string>>;

export type ImportField = keyof typeof importFields;
export const importFieldNames = Object.keys(importFields) as ImportField[];

/** A product as it was found: where a number should stand there may be words, which the owner puts right. */
export type FoundProduct = {
  [Field in keyof ProductInput]: Field extends ImportField
    ? ProductInput[Field] extends number | null
      ? number | string | null
      : ProductInput[Field] extends string
        ? string
        : ProductInput[Field]
    : ProductInput[Field];
};

/** A page on which products are to be found. */
export const productAddressSchema = z.strictObject({ url: httpUrlSchema });

export const mappingSchema = z.strictObject({
  mapping: z
    .array(z.strictObject({ column: z.int().min(0).max(99), field: z.enum(importFieldNames) }))
    .min(1)
    .max(50)
    .refine(
      (entries) =>
        new Set(entries.map(({ column }) => column)).size === entries.length &&
        new Set(entries.map(({ field }) => field)).size === entries.length,
      '同一列或字段不能重复映射',
    ),
});
/** Which column goes into which field. */
export type ColumnMapping = z.infer<typeof mappingSchema>['mapping'];

/** What a text means in a field. What doesn't read as a number stays as it is written, for the owner to put right. */
export function fieldValue(field: ImportField, text: string): FoundProduct[ImportField] {
  const usual = emptyProduct[field];
  if (field === 'costCurrency') return text.toUpperCase();
  if (Array.isArray(usual)) {
    // Some addresses hold a comma: ".../c_fill,w_200/x.jpg".
    return text
      .split(/[\r\n;；]+|[,，]\s*(?=https?:)/)
      .map((address) => address.trim())
      .filter(Boolean);
  }
  if (typeof usual === 'string') return text;
  if (text === '') return null;
  const digits = withoutGroups(text.replace(/%$/, ''));
  return /^\d+(\.\d+)?$/.test(digits) ? Number(digits) : text;
}

/** A file or web page in which products were found, or a table whose columns are still to be named. */
export interface ProductIntake {
  id: string;
  sourceType: 'spreadsheet' | 'document' | 'website';
  sourceName: string;
  status: 'mapping' | 'review';
  /** Both are empty unless the source is a table. */
  headers: string[];
  rows: string[][];
  error: string | null;
  warning: string | null;
  createdAt: string;
}

export interface ProductDraft {
  id: string;
  intakeId: string;
  sourceType: ProductIntake['sourceType'];
  sourceName: string;
  status: 'pending' | 'confirmed' | 'discarded';
  data: FoundProduct;
  /** Why it can't become a product as it is. */
  issues: string[];
  warning: string | null;
  productId: string | null;
  createdAt: string;
}

/** What became of a source so far. */
export interface StagedProducts {
  intake: ProductIntake;
  drafts: ProductDraft[];
}

/** The models that can read a document. */
export interface ProductIntakeProviders {
  providers: { id: string; name: string; model: string }[];
  defaultProviderId: string | null;
}

const otherNames: Record<string, ImportField> = {
  sku: 'model',
  产品型号: 'model',
  产品名称: 'name',
  productname: 'name',
  名称: 'name',
  规格: 'specifications',
  description: 'specifications',
  currency: 'costCurrency',
  币种: 'costCurrency',
  exw: 'exwPrice',
  exw单价: 'exwPrice',
  产地: 'origin',
  image: 'images',
  图片: 'images',
};

const fieldsByName = new Map<string, ImportField>(Object.entries(otherNames));
for (const field of importFieldNames) {
  fieldsByName.set(plainHeader(field), field).set(plainHeader(importFields[field]), field);
}

/** The columns whose headings say what they are. Of two with the same meaning the first counts. */
export function suggestMapping(headers: string[]): ColumnMapping {
  const mapping: ColumnMapping = [];
  for (const [column, header] of headers.entries()) {
    const field = fieldsByName.get(plainHeader(header));
    if (field && !mapping.some((entry) => entry.field === field)) mapping.push({ column, field });
  }
  return mapping;
}

function plainHeader(header: string): string {
  return header.toLowerCase().replace(/[\s_/%（）()]/g, '');
}
