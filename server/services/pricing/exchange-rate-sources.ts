import { askJson } from '../../network/ask-json.ts';

/** A public service that tells what a dollar is worth, and asks for no key. */
export interface RateSource {
  label: string;
  url: string;
}

export function publicRateSources(config: {
  exchangeRateUrl: string;
  exchangeRateBackupUrl: string;
}): RateSource[] {
  return [
    { label: 'Frankfurter', url: `${config.exchangeRateUrl}/latest?from=USD` },
    { label: 'ExchangeRate-API', url: `${config.exchangeRateBackupUrl}/v6/latest/USD` },
  ];
}

const LIMIT_MS = 6000;

/** By currency; nothing from a service that doesn't answer, or not with what a dollar is worth. */
export async function dollarRates({ url }: RateSource): Promise<Record<string, unknown>> {
  const answer = (await askJson(url, LIMIT_MS)) as Partial<
    Record<'base' | 'base_code' | 'rates', unknown>
  > | null;
  const isOfDollars = (answer?.base ?? answer?.base_code) === 'USD';
  return isOfDollars && answer?.rates && typeof answer.rates === 'object' ? { ...answer.rates } : {};
}
