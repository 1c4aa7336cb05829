import { Fields } from '../../ui/field.tsx';
import { NumberField, TextField } from './product-fields.tsx';
import { useProductFields } from './use-product-form.ts';

/** What a price can't do without. */
export function ProductBasics() {
  const { hsCode, rebate_source, costCurrency } = useProductFields().form;
  const source = rebate_source === 'automatic' ? '税则查询' : '已保存';
  return (
    <div className="stack">
      <p className="soft">先填这五项，就能开始报价。其他资料按需补充。</p>
      <Fields>
        <TextField name="model" />
        <TextField name="name" span="two" />
        <NumberField name="exwPrice" unit={costCurrency} />
        <TextField name="unit" label="计量单位" />
        <NumberField
          name="rebate_rate"
          unit="%"
          label="出口退税率 %"
          hint={`HS Code：${hsCode.trim() ? `${hsCode} · ${source}` : '未获取'}`}
        />
      </Fields>
    </div>
  );
}
