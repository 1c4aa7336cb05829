import { useQuery } from '@tanstack/react-query';
import type { ReactNode } from 'react';
import { freightToday } from '../../../../shared/pricing/freight-validity.ts';
import { laneRateStatus, matchLaneRate } from '../../../../shared/pricing/lane-rates.ts';
import {
  type ContainerType,
  containerTypes,
  type OceanInput,
} from '../../../../shared/pricing/ocean-input.ts';
import type { ReceiptedQuote } from '../../../../shared/pricing/owner-quote.ts';
import { formatGrouped } from '../../../../shared/rounding.ts';
import { queries } from '../../../api/query-table.ts';
import { AmountInput } from '../../../ui/amount-input.tsx';
import { Button } from '../../../ui/button.tsx';
import { CurrencySelect } from '../../../ui/currency-select.tsx';
import { Field, Fields, Input } from '../../../ui/field.tsx';
import { Fold } from '../../../ui/fold.tsx';
import { AlertLine } from '../../../ui/notes.tsx';
import { Select } from '../../../ui/select.tsx';
import { LegSummary } from './leg-summary.tsx';

interface OceanLanePanelProps {
  value: OceanInput;
  onChange: (value: OceanInput) => void;
  quote: ReceiptedQuote | undefined;
  /** What else belongs to the way by sea. */
  children: ReactNode;
}

/** From port to port: at a stored rate, or at an amount for this shipment alone. */
export function OceanLanePanel({ value, onChange, quote, children }: OceanLanePanelProps) {
  const { data: lanes = [], error } = useQuery(queries.laneRates);
  const { originPort, destinationPort, containerType, containerCount } = value;
  const today = freightToday();
  const lane = matchLaneRate(lanes, originPort, destinationPort, containerType, today);
  const isManual = value.useManual || value.manualAmount !== undefined;
  const { manualAmount, ...others } = value;
  const ocean = quote?.ocean;
  const isExpired = lane && laneRateStatus(lane, today) === '已过期';
  // The answer also says when the goods need more containers than were named.
  const told = ocean?.lane && ocean.lane.id === lane?.id && ocean.message;

  const source = isManual
    ? '本票手填海运费 · 不写入运价表'
    : lane
      ? `${told || (isExpired ? `运价已于 ${lane.validUntil} 过期` : `来自运价表 · 有效期至 ${lane.validUntil}`)} · ${formatGrouped(lane.rate, 2, 0)} ${lane.currency}/${lane.unit === 'RT' ? 'RT' : '柜'}`
      : '无该航线运价';
  const charge =
    ocean && ocean.amount !== null
      ? `本票海运费 ${formatGrouped(ocean.amount, 2)} ${ocean.currency}${ocean.rt === null ? '' : ` · ${ocean.rt} RT`}`
      : undefined;

  return (
    <Fold
      title="海运航线"
      summary={charge ? <LegSummary leg={quote?.freight.coverage.ocean}>{charge}</LegSummary> : source}
    >
      <Fields>
        <Field label="起运港">
          <Input
            maxLength={120}
            placeholder="例如：Shenzhen"
            value={originPort}
            onChange={({ target }) => onChange({ ...value, originPort: target.value })}
          />
        </Field>
        <Field label="目的港">
          <Input
            maxLength={120}
            placeholder="例如：Hamburg"
            value={destinationPort}
            onChange={({ target }) => onChange({ ...value, destinationPort: target.value })}
          />
        </Field>
        <Field label="柜型">
          <Select
            value={containerType}
            onChange={({ target }) => onChange({ ...value, containerType: target.value as ContainerType })}
          >
            {containerTypes.map((type) => (
              <option key={type}>{type}</option>
            ))}
          </Select>
        </Field>
        {containerType !== 'LCL' && (
          <Field label="柜数">
            <AmountInput
              whole
              placeholder="1"
              value={containerCount}
              onChange={(count) => onChange({ ...value, containerCount: Math.trunc(count ?? 1) || 1 })}
            />
          </Field>
        )}
        {(isManual || !lane) && (
          <>
            <Field label="手填海运费 / 本票">
              <AmountInput
                placeholder="例如：3000"
                value={manualAmount ?? null}
                onChange={(amount) =>
                  onChange(amount === null ? others : { ...others, manualAmount: amount })
                }
              />
            </Field>
            <Field label="海运费币种">
              <CurrencySelect
                value={value.currency}
                onChange={(currency) => onChange({ ...value, currency })}
              />
            </Field>
          </>
        )}
      </Fields>
      <div className="row wrap">
        <span className={isExpired && !isManual ? 'text-attention' : 'soft'}>{source}</span>
        {isManual ? (
          <Button size="small" onClick={() => onChange({ ...others, useManual: false })}>
            使用航线运价
          </Button>
        ) : (
          lane && (
            <Button
              size="small"
              onClick={() => onChange({ ...others, useManual: true, currency: lane.currency })}
            >
              改为本票手填
            </Button>
          )
        )}
      </div>
      {charge && <p>{charge}</p>}
      {containerType === 'LCL' && (
        <p className="note">RT = max(总体积 CBM, 总重量 kg ÷ 1000)，体积与重量沿用上方货物资料。</p>
      )}
      {error && <AlertLine>{error.message}</AlertLine>}
      {children}
    </Fold>
  );
}
