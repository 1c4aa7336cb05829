import { useCallback, useRef, useState } from 'react';
import type { Product } from '../../../shared/products/product.ts';
import type { EditState } from './product-editor.tsx';
import type { ProductField } from './product-labels.ts';

interface Choice {
  /** Absent for a new one. */
  product: Product | undefined;
  /** Each choice gets an editor of its own. */
  key: number;
  focusField: ProductField | undefined;
}

const atRest: EditState = { dirty: false, busy: false };

/** Which product is open. What was typed into it is only given up when the user says so. */
export function useProductChoice(products: readonly Product[]) {
  const [choice, setChoice] = useState<Choice>();
  const editing = useRef(atRest);
  const listed = products.find(({ id }) => id === choice?.product?.id);

  return {
    /** As it was last read, whoever changed it since it was opened. */
    choice: choice && { ...choice, product: newest(choice.product, listed) },
    choose(product: Product | undefined, focusField?: ProductField) {
      const { dirty, busy } = editing.current;
      const isOpen = product !== undefined && product.id === choice?.product?.id;
      // Who is sent to one of its fields gets there, unless something was typed.
      if (busy || (isOpen && (dirty || !focusField))) return;
      if (dirty && !confirm('产品资料有未保存修改。请先保存，或确定放弃修改后继续。')) return;
      editing.current = atRest;
      setChoice({ product, focusField, key: (choice?.key ?? 0) + 1 });
    },
    /** The open editor saved this. */
    take: (product: Product) => setChoice((last) => last && { ...last, product }),
    close() {
      editing.current = atRest;
      setChoice(undefined);
    },
    followEditor: useCallback((state: EditState) => {
      editing.current = state;
    }, []),
  };
}

function newest(opened: Product | undefined, listed: Product | undefined): Product | undefined {
  return opened && listed && listed.updatedAt > opened.updatedAt ? listed : opened;
}
