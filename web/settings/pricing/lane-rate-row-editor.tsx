import { type LaneRateInput, unitOf } from '../../../shared/pricing/lane-rates.ts';
import { type ContainerType, containerTypes } from '../../../shared/pricing/ocean-input.ts';
import { AmountInput } from '../../ui/amount-input.tsx';
import { Button } from '../../ui/button.tsx';
import { CurrencySelect } from '../../ui/currency-select.tsx';
import { Field, Fields, Input } from '../../ui/field.tsx';
import { Select } from '../../ui/select.tsx';

/** A rate while it is typed: an empty price is no price of 0. */
export type TypedLane = Omit<LaneRateInput, 'rate'> & { rate: number | null };

export const laneUnitLabel = (unit: LaneRateInput['unit']) => (unit === 'RT' ? 'RT' : '柜');

interface LaneRateRowEditorProps {
  lane: TypedLane;
  onChange: (lane: TypedLane) => void;
  busy: boolean;
  onSave: () => void;
  onCancel: () => void;
}

export function LaneRateRowEditor({ lane, onChange, busy, onSave, onCancel }: LaneRateRowEditorProps) {
  const edit = (changes: Partial<TypedLane>) => onChange({ ...lane, ...changes });
  const text = (label: string, field: 'originPort' | 'destinationPort' | 'validFrom' | 'validUntil') => (
    <Field label={label}>
      <Input
        type={field.startsWith('valid') ? 'date' : 'text'}
        value={lane[field]}
        onChange={({ target }) => edit({ [field]: target.value })}
      />
    </Field>
  );
  return (
    <div className="stack">
      <Fields>
        {text('起运港', 'originPort')}
        {text('目的港', 'destinationPort')}
        <Field label="柜型">
          <Select
            value={lane.containerType}
            onChange={({ target }) => {
              const containerType = target.value as ContainerType;
              edit({ containerType, unit: unitOf(containerType) });
            }}
          >
            {containerTypes.map((type) => (
              <option key={type}>{type}</option>
            ))}
          </Select>
        </Field>
        <Field label="价格">
          <AmountInput
            value={lane.rate}
            unit={`/${laneUnitLabel(lane.unit)}`}
            onChange={(rate) => edit({ rate })}
          />
        </Field>
        <Field label="币种">
          <CurrencySelect value={lane.currency} onChange={(currency) => edit({ currency })} />
        </Field>
        {text('生效日期', 'validFrom')}
        {text('截止日期', 'validUntil')}
      </Fields>
      <div className="row wrap">
        <Button kind="primary" busy={busy} onClick={onSave}>
          保存航线
        </Button>
        <Button onClick={onCancel}>取消</Button>
        <span className="note">待保存</span>
      </div>
    </div>
  );
}
