import type { Product, ProductInput } from '../../../shared/products/product.ts';
import {
  type ImportField,
  importFieldNames,
  importFields,
  type ProductDraft,
} from '../../../shared/products/product-import.ts';
import { canonicalReceptionUnit } from '../../../shared/reception/business-records.ts';
import { same } from '../../editing/merge-changes.ts';
import { checkDraft, type DraftTexts, draftTexts, valuesOf } from './draft-form.ts';

// The next price list of a supplier, put into the products that the last one made.

/** Models are written as people please: "PUMP 200" is "pump-200" and "PUMP200". But "M8-20" is not "M820". */
export function modelKey(model: string): string {
  return model
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[\s_\p{Pd}\u2212]+/gu, '-')
    .replace(/(?<!\d)-|-(?!\d)/g, '');
}

export function inputOf({ id: _, createdAt: __, updatedAt: ___, ...input }: Product): ProductInput {
  return input;
}

/**
 * Why the amounts of a draft are none for the product; empty when they are. Its tiers and fees are bare numbers in its own
 * currency and for its own unit, which therefore never change here.
 */
export function otherTerms({ unit, costCurrency }: Product, texts: DraftTexts): string {
  const typed = { unit: texts.unit.trim(), costCurrency: texts.costCurrency };
  const isSameUnit =
    typed.unit === unit ||
    (canonicalReceptionUnit(unit) !== undefined &&
      canonicalReceptionUnit(unit) === canonicalReceptionUnit(typed.unit));
  if (isSameUnit && typed.costCurrency === costCurrency) return '';
  return `现有产品按 ${costCurrency}/${unit} 计价，此条为 ${typed.costCurrency}/${typed.unit || '—'}。请先换算成相同的币种和单位，再更新。`;
}

/** What the owner reviewed, as changes to a product. What the source doesn't say stays as it is, and nothing is taken away. */
export function changesTo(product: Product, draft: ProductDraft, texts: DraftTexts) {
  const found = draftTexts(draft);
  const said = importFieldNames.filter((field) => {
    const isKept = field === 'model' || field === 'unit' || field === 'costCurrency';
    return !isKept && texts[field].trim() && (draft.said.includes(field) || texts[field] !== found[field]);
  });
  const values = valuesOf(texts, said);
  for (const field of ['images', 'videos', 'docs'] as const) {
    if (values[field]) values[field] = [...new Set([...product[field], ...values[field]])];
  }
  const specs = { ...product.specs, ...draft.data.specs };
  const { input, problems } = checkDraft({ ...inputOf(product), ...values, specs });
  const changed = [...said, 'specs' as const].filter((field) => input && !same(input[field], product[field]));
  return {
    /** Absent while something is wrong. */
    changes:
      input && (Object.fromEntries(changed.map((field) => [field, input[field]])) as Partial<ProductInput>),
    problems,
    words: changed.map((field) => changeWords(field, product[field], input?.[field])),
  };
}

function changeWords(field: ImportField | 'specs', before: unknown, after: unknown): string {
  const label = field === 'specs' ? '规格参数' : importFields[field];
  const [old, next] = [before, after].map((value) =>
    value === null || value === '' ? '未填' : String(value),
  );
  const isShort = typeof after !== 'object' && `${old}${next}`.length <= 40;
  return isShort ? `${label} ${old} → ${next}` : label;
}
