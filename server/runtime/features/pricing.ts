import { bindStores } from '../../db/bind-stores.ts';
import { exchangeRates } from '../../db/pricing/exchange-rates.ts';
import { laneRates } from '../../db/pricing/lane-rates.ts';
import { exchangeRateRoutes } from '../../routes/pricing/exchange-rates.ts';
import { laneRateRoutes } from '../../routes/pricing/lane-rates.ts';
import { pricingSourceRoutes } from '../../routes/pricing/pricing-sources.ts';
import { productQuoteRoutes } from '../../routes/pricing/product-quotes.ts';
import { ExchangeRateService } from '../../services/pricing/exchange-rate-service.ts';
import { publicRateSources } from '../../services/pricing/exchange-rate-sources.ts';
import { FreightSettingsService } from '../../services/pricing/freight-settings-service.ts';
import { PriceChanges } from '../../services/pricing/price-changes.ts';
import { QuoteExchangeService } from '../../services/pricing/quote-exchange-service.ts';
import { QuoteLookups } from '../../services/pricing/quote-lookups.ts';
import type { Feature } from '../feature.ts';
import type { Foundation } from '../foundation.ts';

/** Documents price with the same look-ups, and repeat the receipts that were given out here. */
export function pricingFeature(base: Foundation): Feature & {
  freight: FreightSettingsService;
  receipts: QuoteExchangeService;
  lookupsOf: (owner: string) => QuoteLookups;
} {
  const { sourceKeys, sourceUrls } = base.config;
  const exchange = new ExchangeRateService({
    ...base,
    store: bindStores(base.database, exchangeRates),
    rateSources: publicRateSources(base.config),
  });
  const path = base.recordFile('pricing.json');
  const changes = new PriceChanges({
    ...base,
    tell: (owner) => base.publishToOwner(owner, 'pricing.changed', {}),
  });
  const onChange = (owner: string) => changes.note(owner);
  const freight = new FreightSettingsService({ ...base, path, sourceKeys, sourceUrls, onChange });
  const lanes = bindStores(base.database, laneRates);
  const receipts = new QuoteExchangeService(base);
  const lookupsOf = (owner: string) => {
    changes.follow(owner);
    return new QuoteLookups({ ...base, freight, exchange, lanes }, owner);
  };
  return {
    name: 'pricing',
    freight,
    receipts,
    lookupsOf,
    routes: {
      '/api/v1': exchangeRateRoutes({ exchange }),
      '/api/v1/workbench': [
        pricingSourceRoutes({ ...base, freight }),
        productQuoteRoutes({ ...base, receipts, lookupsOf }),
      ],
      '/api/v1/workbench/lane-rates': laneRateRoutes({ lanes }),
    },
    start: () => freight.load(),
    close: () => changes.close(),
  };
}
