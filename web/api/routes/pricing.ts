import type { z } from 'zod';
import type { Currency } from '../../../shared/currencies.ts';
import type { ExchangeRateSnapshot } from '../../../shared/pricing/exchange-rate.ts';
import type { FreightConfig } from '../../../shared/pricing/freight-config.ts';
import type { FreightInput } from '../../../shared/pricing/freight-input.ts';
import type {
  DataSourceStatus,
  DataSourceTest,
  FreightEstimate,
  FreightSettings,
  RouteDistance,
  SourceKeys,
  SourceKind,
} from '../../../shared/pricing/freight-settings.ts';
import type { LaneRate, LaneRateInput } from '../../../shared/pricing/lane-rates.ts';
import type { ReceiptedQuote } from '../../../shared/pricing/owner-quote.ts';
import type { LandedQuoteInput } from '../../../shared/pricing/quote-request.ts';
import type { SafeQuote } from '../../../shared/pricing/safe-quote.ts';
import type { ShipmentFees, ShipmentFeeTemplate } from '../../../shared/pricing/shipment-fees.ts';
import type {
  HsSearch,
  HsVerification,
  RebateLookup,
} from '../../../shared/pricing/sources/hs-candidates.ts';
import type { Product, ProductInput } from '../../../shared/products/product.ts';
import type {
  NegotiationPlans,
  negotiationInputSchema,
} from '../../../shared/quotation/negotiation-input.ts';
import type {
  QuantityBand,
  QuantityPricingContext,
  QuantityTierRow,
} from '../../../shared/quotation/quantity-tiers.ts';
import type { WorkbenchSettings } from '../../../shared/settings/workbench-settings.ts';
import { request, withJson } from '../request.ts';

const workbench = '/v1/workbench';

const product = (id: string) => `${workbench}/products/${id}`;

export const pricingRoutes = {
  savePricingSettings: (input: WorkbenchSettings['pricing']) =>
    request<WorkbenchSettings['pricing']>(`${workbench}/pricing-settings`, withJson('PUT', input)),

  feeTemplates: () => request<ShipmentFeeTemplate>(`${workbench}/fee-templates`),
  saveFeeTemplates: (fees: ShipmentFees) =>
    request<ShipmentFeeTemplate>(`${workbench}/fee-templates`, withJson('PUT', { fees })),
  acknowledgeFeeMigration: (productId: string) =>
    request<ShipmentFeeTemplate>(
      `${workbench}/fee-templates/migration/${productId}/ack`,
      withJson('POST', {}),
    ),

  freightSettings: () => request<FreightSettings>(`${workbench}/freight`),
  saveFreight: (config: FreightConfig) =>
    request<FreightSettings>(`${workbench}/freight`, withJson('PUT', config)),
  freightEstimate: (input: Partial<FreightInput>) =>
    request<FreightEstimate>(`${workbench}/freight/estimate`, withJson('POST', input)),
  calibrateFreight: (freight: Partial<FreightInput>, actual: number) =>
    request<FreightEstimate>(`${workbench}/freight/calibrate`, withJson('POST', { freight, actual })),
  pricingRoute: (origin: string, destination: string, refresh = false) =>
    request<RouteDistance>(`${workbench}/pricing/route`, withJson('POST', { origin, destination, refresh })),
  savePricingRoute: (origin: string, destination: string, distanceKm: number) =>
    request<RouteDistance>(
      `${workbench}/pricing/route`,
      withJson('PUT', { origin, destination, distanceKm }),
    ),

  laneRates: () => request<LaneRate[]>(`${workbench}/lane-rates`),
  saveLaneRate: (input: LaneRateInput, id?: string) =>
    request<LaneRate>(
      id ? `${workbench}/lane-rates/${id}` : `${workbench}/lane-rates`,
      withJson(id ? 'PUT' : 'POST', input),
    ),
  deleteLaneRate: (id: string) => request(`${workbench}/lane-rates/${id}`, { method: 'DELETE' }),
  importLaneRates: (rows: LaneRateInput[]) =>
    request<LaneRate[]>(`${workbench}/lane-rates/import`, withJson('POST', { rows })),

  dataSources: () => request<DataSourceStatus>(`${workbench}/data-sources`),
  saveDataSources: (keys: SourceKeys) =>
    request<DataSourceStatus>(`${workbench}/data-sources`, withJson('PUT', keys)),
  testDataSource: (kind: SourceKind, keys?: SourceKeys) =>
    request<DataSourceTest>(`${workbench}/data-sources/test`, withJson('POST', { kind, keys })),
  lookupRebate: (query: string, code?: string) =>
    request<RebateLookup>(`${workbench}/pricing/rebate`, withJson('POST', { query, code })),
  searchHs: (query: string) =>
    request<HsSearch>(`${workbench}/pricing/hs/search`, withJson('POST', { query })),
  verifyHs: (code: string, candidateRate?: number | null) =>
    request<HsVerification>(`${workbench}/pricing/hs/verify`, withJson('POST', { code, candidateRate })),

  exchangeRates: (base: Currency = 'USD', refresh = false) =>
    request<ExchangeRateSnapshot>(`/v1/exchange-rates?base=${base}${refresh ? '&refresh=true' : ''}`),
  /** One `base` is worth `rate` of `quote`; null gives the fetched rate its place again. */
  overrideExchangeRate: (input: { base: Currency; quote: Currency; rate: number | null }) =>
    request<{ saved: true }>('/v1/exchange-rates/override', withJson('PUT', input)),

  /** Of a product as it stands in a form. With the id of a saved one its cost tiers count. */
  landedPreview: (input: ProductInput, asked: LandedQuoteInput, productId?: string) =>
    request<ReceiptedQuote>(
      `${workbench}/products/quote-preview`,
      withJson('POST', { product: input, request: asked, productId }),
    ),
  landedQuote: (productId: string, asked: LandedQuoteInput) =>
    request<ReceiptedQuote>(`${product(productId)}/quote-calculation`, withJson('POST', asked)),
  /** Nothing but what a customer may see. */
  productQuote: (productId: string, asked: LandedQuoteInput) =>
    request<SafeQuote>(`${product(productId)}/quote`, withJson('POST', asked)),
  quantityPricing: (productId: string) =>
    request<QuantityPricingContext | null>(`${product(productId)}/quantity-pricing`),
  deleteQuantityPricing: (productId: string) =>
    request<Product>(`${product(productId)}/quantity-pricing`, { method: 'DELETE' }),
  quantityTiers: (productId: string, asked: LandedQuoteInput, bands: QuantityBand[], save = false) =>
    request<{ rows: QuantityTierRow[]; saved: boolean; product?: Product }>(
      `${product(productId)}/quantity-tiers${save ? '/save' : ''}`,
      withJson('POST', { request: asked, bands }),
    ),
  negotiationPlans: (productId: string, input: z.input<typeof negotiationInputSchema>) =>
    request<NegotiationPlans>(`${product(productId)}/negotiation-plans`, withJson('POST', input)),
};
