import type { Currency } from '../../../shared/currencies.ts';
import {
  conversionBetween,
  type ExchangeConversion,
  identityRate,
} from '../../../shared/pricing/exchange-rate.ts';
import type { FreightInput } from '../../../shared/pricing/freight-input.ts';
import type { FreightEstimate, RouteDistance } from '../../../shared/pricing/freight-settings.ts';
import { freightToday } from '../../../shared/pricing/freight-validity.ts';
import { type LaneRate, matchLaneRate } from '../../../shared/pricing/lane-rates.ts';
import type { OceanInput } from '../../../shared/pricing/ocean-input.ts';
import type { PricedProduct } from '../../../shared/pricing/quote-basis.ts';
import type { ShipmentFeeTemplate } from '../../../shared/pricing/shipment-fees.ts';
import type { QuantityPricingContext } from '../../../shared/quotation/quantity-tiers.ts';
import type { LaneRateStore } from '../../db/pricing/lane-rates.ts';
import type { WorkbenchRepository } from '../../db/settings/workbench-repository.ts';
import type { ExchangeRateService } from './exchange-rate-service.ts';
import type { FreightSettingsService } from './freight-settings-service.ts';

/** What turns money of one currency into another. */
export interface ConversionResolver {
  conversion(base: Currency, quote: Currency): Promise<ExchangeConversion>;
}

interface QuoteLookupNeeds {
  freight: FreightSettingsService;
  exchange: ExchangeRateService;
  lanes: Pick<LaneRateStore, 'listLaneRates'>;
  workbench: Pick<WorkbenchRepository, 'getQuantityPricing'>;
  now: () => number;
}

/**
 * What an owner's prices are worked out from, for one request. However many lines and quantities it prices, each way is
 * looked up and the exchange rates are refreshed once: a service that hangs costs its time limit a single time.
 */
export class QuoteLookups implements ConversionResolver {
  readonly #owner: string;
  readonly #needs: QuoteLookupNeeds;
  readonly #answers = new Map<string, Promise<unknown>>();

  constructor(needs: QuoteLookupNeeds, owner: string) {
    this.#needs = needs;
    this.#owner = owner;
  }

  get today(): string {
    return freightToday(new Date(this.#needs.now()));
  }

  /** The day on which the owner confirmed the freight rates. */
  get freightConfirmedOn(): string | undefined {
    return this.#needs.freight.settings(this.#owner).config?.updatedAt;
  }

  conversion(base: Currency, quote: Currency): Promise<ExchangeConversion> {
    return this.#convert(base, quote, 'knownRates');
  }

  /** The same at the rates that are stored, whatever their age: nobody waits for a service outside. */
  get stored(): ConversionResolver {
    return { conversion: (base, quote) => this.#convert(base, quote, 'storedRates') };
  }

  async #convert(base: Currency, quote: Currency, source: 'knownRates' | 'storedRates') {
    const now = () => new Date(this.#needs.now());
    if (base === quote) return { ...identityRate(base, now()), warning: null };
    const rates = await this.#once(source, () => this.#needs.exchange[source](this.#owner));
    return conversionBetween(rates, base, quote, now());
  }

  /** The product with the tiers that tell its costs, never those that it is sold at. */
  async costProduct<Costed extends PricedProduct>(product: Costed): Promise<Costed> {
    const saved = product.id ? await this.quantityPricing(product.id) : null;
    return saved ? { ...product, qtyTiers: saved.costTiers } : product;
  }

  /** The sale tiers that were saved for a product. */
  quantityPricing(productId: string): Promise<QuantityPricingContext | null> {
    return this.#once(`tiers of ${productId}`, () =>
      this.#needs.workbench.getQuantityPricing(this.#owner, productId),
    );
  }

  feeTemplate(): Promise<ShipmentFeeTemplate> {
    return this.#needs.freight.templates(this.#owner);
  }

  inlandEstimate(input: FreightInput): Promise<FreightEstimate> {
    return this.#needs.freight.estimate(this.#owner, input, (origin, destination) =>
      this.#once<RouteDistance>(JSON.stringify([origin, destination]), () =>
        this.#needs.freight.route(this.#owner, origin, destination),
      ),
    );
  }

  async lane({ originPort, destinationPort, containerType }: OceanInput): Promise<LaneRate | null> {
    const lanes = await this.#once('lanes', () => this.#needs.lanes.listLaneRates(this.#owner));
    return matchLaneRate(lanes, originPort, destinationPort, containerType, this.today);
  }

  #once<Answer>(question: string, ask: () => Promise<Answer>): Promise<Answer> {
    const known = this.#answers.get(question) ?? ask();
    this.#answers.set(question, known);
    return known as Promise<Answer>;
  }
}

/** Nothing is nothing in every currency, also in one without a rate. */
export async function converted(
  amount: number,
  from: Currency,
  to: Currency,
  conversions: ConversionResolver,
): Promise<number> {
  return amount === 0 ? 0 : amount * (await conversions.conversion(from, to)).rate;
}
