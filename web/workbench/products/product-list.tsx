import { useQuery } from '@tanstack/react-query';
import { Package } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import type { Product } from '../../../shared/products/product.ts';
import { queries } from '../../api/query-table.ts';
import { clearHealthFilter, useHealthFilter } from '../../data-health/use-health-filter.ts';
import { TextButton } from '../../ui/button.tsx';
import { SearchField } from '../../ui/field.tsx';
import { LibraryList } from '../../ui/library.tsx';
import { EmptyState, LoadError, SkeletonList } from '../../ui/placeholders.tsx';
import { PrivateMark } from '../../ui/private-mark.tsx';
import { Select } from '../../ui/select.tsx';
import { categoriesOf, filterProducts, healthLabel } from './product-filters.ts';
import { ProductRows } from './product-rows.tsx';

const noProducts: Product[] = [];

interface ProductListProps {
  chosenId: string | undefined;
  onChoose: (product: Product) => void;
  addButton: ReactNode;
  /** What else there is to say above the list. */
  notice: ReactNode;
}

/** All products, or those that the user looks for. */
export function ProductList({ chosenId, onChoose, addButton, notice }: ProductListProps) {
  const { data = noProducts, error, isPending, isFetching, refetch } = useQuery(queries.products);
  const health = useHealthFilter();
  const [search, setSearch] = useState('');
  const [category, setCategory] = useState('');
  const [shownHealth, setShownHealth] = useState(health);
  if (health !== shownHealth) {
    setShownHealth(health);
    setSearch('');
    setCategory('');
  }
  const shown = filterProducts(data, { search, category, health });
  const gap = healthLabel(health);

  return (
    <LibraryList
      label="产品库"
      head={
        <>
          <div className="spread">
            <div>
              <p className="note">PRODUCT LIBRARY</p>
              <h1 className="title">产品 {String(data.length).padStart(2, '0')}</h1>
            </div>
            {addButton}
          </div>
          <SearchField label="搜索产品" placeholder="搜索型号、品名" value={search} onChange={setSearch} />
          {gap && (
            <p className="spread" role="status">
              {gap} · {shown.length} 款<TextButton onClick={clearHealthFilter}>清除筛选</TextButton>
            </p>
          )}
          <Select aria-label="分类" value={category} onChange={(event) => setCategory(event.target.value)}>
            <option value="">全部分类</option>
            {categoriesOf(data).map((name) => (
              <option key={name}>{name}</option>
            ))}
          </Select>
          {notice}
        </>
      }
      foot={<PrivateMark>成本仅自己可见</PrivateMark>}
    >
      {isPending && <SkeletonList rows={6} label="正在读取产品…" />}
      {error && <LoadError message={error.message} busy={isFetching} onRetry={refetch} />}
      {!isPending && !error && shown.length === 0 && (
        <EmptyState
          icon={<Package />}
          title={data.length > 0 ? '没有匹配的产品' : '新增第一款产品，建立自己的产品库'}
        />
      )}
      <ProductRows
        products={shown}
        pickedBy={JSON.stringify([search, category, health])}
        chosenId={chosenId}
        onChoose={onChoose}
      />
    </LibraryList>
  );
}
