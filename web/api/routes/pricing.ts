import type { Currency } from '../../../shared/currencies.ts';
import type { ExchangeRateSnapshot } from '../../../shared/pricing/exchange-rate.ts';
import type { freightConfigSchema } from '../../../shared/pricing/freight-config.ts';
import type { freightInputSchema } from '../../../shared/pricing/freight-input.ts';
import type {
  DataSourceStatus,
  DataSourceTest,
  FreightEstimate,
  FreightSettings,
  RouteDistance,
  SourceKeys,
  SourceKind,
  sourceKeysSchema,
} from '../../../shared/pricing/freight-settings.ts';
import type {
  LaneRate,
  LaneRateInput,
  laneRateImportSchema,
  laneRateInputSchema,
  newLaneRateSchema,
} from '../../../shared/pricing/lane-rates.ts';
import type { ReceiptedQuote } from '../../../shared/pricing/owner-quote.ts';
import type { landedQuoteRequestSchema, quotePreviewSchema } from '../../../shared/pricing/quote-request.ts';
import type { SafeQuote } from '../../../shared/pricing/safe-quote.ts';
import type {
  ShipmentFees,
  ShipmentFeeTemplate,
  shipmentFeesInputSchema,
} from '../../../shared/pricing/shipment-fees.ts';
import type {
  exchangeRateOverrideSchema,
  freightCalibrationSchema,
  hsSearchSchema,
  hsVerificationSchema,
  rebateLookupSchema,
  routeQuestionSchema,
  savedRouteSchema,
  sourceTestSchema,
} from '../../../shared/pricing/source-inputs.ts';
import type {
  HsSearch,
  HsVerification,
  RebateLookup,
} from '../../../shared/pricing/sources/hs-candidates.ts';
import type { Product, productInputSchema } from '../../../shared/products/product.ts';
import type {
  NegotiationPlans,
  negotiationInputSchema,
} from '../../../shared/quotation/negotiation-input.ts';
import type {
  QuantityBand,
  QuantityPricingContext,
  QuantityTierRow,
  quantityPlanInputSchema,
} from '../../../shared/quotation/quantity-tiers.ts';
import type {
  pricingSettingsSchema,
  WorkbenchSettings,
} from '../../../shared/settings/workbench-settings.ts';
import type { Merged } from '../../editing/merge-changes.ts';
import { type FreshInputOf, type InputOf, request, withJson } from '../request.ts';

const workbench = '/v1/workbench';

const product = (id: string) => `${workbench}/products/${id}`;

