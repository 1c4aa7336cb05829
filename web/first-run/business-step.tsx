import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import type { ShipmentFee } from '../../shared/pricing/shipment-fees.ts';
import { apiClient } from '../api/api-client.ts';
import { refreshPricing } from '../api/refresh.ts';
import { changeLatest } from '../editing/merge-changes.ts';
import { AmountInput } from '../ui/amount-input.tsx';
import { Button } from '../ui/button.tsx';
import { Field, Fields, Input } from '../ui/field.tsx';
import { StepForm, type StepProps } from './step-form.tsx';

const GREATEST_FEE = 1e12;
const feeLabels = { inlandFreight: '内陆运费（元 / 票）', portCharges: '港杂（元 / 票）' };
type Fee = keyof typeof feeLabels;

/** Where goods leave from, and what every shipment costs. */
export function BusinessStep({ onDone, onLater }: StepProps) {
  const [city, setCity] = useState('');
  const [street, setStreet] = useState('');
  const [fees, setFees] = useState<Record<Fee, number | null>>({ inlandFreight: null, portCharges: null });
  const save = useMutation({
    // A price that is worked out next rests on what was saved.
    mutationFn: () => saveBasis(`${city.trim()} ${street.trim()}`, fees).finally(refreshPricing),
    onSuccess: onDone,
  });
  const isComplete =
    city.trim() !== '' &&
    street.trim() !== '' &&
    Object.values(fees).every((fee) => fee !== null && fee <= GREATEST_FEE);

  return (
    <StepForm
      title="留个发货地址，填两笔常用费用"
      note="填错了可以随时在设置里改。运费按每票算，报价时会按件数分摊。"
      isBusy={save.isPending}
      error={save.error}
      onSubmit={save.mutate}
      onLater={onLater}
      actions={
        <Button type="submit" kind="primary" disabled={!isComplete} busy={save.isPending}>
          {save.isPending ? '正在保存…' : '完成'}
        </Button>
      }
    >
      <Fields>
        <Field label="工厂所在省市">
          <Input
            placeholder="例如：安徽省 合肥市"
            maxLength={200}
            value={city}
            onChange={({ target }) => setCity(target.value)}
          />
        </Field>
        <Field label="详细地址">
          <Input
            placeholder="区县、街道、门牌号"
            maxLength={750}
            value={street}
            onChange={({ target }) => setStreet(target.value)}
          />
        </Field>
        {(Object.keys(feeLabels) as Fee[]).map((fee) => (
          <Field key={fee} label={feeLabels[fee]}>
            <AmountInput
              placeholder="没有这笔费用就填 0"
              value={fees[fee]}
              onChange={(amount) => setFees({ ...fees, [fee]: amount })}
            />
          </Field>
        ))}
      </Fields>
    </StepForm>
  );
}

/** Adds to what stands in the settings by now, which another window may have changed. */
async function saveBasis(address: string, amounts: Record<Fee, number | null>): Promise<void> {
  const [{ business }, { fees }] = await Promise.all([
    apiClient.workbenchSettings(),
    apiClient.feeTemplates(),
  ]);
  const { origins } = business;
  const isKnown = origins.some((origin) => origin.address === address);
  const added = isKnown ? [] : [{ name: '工厂 / 发货地', address, isDefault: origins.length === 0 }];
  await apiClient.saveBusinessPricing(changeLatest(business, { origins: [...origins, ...added] }));
  const perShipment = (amount: number | null): ShipmentFee => ({
    amount,
    currency: 'CNY',
    basis: 'perOrder',
  });
  const charged = {
    inlandFreight: perShipment(amounts.inlandFreight),
    portCharges: perShipment(amounts.portCharges),
  };
  await apiClient.saveFeeTemplates(changeLatest(fees, charged));
}
