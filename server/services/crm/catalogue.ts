import type { CatalogueProduct } from '../../../shared/crm/client-panel.ts';
import type { DocumentSaleTier } from '../../../shared/documents/document-payload.ts';
import { formatUnitPrice } from '../../../shared/documents/price-format.ts';
import { customerQuantityTiers } from '../../../shared/documents/quantity-prices.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import { deliveryOf } from '../../../shared/pricing/delivery-places.ts';
import { destinationPortOf, loadingPortOf } from '../../../shared/pricing/named-places.ts';
import type { LandedQuoteRequest } from '../../../shared/pricing/quote-request.ts';
import type { Product } from '../../../shared/products/product.ts';
import { formatGrouped } from '../../../shared/rounding.ts';
import type { BusinessPricing } from '../../../shared/settings/workbench-settings.ts';
import { siteOf } from '../../../shared/text.ts';
import type { WorkbenchRepository } from '../../db/settings/workbench-repository.ts';
import { payingTiers } from '../documents/line-quantity-prices.ts';
import { withoutPackingTotals } from '../documents/pricing-decisions.ts';
import type { QuoteLookups } from '../pricing/quote-lookups.ts';

export interface CatalogueNeeds {
  workbench: WorkbenchRepository;
  /** New ones for each request. */
  lookupsOf: (owner: string) => QuoteLookups;
}

/** The products on offer, the last changed first. */
export async function loadCatalogue(
  { workbench, lookupsOf }: CatalogueNeeds,
  owner: string,
): Promise<CatalogueProduct[]> {
  const active = (await workbench.listProducts(owner)).filter(({ status }) => status === 'active');
  if (active.length === 0) {
    throw new DomainError('CATALOGUE_EMPTY', 422, '暂无可推广产品，请先在产品库将产品状态设为上架');
  }
  const { business, identity } = await workbench.getSettings(owner);
  const lookups = lookupsOf(owner);
  const products: CatalogueProduct[] = [];
  for (const product of active) {
    const { model, name, category, tierPrices } = product;
    const images = product.images.filter((image) => isOwnPicture(image, identity.website));
    const prices = tierPrices.length > 0 ? tierPrices : await salePrices(lookups, business, product);
    const picturesLeftOut = product.images.length - images.filter(siteOf).length;
    products.push({ model, name, category, images, picturesLeftOut, tierPrices: prices });
  }
  return products;
}

/** Pictures that were found on a supplier's page lead there. Those that lie here have no address that a customer could open. */
function isOwnPicture(address: string, website: string): boolean {
  const [own, site] = [siteOf(website), siteOf(address)];
  return !/^\s*https?:/i.test(address) || (own !== undefined && `.${site}`.endsWith(`.${own}`));
}

/** What a quotation of this product alone would tell of larger quantities, on the terms of its sale tiers. */
async function salePrices(
  lookups: QuoteLookups,
  business: BusinessPricing,
  product: Product,
): Promise<CatalogueProduct['tierPrices']> {
  const saved = product.qtyTiers.length > 0 ? await lookups.quantityPricing(product.id) : null;
  if (!saved) return [];
  const { request: calculation } = saved;
  const { currency } = calculation;
  // Nobody gets what else travelled then, or what one customer was given way in.
  const { shipmentQty: _, concession: __, ...request } = withoutPackingTotals(calculation);
  const line = { lookups, business, product, request, currency };
  const tiers = await payingTiers(line, customerQuantityTiers(product, saved, calculation));
  return tiers.map(({ minQty, unitPrice }: DocumentSaleTier) => ({
    quantity: `${formatGrouped(minQty, 0)}+ ${product.unit}`,
    unitPrice: `${currency} ${formatUnitPrice(unitPrice)} ${termOf(calculation)}`,
  }));
}

/** A price says nothing without how far the goods are brought for it. */
function termOf(request: LandedQuoteRequest): string {
  const { incoterm, deliveryPlace } = deliveryOf(request);
  const port =
    deliveryPlace === 'destinationPort' ? destinationPortOf([request]) : loadingPortOf([request], {});
  return deliveryPlace !== 'door' && port ? `${incoterm} ${port}` : incoterm;
}
