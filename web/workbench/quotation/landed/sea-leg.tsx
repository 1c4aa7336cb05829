import { deliveryTerms } from '../../../../shared/pricing/delivery-places.ts';
import type { Incoterm } from '../../../../shared/pricing/incoterm-fees.ts';
import type { OceanInput } from '../../../../shared/pricing/ocean-input.ts';
import { emptyOcean } from '../../../../shared/quotation/typed-values.ts';
import { AmountInput } from '../../../ui/amount-input.tsx';
import { Button } from '../../../ui/button.tsx';
import { Field, Fields } from '../../../ui/field.tsx';
import { AlertLine } from '../../../ui/notes.tsx';
import { Select } from '../../../ui/select.tsx';
import { OceanLanePanel } from '../freight/ocean-lane-panel.tsx';
import { amountText, type PricedLine, typedAmount } from './pricing-state.ts';
import type { LinePricing } from './use-line-pricing.ts';

interface SeaLegProps extends Pick<PricedLine, 'deliveryPlace' | 'deliveryAddress'> {
  pricing: LinePricing;
  onDeliveryAddressChange: ((address: string) => void) | undefined;
}

const doorFees = [
  { field: 'destinationPerOrder', label: '目的港费用', hint: '模板未配置时必须填写' },
  { field: 'dutyRatePercent', label: '进口关税率', hint: '明确免税请填 0' },
  { field: 'lastMilePerOrder', label: '末端派送费用', hint: '使用费用模板' },
] as const;

/** From port to port, and on to the customer's door. */
export function SeaLeg({ pricing, deliveryPlace, deliveryAddress, onDeliveryAddressChange }: SeaLegProps) {
  const { state, edit, quote, costCurrency, term, routeIssue } = pricing;
  const ocean = state.ocean ?? emptyOcean;
  const { originPort, destinationPort } = ocean;
  const isAgreed = deliveryAddress.trim() !== '' && ocean.deliveryDestination === deliveryAddress;

  function change(next: OceanInput) {
    edit({ ocean: next });
    if (deliveryPlace === 'destinationPort' && next.destinationPort !== destinationPort) {
      onDeliveryAddressChange?.(next.destinationPort);
    }
  }

  return (
    <OceanLanePanel value={ocean} onChange={change} quote={quote}>
      <Fields>
        <Field label="报价贸易术语">
          <Select value={term} onChange={({ target }) => edit({ incoterm: target.value as Incoterm })}>
            {deliveryTerms(deliveryPlace).map((offered) => (
              <option key={offered}>{offered}</option>
            ))}
          </Select>
        </Field>
        {deliveryPlace === 'door' &&
          doorFees.map(({ field, label, hint }) => (
            <Field key={field} label={label}>
              <AmountInput
                unit={field === 'dutyRatePercent' ? '%' : (costCurrency ?? '成本币种')}
                placeholder={hint}
                value={typedAmount(state[field])}
                onChange={(amount) => edit({ [field]: amountText(amount) })}
              />
            </Field>
          ))}
      </Fields>
      {deliveryPlace === 'door' && (
        <div className="stack" data-gap="tight">
          <p className="soft">
            客户地址：{deliveryAddress || '待填写'} · 海运：{originPort || '待选起运港'} →{' '}
            {destinationPort || '待选目的港'}。请核对航线、海运费及末端配送安排。
          </p>
          <div>
            <Button
              size="small"
              disabled={
                isAgreed || ![deliveryAddress, originPort, destinationPort].every((place) => place.trim())
              }
              onClick={() => edit({ ocean: { ...ocean, deliveryDestination: deliveryAddress } })}
            >
              {isAgreed ? '当前地址与航线已核对' : '确认此航线用于当前客户地址'}
            </Button>
          </div>
        </div>
      )}
      {routeIssue && <AlertLine>{routeIssue}</AlertLine>}
    </OceanLanePanel>
  );
}