export const pricingRoutes = {
  pricingSettings: () => request<WorkbenchSettings['pricing']>(`${workbench}/pricing-settings`),
  savePricingSettings: (input: Merged<InputOf<typeof pricingSettingsSchema>>) =>
    request<WorkbenchSettings['pricing']>(`${workbench}/pricing-settings`, withJson('PUT', input)),

  feeTemplates: () => request<ShipmentFeeTemplate>(`${workbench}/fee-templates`),
  saveFeeTemplates: (fees: Merged<ShipmentFees>) =>
    request<ShipmentFeeTemplate>(
      `${workbench}/fee-templates`,
      withJson<typeof shipmentFeesInputSchema>('PUT', { fees }),
    ),
  acknowledgeFeeMigration: (productId: string) =>
    request<ShipmentFeeTemplate>(`${workbench}/fee-templates/migration/${productId}/ack`, {
      method: 'POST',
      body: '{}',
    }),

  freightSettings: () => request<FreightSettings>(`${workbench}/freight`),
  saveFreight: (config: Merged<InputOf<typeof freightConfigSchema>>) =>
    request<FreightSettings>(`${workbench}/freight`, withJson('PUT', config)),
  freightEstimate: (input: InputOf<typeof freightInputSchema>) =>
    request<FreightEstimate>(`${workbench}/freight/estimate`, withJson('POST', input)),
  calibrateFreight: (freight: InputOf<typeof freightInputSchema>, actual: number) =>
    request<FreightEstimate>(
      `${workbench}/freight/calibrate`,
      withJson<typeof freightCalibrationSchema>('POST', { freight, actual }),
    ),
  pricingRoute: (origin: string, destination: string, refresh = false) =>
    request<RouteDistance>(
      `${workbench}/pricing/route`,
      withJson<typeof routeQuestionSchema>('POST', { origin, destination, refresh }),
    ),
  savePricingRoute: (origin: string, destination: string, distanceKm: number) =>
    request<RouteDistance>(
      `${workbench}/pricing/route`,
      withJson<typeof savedRouteSchema>('PUT', { origin, destination, distanceKm }),
    ),

  laneRates: () => request<LaneRate[]>(`${workbench}/lane-rates`),
  addLaneRate: (input: InputOf<typeof newLaneRateSchema>) =>
    request<LaneRate>(`${workbench}/lane-rates`, withJson('POST', input)),
  saveLaneRate: (input: Merged<LaneRateInput>, id: string) =>
    request<LaneRate>(`${workbench}/lane-rates/${id}`, withJson<typeof laneRateInputSchema>('PUT', input)),
  deleteLaneRate: (id: string) => request(`${workbench}/lane-rates/${id}`, { method: 'DELETE' }),
  importLaneRates: (list: InputOf<typeof laneRateImportSchema>) =>
    request<LaneRate[]>(`${workbench}/lane-rates/import`, withJson('POST', list)),

  dataSources: () => request<DataSourceStatus>(`${workbench}/data-sources`),
  saveDataSources: (keys: FreshInputOf<typeof sourceKeysSchema>) =>
    request<DataSourceStatus>(`${workbench}/data-sources`, withJson<typeof sourceKeysSchema>('PUT', keys)),
  testDataSource: (kind: SourceKind, keys?: SourceKeys) =>
    request<DataSourceTest>(
      `${workbench}/data-sources/test`,
      withJson<typeof sourceTestSchema>('POST', { kind, keys }),
    ),
  lookupRebate: (query: string, code?: string) =>
    request<RebateLookup>(
      `${workbench}/pricing/rebate`,
      withJson<typeof rebateLookupSchema>('POST', { query, code }),
    ),
  searchHs: (query: string) =>
    request<HsSearch>(`${workbench}/pricing/hs/search`, withJson<typeof hsSearchSchema>('POST', { query })),
  verifyHs: (code: string, candidateRate?: number | null) =>
    request<HsVerification>(
      `${workbench}/pricing/hs/verify`,
      withJson<typeof hsVerificationSchema>('POST', { code, candidateRate }),
    ),

  exchangeRates: (base: Currency = 'USD', refresh = false) =>
    request<ExchangeRateSnapshot>(`/v1/exchange-rates?base=${base}${refresh ? '&refresh=true' : ''}`),
  /** One `base` is worth `rate` of `quote`; null gives the fetched rate its place again. */
  overrideExchangeRate: (input: FreshInputOf<typeof exchangeRateOverrideSchema>) =>
    request<{ saved: true }>(
      '/v1/exchange-rates/override',
      withJson<typeof exchangeRateOverrideSchema>('PUT', input),
    ),

  /** Of a product as it stands in a form. With the id of a saved one its cost tiers count. */
  landedPreview: (
    input: InputOf<typeof productInputSchema>,
    asked: InputOf<typeof landedQuoteRequestSchema>,
    productId?: string,
  ) =>
    request<ReceiptedQuote>(
      `${workbench}/products/quote-preview`,
      withJson<typeof quotePreviewSchema>('POST', { product: input, request: asked, productId }),
    ),
  landedQuote: (productId: string, asked: InputOf<typeof landedQuoteRequestSchema>) =>
    request<ReceiptedQuote>(`${product(productId)}/quote-calculation`, withJson('POST', asked)),
  /** Nothing but what a customer may see. */
  productQuote: (productId: string, asked: InputOf<typeof landedQuoteRequestSchema>) =>
    request<SafeQuote>(`${product(productId)}/quote`, withJson('POST', asked)),
  quantityPricing: (productId: string) =>
    request<QuantityPricingContext | null>(`${product(productId)}/quantity-pricing`),
  deleteQuantityPricing: (productId: string) =>
    request<Product>(`${product(productId)}/quantity-pricing`, { method: 'DELETE' }),
  quantityTiers: (
    productId: string,
    asked: InputOf<typeof landedQuoteRequestSchema>,
    bands: QuantityBand[],
    save = false,
  ) =>
    request<{ rows: QuantityTierRow[]; saved: boolean; product?: Product }>(
      `${product(productId)}/quantity-tiers${save ? '/save' : ''}`,
      withJson<typeof quantityPlanInputSchema>('POST', { request: asked, bands }),
    ),
  negotiationPlans: (productId: string, input: InputOf<typeof negotiationInputSchema>) =>
    request<NegotiationPlans>(`${product(productId)}/negotiation-plans`, withJson('POST', input)),
};
