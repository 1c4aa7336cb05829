import { type Currency, currencies } from '../../../shared/currencies.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import {
  type ExchangeRate,
  type ExchangeRateSnapshot,
  exchangeSnapshot,
  isFreshRate,
} from '../../../shared/pricing/exchange-rate.ts';
import type { BoundStore } from '../../db/bind-stores.ts';
import type { exchangeRates, StoredExchangeRate } from '../../db/pricing/exchange-rates.ts';
import { JsonService } from '../../network/json-service.ts';
import { dollarRatesIn, type RateSource } from './exchange-rate-sources.ts';

const LIMIT_MS = 6000;

interface ExchangeRateNeeds {
  store: BoundStore<typeof exchangeRates>;
  rateSources: RateSource[];
  now: () => number;
}

/** The rates of each owner: fetched once a day, unless the owner set one. The database is the only memory. */
export class ExchangeRateService {
  readonly #store: BoundStore<typeof exchangeRates>;
  readonly #sources: (RateSource & { service: JsonService })[];
  readonly #now: () => number;

  constructor(needs: ExchangeRateNeeds) {
    this.#store = needs.store;
    this.#sources = needs.rateSources.map((source) => ({
      ...source,
      service: new JsonService({ limitMs: LIMIT_MS, now: needs.now }),
    }));
    this.#now = needs.now;
  }

  /** Every currency against one. `isForced` asks the services for all that the owner didn't set. */
  async snapshot(owner: string, base: Currency = 'USD', isForced = false): Promise<ExchangeRateSnapshot> {
    return exchangeSnapshot(await this.knownRates(owner, isForced), base, new Date(this.#now()));
  }

  /** All that there is to convert with, refreshed if that is due. */
  async knownRates(owner: string, isForced = false): Promise<ExchangeRate[]> {
    await this.#refresh(owner, isForced);
    return this.storedRates(owner);
  }

  /** Without asking anybody, for whoever can't wait for a service that may hang. */
  async storedRates(owner: string): Promise<ExchangeRate[]> {
    return (await this.#store.listExchangeRates(owner)).flatMap(usableRate);
  }

  /** Null gives the fetched rate its place again. */
  async override(owner: string, base: Currency, quote: Currency, rate: number | null): Promise<void> {
    if (base === quote) throw new DomainError('RATE_PAIR_INVALID', 400, '相同币种不需要设置汇率');
    await this.#store.saveManualRate(owner, [base, quote], rate);
  }

  /** Whatever goes wrong, the stored rates go on serving. */
  async #refresh(owner: string, isForced: boolean): Promise<void> {
    const stored = await this.#store.listExchangeRates(owner);
    const needed = new Set(currencies.filter((currency) => this.#isNeeded(currency, stored, isForced)));
    for (const source of this.#sources) {
      if (needed.size === 0) return;
      const rates = dollarRatesIn(await source.service.ask(source.url, isForced));
      for (const currency of needed) {
        const rate = rates[currency];
        if (typeof rate !== 'number' || !(rate > 0 && rate < 1e12)) continue;
        const fetched = { rate, source: source.label };
        await this.#store.saveFetchedRate(owner, ['USD', currency], fetched).catch(() => {});
        needed.delete(currency);
      }
    }
  }

  #isNeeded(currency: Currency, stored: readonly StoredExchangeRate[], isForced: boolean): boolean {
    if (currency === 'USD') return false;
    const row = stored.find(({ base, quote }) => base === 'USD' && quote === currency);
    if (row?.manualRate) return false;
    const isFresh = row?.rate && row.fetchedAt && isFreshRate(row.fetchedAt, new Date(this.#now()));
    return isForced || !isFresh;
  }
}

function usableRate(row: StoredExchangeRate): ExchangeRate[] {
  const isManual = row.manualRate !== null;
  const rate = isManual ? row.manualRate : row.rate;
  const fetchedAt = isManual ? row.manualUpdatedAt : row.fetchedAt;
  if (!(rate && rate > 0 && Number.isFinite(rate)) || !fetchedAt) return [];
  const [base, quote] = [row.base, row.quote] as [Currency, Currency];
  const source = isManual ? 'manual' : (row.source ?? 'cached');
  return [{ base, quote, rate, source, fetchedAt, manual: isManual }];
}
