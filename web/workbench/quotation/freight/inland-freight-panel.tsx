import { useMutation } from '@tanstack/react-query';
import type { FreightInput } from '../../../../shared/pricing/freight-input.ts';
import type { ReceiptedQuote } from '../../../../shared/pricing/owner-quote.ts';
import { formatGrouped, roundFixed } from '../../../../shared/rounding.ts';
import { apiClient } from '../../../api/api-client.ts';
import { latestFailure } from '../../../api/latest-failure.ts';
import { refreshPricing } from '../../../api/refresh.ts';
import { AmountInput } from '../../../ui/amount-input.tsx';
import { Button } from '../../../ui/button.tsx';
import { Check } from '../../../ui/check.tsx';
import { Field, Fields, Input } from '../../../ui/field.tsx';
import { Fold } from '../../../ui/fold.tsx';
import { AlertLine, StatusLine } from '../../../ui/notes.tsx';
import { Select } from '../../../ui/select.tsx';
import type { FreightTotals } from '../landed/pricing-state.ts';
import { FreightResult, knownInlandFreight } from './freight-result.tsx';
import { LegSummary } from './leg-summary.tsx';
import { addressRouteNotes, routeDistanceText } from './route-texts.ts';

interface InlandFreightPanelProps {
  value: FreightInput;
  onChange: (value: FreightInput) => void;
  quote: ReceiptedQuote | undefined;
  /** Where the goods leave from, unless this quotation says otherwise. */
  originFallback: string;
  /** Where goods for the sea leave the road. */
  loadingPort: string | undefined;
  loading: boolean;
  automaticTotals: FreightTotals;
  manualTotals: boolean;
  onManualTotalsChange: (isManual: boolean) => void;
  onConfigure: () => void;
}

