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

/** By currency; nothing from a service that doesn't tell what a dollar is worth. */
export function dollarRatesIn(answer: unknown): Record<string, unknown> {
  const { base, base_code, rates } = Object(answer);
  return (base ?? base_code) === 'USD' && typeof rates === 'object' ? { ...rates } : {};
}
