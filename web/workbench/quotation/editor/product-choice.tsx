import { Package } from 'lucide-react';
import { memo, Suspense, useMemo, useState } from 'react';
import type { DocumentProduct } from '../../../../shared/documents/document-types.ts';
import { AmountInput } from '../../../ui/amount-input.tsx';
import { Button, TextButton } from '../../../ui/button.tsx';
import { SearchField } from '../../../ui/field.tsx';
import { LatinText } from '../../../ui/latin-text.tsx';
import { useRowsInSight } from '../../../ui/lists/use-rows-in-sight.ts';
import { AlertLine } from '../../../ui/notes.tsx';
import { onDemand } from '../../../ui/on-demand.tsx';
import { EmptyState } from '../../../ui/placeholders.tsx';
import styles from './new-quotation.module.css';
import { type ChangeWork, type WorkLine, withLine, withoutLine, withProduct } from './working-state.ts';

const NewProductModal = onDemand(async () => (await import('./new-product-modal.tsx')).NewProductModal);
const ProductIntakeModal = onDemand(
  async () => (await import('../../products/product-intake-modal.tsx')).ProductIntakeModal,
);

/** A long list would push the terms out of sight. */
const FEW = 6;

interface ProductChoiceProps {
  products: readonly DocumentProduct[];
  /** Why they could not be read. */
  error: string | undefined;
  chosen: readonly Pick<WorkLine, 'productId' | 'qty'>[];
  change: ChangeWork;
}

/** What the quotation offers, and how much of each. */
export const ProductChoice = memo(function ProductChoice(props: ProductChoiceProps) {
  const { products, error, chosen, change } = props;
  const [search, setSearch] = useState('');
  const [isWhole, setIsWhole] = useState(false);
  const [adding, setAdding] = useState<'form' | 'file'>();
  const missing = chosen.filter(({ productId }) => !products.some(({ id }) => id === productId));

  // Those already chosen come first, as of the last search: a row must not jump away from under the pointer.
  const { found, few } = useMemo(() => {
    const words = search.trim().toLowerCase();
    const isFirst = ({ id }: DocumentProduct) => chosen.some(({ productId }) => productId === id);
    const fitting = products.filter(({ model, name }) => `${model} ${name}`.toLowerCase().includes(words));
    const first = fitting.filter(isFirst);
    return {
      found: [...first, ...fitting.filter((product) => !isFirst(product))],
      few: Math.max(FEW, first.length + 2),
    };
  }, [products, search, isWhole]);

  const take = (productId: string) => change((work) => withProduct(work, productId));
  const waysToAdd = (
    <div className="row">
      <Button size="small" onClick={() => setAdding('form')}>
        新增产品
      </Button>
      <Button size="small" kind="plain" onClick={() => setAdding('file')}>
        上传产品资料
      </Button>
    </div>
  );
  return (
    <div className="stack">
      {error && <AlertLine>{error}</AlertLine>}
      {missing.map(({ productId }) => (
        <div key={productId} className="stack" data-gap="tight">
          <AlertLine>草稿中的产品已删除或不在售。</AlertLine>
          <div>
            <Button size="small" onClick={() => change((work) => withoutLine(work, productId))}>
              移除失效产品
            </Button>
          </div>
        </div>
      ))}
      {products.length > 0 ? (
        <>
          <SearchField
            label="搜索报价产品"
            placeholder="搜索型号 / 品名"
            value={search}
            onChange={setSearch}
          />
          {found.length > few && (
            <p className="spread note">
              共 {found.length} 款产品
              <TextButton aria-expanded={isWhole} onClick={() => setIsWhole(!isWhole)}>
                {isWhole ? '收起产品列表' : '显示全部产品'}
              </TextButton>
            </p>
          )}
          {found.length > 0 ? (
            <ProductRows products={isWhole ? found : found.slice(0, few)} chosen={chosen} change={change} />
          ) : (
            <p className="soft">
              没有匹配的产品。 <TextButton onClick={() => setSearch('')}>清除搜索</TextButton>
            </p>
          )}
          {waysToAdd}
        </>
      ) : (
        !error && (
          <EmptyState
            icon={<Package />}
            title="还没有可报价产品"
            description="先新增产品或上传资料。完成后回到本次报价，客户和已填条款会保留。"
            action={waysToAdd}
          />
        )
      )}
      <Suspense>
        {adding === 'form' && <NewProductModal onClose={() => setAdding(undefined)} onSaved={take} />}
        {adding === 'file' && (
          <ProductIntakeModal mode="file" onClose={() => setAdding(undefined)} onConfirmed={take} />
        )}
      </Suspense>
    </div>
  );
});

function ProductRows({ products, chosen, change }: Omit<ProductChoiceProps, 'error'>) {
  const rows = useRowsInSight({ count: products.length, height: 53 });
  return (
    <ul ref={rows.listRef} style={{ paddingTop: rows.before, paddingBottom: rows.after }}>
      {rows.indexes.map((index) => {
        const product = products[index];
        if (!product) return null;
        const { id, model, name, specifications, unit } = product;
        const line = chosen.find(({ productId }) => productId === id);
        return (
          <li key={id} ref={rows.measure} data-index={index} className={styles.product}>
            <label className={styles.productName}>
              <input
                type="checkbox"
                aria-label={`选择 ${model}`}
                checked={line !== undefined}
                onChange={({ target }) =>
                  change((work) => (target.checked ? withProduct(work, id) : withoutLine(work, id)))
                }
              />
              <span className={styles.productTitle}>
                <LatinText text={`${model} · ${name}`} />
              </span>
              <span className="note clip" title={specifications}>
                <LatinText text={specifications.replace(/\s+/g, ' ') || unit} />
              </span>
            </label>
            {line && (
              <AmountInput
                whole
                aria-label={`${model} 报价数量`}
                aria-invalid={!line.qty}
                unit={unit}
                value={line.qty}
                onChange={(qty) => change((work) => withLine(work, id, { qty }))}
              />
            )}
          </li>
        );
      })}
    </ul>
  );
}
