import { createContext, useCallback, useContext, useState } from 'react';
import { feeBasisKeys, type Product } from '../../../shared/products/product.ts';
import { checkProduct, formOf, type ProductForm } from './product-form.ts';
import type { ProductField } from './product-labels.ts';

/** What only together says what is paid: an amount that was typed in yuan is none in dollars. */
const costs = ['costCurrency', 'exwPrice', ...feeBasisKeys] as const;

export type Edit = (fields: Partial<ProductForm>) => void;

/** What was typed into the fields of a product, beside what is stored. */
export function useProductForm(start: () => ProductForm) {
  const [stored, setStored] = useState(start);
  const [form, setForm] = useState(stored);
  // An empty form is no heap of faults: what was never touched is marked once somebody tried to save it.
  const [isTried, setIsTried] = useState(false);
  const { input, problems } = checkProduct(form);

  /** A rebate that comes without its source was typed by hand. */
  const change: Edit = useCallback((fields) => {
    const source = fields.rebate_rate === undefined ? {} : { rebate_source: 'manual' as const };
    setForm((typed) => ({ ...typed, ...source, ...fields }));
  }, []);

  const isTyped = (field: keyof ProductForm) => JSON.stringify(form[field]) !== JSON.stringify(stored[field]);

  return {
    form,
    /** What to save, once nothing is wrong. */
    input,
    problems,
    dirty: JSON.stringify(form) !== JSON.stringify(stored),
    change,
    markAll: () => setIsTried(true),
    problemOf: (field: ProductField) =>
      isTried || form[field] !== stored[field] ? problems.get(field) : undefined,
    giveUp: () => setForm(stored),
    /** The fields show what the server made of them. */
    take(saved: Product) {
      const next = formOf(saved);
      setStored(next);
      setForm(next);
      setIsTried(false);
    },
    /** Somebody else has changed the product: what was typed here stands on top of that. */
    follow(latest: Product) {
      const next = formOf(latest);
      // Its steps are in the other currency only if that was changed elsewhere.
      const isRestated = next.costCurrency !== stored.costCurrency;
      const together: readonly (keyof ProductForm)[] = isRestated ? [...costs, 'qtyTiers'] : costs;
      const isOtherMoney = next.costCurrency !== form.costCurrency && together.some(isTyped);
      const kept = (Object.keys(form) as (keyof ProductForm)[])
        .filter((field) => isTyped(field) || (isOtherMoney && together.includes(field)))
        .map((field) => [field, form[field]]);
      setStored(next);
      setForm({ ...next, ...Object.fromEntries(kept) });
    },
  };
}

interface ProductFields {
  /** Absent for a new one. */
  productId: string | undefined;
  /** Whether something in the form is not saved. */
  dirty: boolean;
  form: ProductForm;
  edit: Edit;
  /** Takes over what the server has just made of the product. */
  adopt: (changed: Product) => void;
  problemOf: (field: ProductField) => string | undefined;
}

/** The product that the fields around belong to. */
export const ProductFieldsContext = createContext<ProductFields | undefined>(undefined);

/** Tells what was filled in for the user, until that is saved or taken back. */
export function useNoteUntilSaved() {
  const { dirty } = useProductFields();
  const [note, setNote] = useState('');
  if (note && !dirty) setNote('');
  return [note, setNote] as const;
}

export function useProductFields(): ProductFields {
  const fields = useContext(ProductFieldsContext);
  if (!fields) throw new Error('A product is required.');
  return fields;
}
