import { useQuery } from '@tanstack/react-query';
import { Package } from 'lucide-react';
import { useMemo, useRef, useState } from 'react';
import type { ProductDraft, ProductIntake } from '../../../shared/products/product-import.ts';
import { queries } from '../../api/query-table.ts';
import { Table } from '../../ui/lists/table.tsx';
import { Remark, StatusLine } from '../../ui/notes.tsx';
import { EmptyState, LoadError, SkeletonList } from '../../ui/placeholders.tsx';
import { ProductDraftReview } from './product-draft-review.tsx';

interface ProductDraftsProps {
  /** Where they come from; without it, all that wait are shown. */
  intake: ProductIntake | undefined;
  /** Takes the ids of those in which something was typed. */
  edited: Set<string>;
  onConfirmed: (productId: string) => void;
}

/** Models are written as people please: "PUMP 200" is "pump-200" and "PUMP200". But "M8-20" is not "M820". */
const modelKey = (model: string) =>
  model
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[\s_\p{Pd}\u2212]+/gu, '-')
    .replace(/(?<!\d)-|-(?!\d)/g, '');

/** What was found, to be looked at one by one. */
export function ProductDrafts({ intake, edited, onConfirmed }: ProductDraftsProps) {
  const { data = [], error, isPending, isFetching, refetch } = useQuery(queries.productDrafts);
  const { data: products } = useQuery({ ...queries.products, refetchOnMount: 'always' });
  const byModel = useMemo(() => Map.groupBy(products ?? [], ({ model }) => modelKey(model)), [products]);
  const [isConfirmed, setIsConfirmed] = useState(false);
  // What was typed into a draft stays in sight, also when another window has dealt with it.
  const shown = useRef<readonly ProductDraft[]>([]);
  const kept = shown.current.filter(({ id }) => edited.has(id) && !data.some((draft) => draft.id === id));
  shown.current = [...kept, ...data];
  const drafts = shown.current.filter(({ intakeId }) => !intake || intakeId === intake.id);
  return (
    <>
      <div>
        <h3 className="heading">逐条核实产品</h3>
        <p className="note">待核实 · 共 {drafts.length} 条。点击单条确认后，才会写入自己的产品库。</p>
      </div>
      {intake?.warning && <Remark tone="attention">{intake.warning}</Remark>}
      {isConfirmed && <StatusLine tone="good">此条已确认，以草稿态保存到产品库。</StatusLine>}
      {isPending && <SkeletonList label="正在读取草稿…" />}
      {error && <LoadError message={error.message} busy={isFetching} onRetry={refetch} />}
      {drafts.length > 0 && (
        <Table>
          <thead>
            <tr>
              <th scope="col">型号</th>
              <th scope="col">品名 / 规格</th>
              <th scope="col">价格</th>
              <th scope="col">状态</th>
              <th scope="col">操作</th>
            </tr>
          </thead>
          <tbody>
            {drafts.map((draft) => (
              <ProductDraftReview
                key={draft.id}
                draft={draft}
                edited={edited}
                existing={(model) => byModel.get(modelKey(model)) ?? []}
                onConfirmed={(productId) => {
                  setIsConfirmed(true);
                  onConfirmed(productId);
                }}
                onDiscarded={() => setIsConfirmed(false)}
              />
            ))}
          </tbody>
        </Table>
      )}
      {!isPending && !error && drafts.length === 0 && (
        <EmptyState
          icon={<Package />}
          title="没有待确认草稿"
          description="产品库不会因读取文件或抓取网页而自动增加。"
        />
      )}
    </>
  );
}
