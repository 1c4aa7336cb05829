import { type Currency, currencies, currencyNames } from '../../shared/currencies.ts';
import { Select } from './select.tsx';

interface CurrencySelectProps {
  value: Currency;
  onChange: (currency: Currency) => void;
  /** Names it where no `Field` does. */
  'aria-label'?: string;
  disabled?: boolean;
  /** Those that can be chosen; all, unless some would make no sense. */
  of?: Currency[];
}

export function CurrencySelect({ onChange, of = currencies, ...rest }: CurrencySelectProps) {
  return (
    <Select {...rest} onChange={({ target }) => onChange(target.value as Currency)}>
      {of.map((currency) => (
        <option key={currency} value={currency} title={currencyNames[currency]}>
          {currency}
        </option>
      ))}
    </Select>
  );
}
