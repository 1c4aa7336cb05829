import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import { type Currency, currencies } from '../../../shared/currencies.ts';
import { apiClient } from '../../api/api-client.ts';
import { refreshPricing } from '../../api/refresh.ts';
import { AmountInput } from '../../ui/amount-input.tsx';
import { Button } from '../../ui/button.tsx';
import { CurrencySelect } from '../../ui/currency-select.tsx';
import { Field } from '../../ui/field.tsx';
import { Fold } from '../../ui/fold.tsx';
import { AlertLine, StatusLine } from '../../ui/notes.tsx';

const quotes = currencies.filter((currency) => currency !== 'USD');

/** The owner's own rate, until they clear it. */
export function ExchangeRateOverride() {
  const [quote, setQuote] = useState<Currency>('CNY');
  const [rate, setRate] = useState<number | null>(null);
  const saving = useMutation({
    mutationFn: (own: number | null) => apiClient.overrideExchangeRate({ base: 'USD', quote, rate: own }),
    onSettled: refreshPricing,
  });
  return (
    <Fold title="手动汇率覆盖">
      <p className="note">1 USD = 目标币种数量；清除后恢复自动汇率。</p>
      <div className="row wrap" data-align="end">
        <Field label="覆盖汇率">
          <AmountInput value={rate} onChange={setRate} />
        </Field>
        <Field label="目标币种">
          <CurrencySelect value={quote} onChange={setQuote} of={quotes} />
        </Field>
        <Button busy={saving.isPending} disabled={!rate} onClick={() => saving.mutate(rate)}>
          保存覆盖
        </Button>
        <Button disabled={saving.isPending} onClick={() => saving.mutate(null)}>
          清除覆盖
        </Button>
      </div>
      {saving.error && <AlertLine>{saving.error.message}</AlertLine>}
      {saving.isSuccess && (
        <StatusLine tone="good">
          {saving.variables === null ? '已恢复自动汇率' : `已保存：1 USD = ${saving.variables} ${quote}`}
        </StatusLine>
      )}
    </Fold>
  );
}
