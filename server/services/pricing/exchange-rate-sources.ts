import { readJson } from '../../network/read-body.ts';

/** A public service that tells what a dollar is worth, and asks for no key. */
export interface RateSource {
  label: string;
  url: string;
}

export const publicRateSources: RateSource[] = [
  { label: 'Frankfurter', url: 'https://api.frankfurter.app/latest?from=USD' },
  { label: 'ExchangeRate-API', url: 'https://open.er-api.com/v6/latest/USD' },
];

const LIMIT_MS = 6000;
const LIMIT_BYTES = 100_000;

/** By currency; nothing from a service that doesn't answer, or not with what a dollar is worth. */
export async function dollarRates({ url }: RateSource): Promise<Record<string, unknown>> {
  try {
    const headers = { accept: 'application/json' };
    const response = await fetch(url, { headers, signal: AbortSignal.timeout(LIMIT_MS) });
    if (!response.ok) return {};
    const refusal = new Error('No rates');
    const answer = (await readJson(response, LIMIT_BYTES, refusal)) as Partial<
      Record<'base' | 'base_code' | 'rates', unknown>
    >;
    const isOfDollars = (answer.base ?? answer.base_code) === 'USD';
    return isOfDollars && answer.rates && typeof answer.rates === 'object' ? { ...answer.rates } : {};
  } catch {
    return {};
  }
}
