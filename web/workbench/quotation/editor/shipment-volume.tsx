import { Facts } from '../../../ui/card.tsx';
import { Fold } from '../../../ui/fold.tsx';
import { LatinText } from '../../../ui/latin-text.tsx';
import type { Deal } from './working-state.ts';

/** Cartons, volume and weight of the whole shipment: freight is charged for them. */
export function ShipmentVolume({ deal: { lines, packing } }: { deal: Deal }) {
  const { rows, totalCbm, totalKg } = packing;
  const facts = lines.map(({ product, qty }, index): [string, string] => {
    const unit = product?.unit ?? '件';
    const cartons = rows[index]?.cartons ?? '待补箱规';
    return [product?.model ?? '产品', `${qty ?? '—'} ${unit} → ${cartons} 箱`];
  });
  return (
    <div className="stack" data-gap="tight">
      <h3 className="heading">本票计费运量 · 按箱规估算</h3>
      <Facts
        facts={[
          ...facts,
          [
            '本票合计',
            <strong key="total" className="strong">
              {totalCbm ?? '待补体积'} CBM · {totalKg ?? '待补毛重'} kg
            </strong>,
          ],
        ]}
      />
      <Fold form="line" title="怎样算出">
        {lines.map(({ productId, product }, index) => {
          const row = rows[index];
          const unit = product?.unit ?? '件';
          return (
            <p key={productId} className="note">
              <LatinText text={product?.model ?? '产品'} />：
              {row?.cartons
                ? `每箱 ${row.cartonQty} ${unit}；${row.partialCarton ? '尾箱不足一箱，按一整箱计。' : '恰好整箱。'}`
                : '待补箱规。'}
              体积：{row?.cartons ?? '—'} × {row?.cbmPerCarton || '待补'} = {row?.totalCbm ?? '待补箱规'}{' '}
              CBM；毛重：
              {row?.cartons ?? '—'} × {row?.kgPerCarton || '待补'} = {row?.totalKg ?? '待补箱规'} kg。
            </p>
          );
        })}
        <p className="note">
          运费用整票体积与毛重核算，数量是产品数量。尾箱暂按整箱估算，实际重量或体积有差异时可启用“手动修正本票运量”。
        </p>
      </Fold>
    </div>
  );
}
