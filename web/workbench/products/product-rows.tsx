import type { Product } from '../../../shared/products/product.ts';
import { Badge } from '../../ui/badge.tsx';
import { LatinText } from '../../ui/latin-text.tsx';
import { LibraryRow } from '../../ui/library.tsx';
import { useRowsInSight } from '../../ui/lists/use-rows-in-sight.ts';
import { productStatusLabels, productStatusTones } from './product-labels.ts';
import { ProductThumbnail } from './product-thumbnail.tsx';

interface ProductRowsProps {
  products: readonly Product[];
  /** What they were picked by: each pick is shown from its first product on. */
  pickedBy: string;
  chosenId: string | undefined;
  onChoose: (product: Product) => void;
}

export function ProductRows({ products, pickedBy, chosenId, onChoose }: ProductRowsProps) {
  const rows = useRowsInSight({ count: products.length, height: 73, pickedBy });
  return (
    <ul ref={rows.listRef} style={{ paddingTop: rows.before, paddingBottom: rows.after }}>
      {rows.indexes.map((index) => {
        const product = products[index];
        return (
          product && (
            <li key={product.id} ref={rows.measure} data-index={index}>
              <ProductRow product={product} chosen={product.id === chosenId} onChoose={onChoose} />
            </li>
          )
        );
      })}
    </ul>
  );
}

interface ProductRowProps {
  product: Product;
  chosen: boolean;
  onChoose: (product: Product) => void;
}

function ProductRow({ product, chosen, onChoose }: ProductRowProps) {
  const { model, name, status, exwPrice, unit, images } = product;
  return (
    <LibraryRow
      title="打开产品资料"
      chosen={chosen}
      picture={<ProductThumbnail address={images[0]} />}
      onClick={() => onChoose(product)}
    >
      <span className="spread">
        <span className="strong clip" title={model}>
          <LatinText text={model} />
        </span>
        <Badge form="plain" tone={productStatusTones[status]}>
          {productStatusLabels[status]}
        </Badge>
      </span>
      <span className="clip" title={name}>
        <LatinText text={name} />
      </span>
      <span className="note clip">
        {exwPrice === null ? '待补全成本' : '已填成本'} · {unit}
      </span>
    </LibraryRow>
  );
}
