import type { Product, ProductInput } from '../../../shared/products/product.ts';
import type { ProductDraft } from '../../../shared/products/product-import.ts';
import { apiClient } from '../../api/api-client.ts';
import { refreshProducts } from '../../api/refresh.ts';
import { isRefusedAs } from '../../api/request.ts';
import { useRecordForm } from '../../editing/use-record-form.ts';
import { formatLocalDay } from '../../format/dates.ts';
import { Button } from '../../ui/button.tsx';
import { LatinText } from '../../ui/latin-text.tsx';
import { Remark } from '../../ui/notes.tsx';
import type { DraftTexts } from './draft-form.ts';
import { changesTo, inputOf, otherTerms } from './draft-update.ts';
import { intakeMutationKey } from './intake-requests.ts';
import { productStatusLabels } from './product-labels.ts';

interface ExistingProductProps {
  product: Product;
  draft: ProductDraft;
  texts: DraftTexts;
  /** There is no other of this model. */
  isOnly: boolean;
  /** By field. */
  onProblems: (problems: ReadonlyMap<string, string>) => void;
  onFault: (words: string) => void;
  onUpdated: () => void;
}

/** A product that has the model of a draft already, and what the draft would change in it. */
export function ExistingProduct(props: ExistingProductProps) {
  const { product, draft, texts, isOnly, onProblems, onFault, onUpdated } = props;
  const { model, name, status, exwPrice, costCurrency, unit, qtyTiers, updatedAt } = product;
  const { changes, problems, words } = changesTo(product, draft, texts);
  const obstacle = otherTerms(product, texts);
  const form = useRecordForm<ProductInput, Product>({
    stored: product,
    fieldsOf: inputOf,
    read: () => readProduct(product.id),
    async save(whole, latest) {
      const changedTerms = otherTerms(latest, texts);
      if (changedTerms) throw new Error(changedTerms);
      const saved = await apiClient.updateProduct(latest, whole);
      await settleDraft(draft.id);
      return saved;
    },
    refresh: refreshProducts,
    mutationKey: intakeMutationKey,
  });

  async function update() {
    if (!changes) return onProblems(problems);
    try {
      await form.submitted({ ...form.data, ...changes });
      onUpdated();
    } catch (error) {
      // Told by the form around: what was deleted elsewhere goes from here.
      onFault((error as Error).message);
    }
  }

  const cost = exwPrice === null ? '成本未填' : `成本 ${costCurrency} ${exwPrice}/${unit}`;
  const state = status === 'archived' ? ` · ${productStatusLabels.archived}` : '';
  const tiers =
    changes?.exwPrice !== undefined && qtyTiers.length > 0
      ? `它的 ${qtyTiers.length} 档阶梯价不会随成本改动，更新后请核对。`
      : '';
  const isSame = changes !== undefined && words.length === 0;
  const effect = isSame
    ? '此条与它一致，可以放弃。'
    : `更新将改动：${words.join('、')}；其余保持不变。${tiers}`;
  return (
    <Remark tone="attention">
      <div className="row wrap">
        <div className="grow">
          <p className="strong">
            <LatinText
              text={`产品库已有此型号：${model} ${name} · ${cost} · ${formatLocalDay(updatedAt)} 修改${state}`}
            />
          </p>
          <p>{obstacle || (changes ? effect : '请先更正标红的内容，再更新。')}</p>
        </div>
        {!obstacle && !isSame && (
          <Button kind={isOnly ? 'primary' : undefined} busy={form.busy} onClick={update}>
            更新此产品
          </Button>
        )}
      </div>
    </Remark>
  );
}

async function readProduct(id: string): Promise<Product> {
  const product = (await apiClient.products()).find((one) => one.id === id);
  if (!product) throw new Error('这款产品已在另一处删除，未作更新；可确认此条入库，另建产品');
  return product;
}

/** What it says stands in a product by now, also when another window has made a second one of it. */
async function settleDraft(id: string): Promise<void> {
  await apiClient.discardProductDraft(id).catch((error: unknown) => {
    if (!isRefusedAs(error, 'DRAFT_ALREADY_CONFIRMED')) throw error;
  });
}
