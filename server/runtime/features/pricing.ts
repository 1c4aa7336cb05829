import { exchangeRateRoutes } from '../../routes/pricing/exchange-rates.ts';
import { laneRateRoutes } from '../../routes/pricing/lane-rates.ts';
import { ExchangeRateService } from '../../services/pricing/exchange-rate-service.ts';
import { publicRateSources } from '../../services/pricing/exchange-rate-sources.ts';
import type { Feature } from '../feature.ts';
import type { Foundation } from '../foundation.ts';

export function pricingFeature(base: Foundation): Feature {
  const exchange = new ExchangeRateService({ ...base, rateSources: publicRateSources(base.config) });
  return {
    name: 'pricing',
    routes: {
      '/api/v1': exchangeRateRoutes({ exchange }),
      '/api/v1/workbench/lane-rates': laneRateRoutes(base),
    },
  };
}
