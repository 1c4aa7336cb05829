import { useMutation } from '@tanstack/react-query';
import { useEffect, useState } from 'react';
import { documentExchangeText } from '../../../../shared/documents/exchange-rate-text.ts';
import { documentDay } from '../../../../shared/documents/validity.ts';
import type { ExchangeRate } from '../../../../shared/pricing/exchange-rate.ts';
import type { DocumentExchangeRate } from '../../../../shared/pricing/owner-quote.ts';
import { formatGrouped } from '../../../../shared/rounding.ts';
import { apiClient } from '../../../api/api-client.ts';
import { refreshPricing } from '../../../api/refresh.ts';
import { AmountInput } from '../../../ui/amount-input.tsx';
import { Button } from '../../../ui/button.tsx';
import { Field } from '../../../ui/field.tsx';
import { Fold } from '../../../ui/fold.tsx';
import { AlertLine, StatusLine } from '../../../ui/notes.tsx';

interface ExchangeRateRowProps {
  exchange: DocumentExchangeRate;
  disabled: boolean;
  /** While a rate is fetched or set, no price can be confirmed. */
  onPendingChange: (isPending: boolean) => void;
}

/** The rate between costs and price; the owner can set their own. */
export function ExchangeRateRow({ exchange, disabled, onPendingChange }: ExchangeRateRowProps) {
  const { from, to, source } = exchange;
  // Stored the other way round, a typed 7.2 comes back as 7.199999999999999.
  const rate = Number(exchange.rate.toPrecision(12));
  const [typed, setTyped] = useState<number | null>(rate);
  const [shown, setShown] = useState(rate);
  if (shown !== rate) {
    setShown(rate);
    setTyped(rate);
  }
  const changing = useMutation({
    mutationFn: async (own?: Pick<ExchangeRate, 'base' | 'quote'> & { rate: number | null }) => {
      if (!own) return { from, rates: await fetchRates(exchange) };
      await apiClient.overrideExchangeRate(own);
    },
    onSettled: refreshPricing,
  });
  const fetched = source === 'manual' && changing.data?.from === from ? changing.data.rates : [];
  const busy = changing.isPending;
  useEffect(() => {
    onPendingChange(busy);
    return () => onPendingChange(false);
  }, [onPendingChange, busy]);

  const sourceLabel = source === 'manual' ? '手动' : '接口';
  return (
    <Fold title="汇率" summary={`${documentExchangeText(exchange, 'en')} · ${sourceLabel}`}>
      <fieldset className="row wrap" data-align="end" aria-label="报价汇率" disabled={disabled || busy}>
        <Field label={`手动汇率（1 ${from} = ${to}）`}>
          <AmountInput value={typed} onChange={setTyped} />
        </Field>
        <Button disabled={!typed} onClick={() => changing.mutate({ base: from, quote: to, rate: typed })}>
          应用汇率
        </Button>
        <Button onClick={() => changing.mutate(undefined)}>刷新汇率</Button>
      </fieldset>
      {fetched.map(({ base, quote, rate: own, fetchedAt }) => (
        <div key={quote} className="row wrap">
          <StatusLine tone="attention">
            {`正在使用 ${documentDay(fetchedAt)} 设置的手动汇率 1 ${base} = ${formatGrouped(own, 4)} ${quote}，它用于所有报价，刷新不会改变它。`}
          </StatusLine>
          <Button
            size="small"
            disabled={disabled || busy}
            onClick={() => changing.mutate({ base, quote, rate: null })}
          >
            清除手动汇率
          </Button>
        </div>
      ))}
      {changing.error && <AlertLine>{changing.error.message}</AlertLine>}
    </Fold>
  );
}

/** Gives those of the owner. The server goes on with the last rate when no service answers: only its time tells. */
async function fetchRates({ from, to, capturedAt }: DocumentExchangeRate): Promise<ExchangeRate[]> {
  const { rates } = await apiClient.exchangeRates(from, true);
  const found = rates.find(({ quote }) => quote === to);
  if (!found || (!found.manual && found.fetchedAt === capturedAt)) {
    throw new Error('汇率更新失败，沿用上次值');
  }
  const dollar = found.byDollar && (await apiClient.exchangeRates('USD'));
  const parts = dollar ? dollar.rates.filter(({ quote }) => quote === from || quote === to) : [found];
  return parts.filter(({ manual }) => manual);
}
