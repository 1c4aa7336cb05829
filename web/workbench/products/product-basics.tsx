import { useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import { queries } from '../../api/query-table.ts';
import { TextButton } from '../../ui/button.tsx';
import { Fields } from '../../ui/field.tsx';
import { StatusLine } from '../../ui/notes.tsx';
import { HsCodeLookup } from './hs-code-lookup.tsx';
import { NumberField, TextField } from './product-fields.tsx';
import { useNoteUntilSaved, useProductFields } from './use-product-form.ts';

/** Raising the cost changes no price while tiers decide it. Sale tiers hide those that tell the cost. */
function CostTiersInForce() {
  const { productId, form } = useProductFields();
  const { data: sale, isLoading } = useQuery(queries.quantityPricing(productId));
  const tiers = sale?.costTiers ?? form.qtyTiers;
  if (isLoading || tiers.length === 0) return null;
  return (
    <>
      {tiers.length} 档成本阶梯生效：阶梯内的数量不按此成本报价
      {sale && '；删除销售阶梯后可修改'}
    </>
  );
}

/** What a price can't do without. */
export function ProductBasics() {
  const { form, edit } = useProductFields();
  const { name, hsCode, rebate_source, costCurrency } = form;
  const [isLooking, setIsLooking] = useState(false);
  const [note, setNote] = useNoteUntilSaved();
  const [notedCode, setNotedCode] = useState('');
  const source = rebate_source === 'automatic' ? '税则查询' : '已保存';
  return (
    <div className="stack">
      <p className="soft">先填这五项，就能开始报价。其他资料按需补充。</p>
      <Fields>
        <TextField name="model" />
        <TextField name="name" span="two" />
        <NumberField name="exwPrice" unit={costCurrency} hint={<CostTiersInForce />} />
        <TextField name="unit" label="计量单位" />
        <NumberField
          name="rebate_rate"
          unit="%"
          label="出口退税率 %"
          hint={
            <>
              HS Code：{hsCode.trim() ? `${hsCode} · ${source}` : '未获取'}{' '}
              <TextButton aria-label="查 HS 编码与退税率" onClick={() => setIsLooking(true)}>
                查
              </TextButton>
            </>
          }
        />
      </Fields>
      {note && notedCode === hsCode && <StatusLine tone="good">{note}</StatusLine>}
      {isLooking && (
        <HsCodeLookup
          name={name}
          hsCode={hsCode}
          onClose={() => setIsLooking(false)}
          onSelect={(code, rate) => {
            edit({
              hsCode: code,
              ...(rate !== undefined && { rebate_rate: rate, rebate_source: 'automatic' }),
            });
            setNotedCode(code);
            setNote(
              rate === undefined
                ? `已填入 ${code}，退税率保留，请保存产品`
                : `已填入 ${code} / ${rate}% · 已按海关税则复核，请保存产品`,
            );
            setIsLooking(false);
          }}
        />
      )}
    </div>
  );
}
