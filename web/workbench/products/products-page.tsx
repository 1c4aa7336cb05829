import { useQuery } from '@tanstack/react-query';
import { Package, Plus, X } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { Product } from '../../../shared/products/product.ts';
import { queries } from '../../api/query-table.ts';
import { PricingDefaults } from '../../settings/pricing/pricing-defaults.tsx';
import { useShell } from '../../shell/shell-context.ts';
import { Button, IconButton } from '../../ui/button.tsx';
import { GuardedModal } from '../../ui/guarded-modal.tsx';
import { Library } from '../../ui/library.tsx';
import { AlertLine } from '../../ui/notes.tsx';
import { PageActions } from '../../ui/page-views.tsx';
import { EmptyState } from '../../ui/placeholders.tsx';
import { ProductEditor } from './product-editor.tsx';
import { ProductIntakeActions } from './product-intake-actions.tsx';
import type { ProductField } from './product-labels.ts';
import { ProductList } from './product-list.tsx';
import styles from './products-page.module.css';
import { useProductChoice } from './use-product-choice.ts';

/** The owner's products, and the one that is being filled in. */
export function ProductsPage() {
  const { requestedProductId, settleProduct } = useShell();
  const { data: settings } = useQuery(queries.workbenchSettings);
  const { data: products, isFetching } = useQuery(queries.products);
  const { choice, choose, take, close, followEditor } = useProductChoice(products ?? []);
  const [isGone, setIsGone] = useState(false);
  const [confirmedId, setConfirmedId] = useState('');
  const [isSettingDefaults, setIsSettingDefaults] = useState(false);

  useEffect(() => {
    if (!requestedProductId || !products) return;
    const product = products.find(({ id }) => id === requestedProductId);
    // What was read before this page was hidden may be older than the product.
    if (!product && isFetching) return;
    if (product) choose(product, missingDimension(product));
    setIsGone(!product);
    settleProduct();
  }, [requestedProductId, products, isFetching]);

  const confirmed = products?.find(({ id }) => id === confirmedId);
  useEffect(() => {
    if (!confirmed) return;
    choose(confirmed);
    setConfirmedId('');
  }, [confirmed]);

  const add = () => choose(undefined, 'model');
  const addButton = (
    <Button size="small" onClick={add}>
      <Plus />
      新增产品
    </Button>
  );
  return (
    <>
      <PageActions>
        <Button kind="plain" onClick={add}>
          手动填写
        </Button>
        <ProductIntakeActions onConfirmed={setConfirmedId} />
        <Button kind="plain" disabled={!settings} onClick={() => setIsSettingDefaults(true)}>
          报价默认
        </Button>
      </PageActions>
      {isSettingDefaults && settings && (
        <GuardedModal title="报价默认设置" onClose={() => setIsSettingDefaults(false)}>
          <PricingDefaults settings={settings} inside />
        </GuardedModal>
      )}
      <Library>
        <ProductList
          chosenId={choice?.product?.id}
          onChoose={(product) => choose(product)}
          addButton={addButton}
          notice={
            isGone && (
              <div className="spread">
                <AlertLine>这款产品已删除，请刷新后查看。</AlertLine>
                <IconButton label="关闭提示" size="small" onClick={() => setIsGone(false)}>
                  <X />
                </IconButton>
              </div>
            )
          }
        />
        {choice ? (
          <ProductEditor
            key={choice.key}
            product={choice.product}
            profitMode={settings?.pricing.profitMode}
            initialFocusField={choice.focusField}
            onEditStateChange={followEditor}
            onSaved={take}
            onDeleted={close}
          />
        ) : (
          <div className={styles.nothingChosen}>
            <EmptyState
              icon={<Package />}
              title="每款产品，一份清晰的报价底稿"
              description="从左侧选择产品，或手动填写。成本留在内部，对外报价只保留售价。"
              action={addButton}
            />
          </div>
        )}
      </Library>
    </>
  );
}

/** Where somebody goes who was sent to a product: for its size and weight. */
function missingDimension({ cartonQty, cbm }: Product): ProductField {
  if (cartonQty <= 0) return 'cartonQty';
  return cbm <= 0 ? 'cbm' : 'cartonWeight';
}
