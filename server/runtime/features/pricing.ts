import { exchangeRateRoutes } from '../../routes/pricing/exchange-rates.ts';
import { laneRateRoutes } from '../../routes/pricing/lane-rates.ts';
import { pricingSourceRoutes } from '../../routes/pricing/pricing-sources.ts';
import { ExchangeRateService } from '../../services/pricing/exchange-rate-service.ts';
import { publicRateSources } from '../../services/pricing/exchange-rate-sources.ts';
import { FreightSettingsService } from '../../services/pricing/freight-settings-service.ts';
import type { Feature } from '../feature.ts';
import type { Foundation } from '../foundation.ts';

export function pricingFeature(base: Foundation): Feature & { freight: FreightSettingsService } {
  const { sourceKeys, sourceUrls } = base.config;
  const exchange = new ExchangeRateService({ ...base, rateSources: publicRateSources(base.config) });
  const path = base.recordFile('pricing.json');
  const freight = new FreightSettingsService({ ...base, path, sourceKeys, sourceUrls });
  return {
    name: 'pricing',
    freight,
    routes: {
      '/api/v1': exchangeRateRoutes({ exchange }),
      '/api/v1/workbench': pricingSourceRoutes({ ...base, freight }),
      '/api/v1/workbench/lane-rates': laneRateRoutes(base),
    },
    start: () => freight.load(),
  };
}
