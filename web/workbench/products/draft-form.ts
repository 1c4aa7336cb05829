import { emptyProduct, type ProductInput, productInputSchema } from '../../../shared/products/product.ts';
import {
  type FoundProduct,
  fieldValue,
  type ImportField,
  importFieldNames,
} from '../../../shared/products/product-import.ts';
import { fieldWords } from '../../format/field-words.ts';

/** A draft as its fields show it: a price that was found as "about 5" has to be seen to be put right. */
type DraftTexts = Record<ImportField, string>;

export function draftTexts(found: FoundProduct): DraftTexts {
  return Object.fromEntries(
    importFieldNames.map((field) => {
      const value = found[field] ?? '';
      return [field, Array.isArray(value) ? value.join('; ') : String(value)];
    }),
  ) as DraftTexts;
}

interface Reviewed {
  /** Absent while something is wrong. */
  input: ProductInput | undefined;
  /** The first thing wrong with each field. */
  problems: ReadonlyMap<string, string>;
}

export function checkDraft(found: FoundProduct, texts: DraftTexts): Reviewed {
  const values = importFieldNames.map((field) => [field, fieldValue(field, texts[field].trim())]);
  const { data, error } = productInputSchema.safeParse(
    { ...found, ...Object.fromEntries(values) },
    { error: fieldWords },
  );
  const problems = new Map<string, string>();
  for (const { path, code, message } of error?.issues ?? []) {
    const field = String(path[0]) as ImportField;
    const mayBeUnknown = code === 'invalid_type' && emptyProduct[field] === null;
    if (!problems.has(field)) problems.set(field, mayBeUnknown ? '请填写数字，未知则留空' : message);
  }
  return { input: data, problems };
}
