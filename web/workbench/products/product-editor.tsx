import { useMutation } from '@tanstack/react-query';
import { ChevronDown, Trash2 } from 'lucide-react';
import { useCallback, useEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { emptyProduct, type Product, type ProductInput } from '../../../shared/products/product.ts';
import { apiClient } from '../../api/api-client.ts';
import { latestFailure } from '../../api/latest-failure.ts';
import { refreshProducts } from '../../api/refresh.ts';
import { isRefusedAs } from '../../api/request.ts';
import { NewRecord } from '../../editing/new-record.ts';
import { Badge } from '../../ui/badge.tsx';
import { Button, IconButton } from '../../ui/button.tsx';
import { ConfirmDialog } from '../../ui/confirm-dialog.tsx';
import { Editor } from '../../ui/editor.tsx';
import { LatinText } from '../../ui/latin-text.tsx';
import { leadTo } from '../../ui/lead-to.ts';
import { MenuButton } from '../../ui/menu.tsx';
import { AlertLine } from '../../ui/notes.tsx';
import { PrivateMark } from '../../ui/private-mark.tsx';
import { Tabs } from '../../ui/tabs.tsx';
import { useUnsavedChangesGuard } from '../../ui/use-unsaved-changes-guard.ts';
import { LegacyFeeNotice } from '../quotation/freight/legacy-fee-notice.tsx';
import { ProductBasics } from './product-basics.tsx';
import { formOf, missingProductBasics } from './product-form.ts';
import { type ProductField, productFieldLabels } from './product-labels.ts';
import { useIsUploading } from './product-main-image.tsx';
import { ProductCostPreview, ProductQuotePreview, type QuoteTerms } from './product-pricing.tsx';
import { ProductSections } from './product-sections.tsx';
import { type Edit, ProductFieldsContext, useProductForm } from './use-product-form.ts';

type Tab = 'basic' | 'cost' | 'preview';
const tabs: { value: Tab; label: string }[] = [
  { value: 'basic', label: '01 基础资料' },
  { value: 'cost', label: '02 成本核算' },
  { value: 'preview', label: '03 报价预览' },
];

/** Whether leaving the editor would lose something, or cut off a save. */
export interface EditState {
  dirty: boolean;
  busy: boolean;
}

interface ProductEditorProps {
  /** Absent for a new one. */
  product: Product | undefined;
  /** How a new product earns. */
  profitMode: ProductInput['profitMode'] | undefined;
  /** Where the cursor stands at first. */
  initialFocusField?: ProductField | undefined;
  onEditStateChange: (state: EditState) => void;
  onSaved: (product: Product) => void;
  onDeleted: () => void;
}

/** One product of the owner, checked while it is typed. */
export function ProductEditor({
  product,
  profitMode = 'markup',
  initialFocusField,
  onEditStateChange,
  onSaved,
  onDeleted,
}: ProductEditorProps) {
  const start = () => formOf(product ?? { ...emptyProduct, profitMode });
  const { form, input, problems, dirty, change, markAll, problemOf, take, follow, giveUp } =
    useProductForm(start);
  /** What the form was filled from. */
  const [shownVersion, setShownVersion] = useState(product?.updatedAt);
  const fields = useRef<HTMLFormElement>(null);
  const [fault, setFault] = useState('');
  const [isDeleting, setIsDeleting] = useState(false);
  const missing = missingProductBasics(form);
  const [tab, setTab] = useState<Tab>('basic');
  const [terms, setTerms] = useState<Omit<QuoteTerms, 'currency'> & Partial<QuoteTerms>>({
    qty: 100,
    deliveryPlace: 'originPort',
  });

  const [creation] = useState(() => new NewRecord<ProductInput>('model', 'name'));
  const save = useMutation({
    mutationFn: (checked: ProductInput) =>
      product
        ? apiClient.updateProduct({ ...product, updatedAt: shownVersion ?? product.updatedAt }, checked)
        : creation.save<Product>(checked, {
            create: apiClient.createProduct,
            // What was typed in yuan is nothing to lay over costs that are in dollars by now.
            correct: async (made, over, { costCurrency }) =>
              made.costCurrency === costCurrency ? apiClient.updateProduct(made, over(made)) : undefined,
          }),
    onSuccess(saved) {
      take(saved);
      onSaved(saved);
    },
    // A refusal too may mean that the list is old.
    onSettled: refreshProducts,
  });
  const remove = useMutation({
    async mutationFn(id: string) {
      await apiClient.deleteProduct(id).catch((error) => {
        // An earlier answer was lost, or another window was faster.
        if (!isRefusedAs(error, 'PRODUCT_NOT_FOUND')) throw error;
      });
    },
    // Gone from the screen first, or the refresh below asks for what belonged to it.
    onSuccess: () => flushSync(onDeleted),
    onSettled() {
      setIsDeleting(false);
      return refreshProducts();
    },
  });
  const isUploading = useIsUploading();
  const busy = save.isPending || remove.isPending || isUploading;

  // Changed elsewhere. Who has typed something is told so, by a refused save, before anything moves under their hands.
  const isOvertaken = isRefusedAs(save.error, 'PRODUCT_CHANGED');
  if (product && product.updatedAt !== shownVersion && (!dirty || isOvertaken) && !busy) {
    setShownVersion(product.updatedAt);
    follow(product);
  }

  /** Another part of the editor has changed it on the server. */
  function adopt(changed: Product) {
    // What a save was refused for may be gone.
    forgetSave();
    setShownVersion(changed.updatedAt);
    follow(changed);
    onSaved(changed);
  }

  useUnsavedChangesGuard(dirty, busy, '产品资料', giveUp);
  useEffect(() => onEditStateChange({ dirty, busy }), [onEditStateChange, dirty, busy]);

  const { reset: forgetSave } = save;
  const { reset: forgetRemoval } = remove;
  const edit: Edit = useCallback(
    (changes) => {
      setFault('');
      forgetSave();
      forgetRemoval();
      change(changes);
      // Who enters costs in dollars looks at prices in dollars first.
      if (changes.costCurrency) setTerms(({ currency: _, ...others }) => others);
    },
    [change, forgetSave, forgetRemoval],
  );

  function leadToField(field: string | undefined) {
    flushSync(() => setTab('basic'));
    leadTo(fields.current?.querySelector(`[name="${field}"]`));
  }
  useEffect(() => leadTo(fields.current?.querySelector(`[name="${initialFocusField}"]`)), []);

  function submit() {
    markAll();
    const [[field, words] = []] = problems;
    if (missing.length > 0) {
      setFault(`还差 ${missing.length} 项：${missing.map((name) => productFieldLabels[name]).join('、')}`);
      leadToField(missing[0]);
    } else if (!input) {
      setFault(`${productFieldLabels[field as ProductField] ?? '请检查表单'}：${words}`);
      leadToField(field);
    } else save.mutate(input);
  }

  const heading = `${form.model.trim() || 'NEW PRODUCT'} · ${form.name.trim() || '新产品'}`;
  const priced = {
    productId: product?.id,
    input,
    terms: { ...terms, currency: terms.currency ?? form.costCurrency },
  };
  const refusal = fault || latestFailure(save, remove)?.message;
  return (
    <Editor
      ref={fields}
      label="产品资料与报价"
      busy={busy}
      onSubmit={submit}
      head={
        <div className="spread">
          <div className="grow">
            <p className="note">PRODUCTS &amp; PRICING</p>
            <h2 className="page-title clip" title={heading}>
              <LatinText text={heading} />
            </h2>
          </div>
          <Readiness missing={missing} onChoose={leadToField} />
          {product && (
            <IconButton label="删除产品" disabled={busy} onClick={() => setIsDeleting(true)}>
              <Trash2 />
            </IconButton>
          )}
        </div>
      }
      status={
        refusal ? (
          <AlertLine>{refusal}</AlertLine>
        ) : (
          <span className="row" role="status">
            {busy ? '处理中…' : dirty ? '有未保存修改' : save.isSuccess ? '已保存' : '修改后请保存'}
            {!save.isSuccess && <PrivateMark>成本仅自己可见</PrivateMark>}
          </span>
        )
      }
      actions={
        <Button type="submit" kind="primary" busy={save.isPending} disabled={busy}>
          {save.isPending ? '保存中…' : '保存产品'}
        </Button>
      }
    >
      <ProductFieldsContext value={{ productId: product?.id, dirty, form, edit, adopt, problemOf }}>
        <Tabs label="产品资料分区" value={tab} onChange={setTab} tabs={tabs}>
          {tab === 'basic' && (
            <div className="stack" data-gap="wide">
              <ProductBasics />
              {product && <LegacyFeeNotice product={product} />}
              <ProductSections />
            </div>
          )}
          {tab === 'cost' && <ProductCostPreview {...priced} />}
          {tab === 'preview' && (
            <ProductQuotePreview
              {...priced}
              onTermsChange={setTerms}
              isSaved={product !== undefined && !dirty}
              onTiersSaved={adopt}
            />
          )}
        </Tabs>
      </ProductFieldsContext>
      {isDeleting && product && (
        <ConfirmDialog
          title="删除产品"
          message={`确认删除「${product.model} ${product.name}」？`}
          consequences={['产品资料将删除，已生成的单据快照保留。']}
          confirmLabel="删除产品"
          pending={remove.isPending}
          onClose={() => setIsDeleting(false)}
          onConfirm={() => remove.mutate(product.id)}
        />
      )}
    </Editor>
  );
}

interface ReadinessProps {
  missing: ProductField[];
  onChoose: (field: ProductField) => void;
}

/** Whether a price can be made of the product, and the way to what it still lacks. */
function Readiness({ missing, onChoose }: ReadinessProps) {
  if (missing.length === 0) {
    return (
      <Badge tone="good" title="基础资料已齐，可以核算与报价。">
        可报价
      </Badge>
    );
  }
  const items = missing.map((field) => ({
    label: productFieldLabels[field],
    action: () => onChoose(field),
  }));
  return (
    <MenuButton items={items}>
      <Button size="small">
        缺 {missing.length} 项
        <ChevronDown />
      </Button>
    </MenuButton>
  );
}
