import { useQuery } from '@tanstack/react-query';
import {
  feeBasisLabels,
  type ShipmentFee,
  type ShipmentFees,
  type ShipmentFeeTemplate,
  shipmentFeeKeys,
  shipmentFeeLabels,
  shipmentFeesInputSchema,
} from '../../../../shared/pricing/shipment-fees.ts';
import { apiClient } from '../../../api/api-client.ts';
import { queryKeys } from '../../../api/query-keys.ts';
import { queries } from '../../../api/query-table.ts';
import { refreshPricing } from '../../../api/refresh.ts';
import { SectionForm } from '../../../settings/business/section-form.tsx';
import { useSectionForm } from '../../../settings/business/use-section-form.ts';
import { AmountInput } from '../../../ui/amount-input.tsx';
import { CurrencySelect } from '../../../ui/currency-select.tsx';
import { Fold } from '../../../ui/fold.tsx';
import { Table } from '../../../ui/lists/table.tsx';
import { Remark, StatusLine } from '../../../ui/notes.tsx';
import { LoadError } from '../../../ui/placeholders.tsx';
import { Select } from '../../../ui/select.tsx';

/** What a shipment pays once; quotations spread it over their quantity. */
export function ShipmentFeeSettings() {
  const { data: template, error, isFetching, refetch } = useQuery(queries.feeTemplates);
  if (template) return <ShipmentFeeForm template={template} />;
  return error ? (
    <LoadError message={error.message} busy={isFetching} onRetry={refetch} />
  ) : (
    <StatusLine busy>正在读取费用模板…</StatusLine>
  );
}

function ShipmentFeeForm({ template }: { template: ShipmentFeeTemplate }) {
  const form = useSectionForm<ShipmentFees, ShipmentFeeTemplate>({
    settings: template,
    queryKey: queryKeys.feeTemplates,
    sectionOf: ({ fees }) => fees,
    schema: shipmentFeesInputSchema.shape.fees,
    read: apiClient.feeTemplates,
    save: apiClient.saveFeeTemplates,
    refresh: refreshPricing,
  });
  const { data: fees, edit } = form;
  // Quotations take it from the lane, or as it was typed. One that is kept from before can be seen and emptied.
  const offered = shipmentFeeKeys.filter(
    (key) => key !== 'freightCost' || template.fees[key].amount !== null,
  );
  const isPerUnit = shipmentFeeKeys.some((key) => fees[key].amount !== null && fees[key].basis === 'perUnit');

  return (
    <SectionForm
      id="shipment-fees"
      // Links from products and quotations lead to this name.
      title={<span id="fees">运费与费用模板</span>}
      label="按票费用模板"
      form={form}
      saveLabel="保存费用模板"
      savedText="已保存提交时的费用模板，后续修改请另行保存"
      inside
    >
      <p className="note">
        同一票只填一次，报价按“送到哪里”自动挂载，多产品按数量分摊。新模板按每票计费；内陆包干留空时使用自动运价。留空为未配置，填
        0 表示明确不收取。
      </p>
      <Table>
        <thead>
          <tr>
            <th>费用</th>
            <th>金额</th>
            <th>币种</th>
            <th>单位</th>
          </tr>
        </thead>
        <tbody>
          {offered.map((key) => (
            <FeeRow
              key={key}
              label={shipmentFeeLabels[key]}
              name={key}
              fee={fees[key]}
              origin={template.sources[key]?.model}
              onChange={(changes) => edit({ [key]: { ...fees[key], ...changes } })}
            />
          ))}
        </tbody>
      </Table>
      {isPerUnit && (
        <Remark tone="attention">
          部分历史值按每件计费，已保留原金额与口径。请核对货代报价后改为每票；仅切换单位不会自动换算金额。
        </Remark>
      )}
      <p className="note">
        最近保存：{template.updatedAt?.slice(0, 10) ?? '尚未手动保存'} ·
        原产品值保留，后续修改产品不会覆盖模板。
      </p>
      {template.legacy.length > 0 && (
        <Fold form="line" title={`查看历史产品费用（只读，${template.legacy.length} 款）`}>
          {template.legacy.map((product) => (
            <p key={product.productId} className="note">
              {product.model}：{feeTexts(product.fees).join('；')}
            </p>
          ))}
        </Fold>
      )}
    </SectionForm>
  );
}

interface FeeRowProps {
  label: string;
  name: string;
  fee: ShipmentFee;
  /** The model that the fee was taken over from. */
  origin: string | undefined;
  onChange: (changes: Partial<ShipmentFee>) => void;
}

function FeeRow({ label, name, fee, origin, onChange }: FeeRowProps) {
  // An old unit can be kept, but not chosen anew.
  const bases = fee.basis === 'perOrder' ? [fee.basis] : (['perOrder', fee.basis] as const);
  return (
    <tr>
      <td>
        {label}
        {origin && <p className="note">迁移自 {origin}</p>}
      </td>
      <td>
        <AmountInput
          name={`${name}.amount`}
          aria-label={`${label}金额`}
          placeholder="未配置"
          value={fee.amount}
          onChange={(amount) => onChange({ amount })}
        />
      </td>
      <td>
        <CurrencySelect
          aria-label={`${label}币种`}
          value={fee.currency}
          onChange={(currency) => onChange({ currency })}
        />
      </td>
      <td>
        <Select
          aria-label={`${label}单位`}
          value={fee.basis}
          onChange={({ target }) => onChange({ basis: target.value as ShipmentFee['basis'] })}
        >
          {bases.map((basis) => (
            <option key={basis} value={basis}>
              {feeBasisLabels[basis]}
            </option>
          ))}
        </Select>
      </td>
    </tr>
  );
}

/** Each fee that is there, such as "出口报关 300 CNY/每票". */
export function feeTexts(fees: Partial<ShipmentFees>): string[] {
  return shipmentFeeKeys.flatMap((key) => {
    const fee = fees[key];
    return fee
      ? [`${shipmentFeeLabels[key]} ${fee.amount} ${fee.currency}/${feeBasisLabels[fee.basis]}`]
      : [];
  });
}
