import {
  emptyProduct,
  type Product,
  type ProductInput,
  productInputSchema,
} from '../../../shared/products/product.ts';
import { fieldWords } from '../../format/field-words.ts';
import { type ProductField, productFieldLabels } from './product-labels.ts';

/** What is typed into an emptied field of numbers is not 0, and no product yet. */
type Typed<Value> = Value extends number ? number | null : Value;

/** A product as its fields hold it: what can't be saved can still be typed. */
export type ProductForm = {
  [Field in Exclude<keyof ProductInput, 'specs' | 'qtyTiers'>]: Typed<ProductInput[Field]>;
} & {
  /** JSON, as typed. */
  specs: string;
  qtyTiers: TypedTier[];
};

export interface TypedTier {
  minQty: number | null;
  maxQty: number | null;
  basePrice: number | null;
}

export function formOf(product: ProductInput | Product): ProductForm {
  // Only the fields that are entered: a stored product has an id and times as well.
  const fields = Object.keys(emptyProduct) as (keyof ProductInput)[];
  const input = Object.fromEntries(fields.map((field) => [field, product[field]])) as ProductInput;
  return { ...input, specs: JSON.stringify(input.specs, null, 2) };
}

/** Without the blank lines that somebody is about to write on. */
export function writtenLines(lines: string[]): string[] {
  return lines.map((line) => line.trim()).filter(Boolean);
}

/** Nothing for a text that is no JSON. */
export function typedSpecs(form: ProductForm): unknown {
  try {
    return JSON.parse(form.specs);
  } catch {
    return null;
  }
}

type Checked =
  { input: ProductInput; problems: ProductProblems } | { input?: never; problems: ProductProblems };
/** The first thing wrong with each field, in the order of the schema. */
type ProductProblems = ReadonlyMap<string, string>;

/** What the server would say to the form, and what to send it. */
export function checkProduct(form: ProductForm): Checked {
  const specs = typedSpecs(form);
  const { data, error } = productInputSchema.safeParse(
    {
      ...form,
      specs,
      images: writtenLines(form.images),
      videos: writtenLines(form.videos),
      docs: writtenLines(form.docs),
      prohibited: writtenLines(form.prohibited),
    },
    { error: fieldWords },
  );
  const problems = new Map<string, string>();
  for (const { path, message } of error?.issues ?? []) {
    const field = String(path[0] ?? '');
    if (!problems.has(field)) problems.set(field, message);
  }
  for (const field of missingProductBasics(form)) {
    if (!problems.has(field)) problems.set(field, `请填写${productFieldLabels[field]}`);
  }
  if (specs === null) problems.set('specs', '规格 JSON 格式无效');
  return data && problems.size === 0 ? { input: data, problems } : { problems };
}

const basics = ['model', 'name', 'exwPrice', 'unit', 'rebate_rate'] as const;

/** What has to be there before a price can be made of it. */
export function missingProductBasics(product: Pick<ProductForm, (typeof basics)[number]>): ProductField[] {
  return basics.filter((field) => {
    const value = product[field];
    if (typeof value === 'string') return value.trim() === '';
    return !(value !== null && value >= 0 && value <= (field === 'rebate_rate' ? 100 : Number.MAX_VALUE));
  });
}