/** The way inside the country: its addresses, its length and its load. The server works out what it costs. */
export function InlandFreightPanel(props: InlandFreightPanelProps) {
  const { value, onChange, quote, loading, automaticTotals, manualTotals } = props;
  const origin = value.origin || props.originFallback;
  const { destination } = value;
  const roadEnd = props.loadingPort ?? destination;
  const found = quote?.resolvedCalculation.freight;
  const totals = manualTotals
    ? value
    : {
        totalCbm: automaticTotals.totalCbm ?? found?.totalCbm,
        totalKg: automaticTotals.totalKg ?? found?.totalKg,
      };

  const looking = useMutation({
    mutationFn: () => apiClient.pricingRoute(origin, roadEnd, true),
    onSuccess: (route) => route.distanceKm !== null && forgetDistance(),
    onSettled: refreshPricing,
  });
  const remembering = useMutation({
    mutationFn: (distanceKm: number) => apiClient.savePricingRoute(origin, roadEnd, distanceKm),
    onSuccess: () => forgetDistance(),
    onSettled: refreshPricing,
  });
  const busy = looking.isPending || remembering.isPending;
  const canAsk = Boolean(origin.trim() && roadEnd.trim()) && !busy && !loading;

  function forgetDistance() {
    const { distanceKm, ...route } = value;
    onChange(route);
  }

  function move(changes: Partial<Pick<FreightInput, 'origin' | 'destination'>>) {
    looking.reset();
    remembering.reset();
    onChange({ ...value, ...changes });
  }

  function setAmount(field: 'distanceKm' | 'totalCbm' | 'totalKg', amount: number | null) {
    const { [field]: _, ...others } = value;
    onChange(amount === null ? others : { ...others, [field]: amount });
  }

  const route = routeDistanceText(quote?.freight.route);
  const error = latestFailure(looking, remembering);
  return (
    <Fold
      title="内陆运费"
      summary={
        <LegSummary leg={quote?.freight.coverage.inland}>
          {(quote && costText(quote)) ?? route.text}
        </LegSummary>
      }
    >
      <fieldset className="stack" aria-label="内陆运费资料" disabled={busy}>
        <Fields size="wide">
          <Field label="工厂 / 发货地址">
            <Input
              maxLength={1000}
              value={value.origin}
              usual={props.originFallback}
              onChange={({ target }) => move({ origin: target.value })}
            />
          </Field>
          <Field label="交付地址">
            <Input
              maxLength={1000}
              placeholder="填写国内收货地或起运港地址"
              value={destination}
              onChange={({ target }) => move({ destination: target.value })}
            />
          </Field>
        </Fields>
        {addressRouteNotes(destination).map(({ label, text }) => (
          <p key={label} className="note">
            {label}：{text}
          </p>
        ))}
        <div className="row wrap">
          <span>{route.text}</span>
          <Button size="small" busy={looking.isPending} disabled={!canAsk} onClick={() => looking.mutate()}>
            {busy || loading ? '正在核算…' : '重新核算'}
          </Button>
        </div>
        {route.warning && <p className="text-attention">{route.warning}</p>}
        <Fields>
          <Field label="手动填写里程">
            <AmountInput
              unit="km"
              placeholder="自动获取失败时填写"
              value={value.distanceKm ?? null}
              onChange={(distance) => setAmount('distanceKm', distance || null)}
            />
          </Field>
          <Field label="运送方式">
            <Select
              value={value.mode}
              onChange={({ target }) => onChange({ ...value, mode: target.value as FreightInput['mode'] })}
            >
              <option value="ltl">零担</option>
              <option value="auto">零担 / 整车比价</option>
              <option value="ftl">整车（按载重与容积筛选）</option>
            </Select>
          </Field>
          <Field label="本票总体积">
            <AmountInput
              unit="CBM"
              placeholder="按箱规计算"
              disabled={!manualTotals}
              value={shownTotal(totals.totalCbm)}
              onChange={(amount) => setAmount('totalCbm', amount)}
            />
          </Field>
          <Field label="本票总毛重">
            <AmountInput
              unit="kg"
              placeholder="按箱规计算"
              disabled={!manualTotals}
              value={shownTotal(totals.totalKg)}
              onChange={(amount) => setAmount('totalKg', amount)}
            />
          </Field>
        </Fields>
        <div className="row wrap">
          <Check checked={manualTotals} onChange={({ target }) => props.onManualTotalsChange(target.checked)}>
            手动修正本票运量
          </Check>
          <Button
            size="small"
            disabled={!canAsk || !value.distanceKm}
            onClick={() => value.distanceKm && remembering.mutate(value.distanceKm)}
          >
            记住这条线路
          </Button>
        </div>
        <p className="note">
          {manualTotals
            ? '本票运量：手动 / 历史值，产品数量变更后请重新核对。'
            : '本票运量：按当前产品数量和箱规自动计算。'}
        </p>
      </fieldset>
      {error && <AlertLine>{error.message}</AlertLine>}
      {looking.data?.distanceKm === null && (
        <StatusLine tone="attention">未获取到里程，请手动填写；原有线路记录已保留。</StatusLine>
      )}
      {remembering.isSuccess && <StatusLine tone="good">已记住线路，下次优先使用你确认过的里程。</StatusLine>}
      {quote && (
        <FreightResult
          // What was typed for one way says nothing of another.
          key={`${origin}\n${roadEnd}`}
          quote={quote}
          input={{ ...value, origin, destination: roadEnd, ...known(totals) }}
          disabled={!canAsk}
          onConfigure={props.onConfigure}
        />
      )}
    </Fold>
  );
}

/** What of it is in the price: an amount from the fee template needs no distance. */
function costText(quote: ReceiptedQuote): string | undefined {
  const { cost, route, coverage } = quote.freight;
  if (cost !== null) return `${routeDistanceText(route).text} · CNY ${formatGrouped(cost, 2)}`;
  if (!coverage.inland.included) return undefined;
  return `已计入 ${quote.exchange.base} ${formatGrouped(knownInlandFreight(quote), 2)}`;
}

const shownTotal = (total: number | undefined) => (total === undefined ? null : roundFixed(total, 6));

function known({ totalCbm, totalKg }: FreightTotals): Pick<FreightInput, 'totalCbm' | 'totalKg'> {
  return { ...(totalCbm !== undefined && { totalCbm }), ...(totalKg !== undefined && { totalKg }) };
}
