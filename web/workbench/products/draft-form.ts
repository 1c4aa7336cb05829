import {
  emptyProduct,
  type Product,
  type ProductInput,
  productInputSchema,
} from '../../../shared/products/product.ts';
import {
  type FoundProduct,
  fieldValue,
  type ImportField,
  importFieldNames,
  type ProductDraft,
} from '../../../shared/products/product-import.ts';
import { fieldWords } from '../../format/field-words.ts';

/** A draft as its fields show it: a price that was found as "about 5" has to be seen to be put right. */
export type DraftTexts = Record<ImportField, string>;

/** What the amounts are in: where the source doesn't say so, the same as in the product that there is already. */
const termFields = ['unit', 'costCurrency'] as const satisfies ImportField[];

export function draftTexts({ data, said }: ProductDraft, existing?: Product): DraftTexts {
  const terms = termFields.filter((field) => existing && !said.includes(field));
  const shown = { ...data, ...Object.fromEntries(terms.map((field) => [field, existing?.[field]])) };
  return Object.fromEntries(
    importFieldNames.map((field) => {
      const value = shown[field] ?? '';
      return [field, Array.isArray(value) ? value.join('; ') : String(value)];
    }),
  ) as DraftTexts;
}

export function valuesOf(
  texts: DraftTexts,
  fields: readonly ImportField[] = importFieldNames,
): Partial<FoundProduct> {
  return Object.fromEntries(fields.map((field) => [field, fieldValue(field, texts[field].trim())]));
}

interface Reviewed {
  /** Absent while something is wrong. */
  input: ProductInput | undefined;
  /** The first thing wrong with each field. */
  problems: ReadonlyMap<string, string>;
}

export function checkDraft(found: FoundProduct): Reviewed {
  const { data, error } = productInputSchema.safeParse(found, { error: fieldWords });
  const problems = new Map<string, string>();
  for (const { path, code, message } of error?.issues ?? []) {
    const field = String(path[0]) as ImportField;
    const mayBeUnknown = code === 'invalid_type' && emptyProduct[field] === null;
    if (!problems.has(field)) problems.set(field, mayBeUnknown ? '请填写数字，未知则留空' : message);
  }
  return { input: data, problems };
}
