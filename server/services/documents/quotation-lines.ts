import type { Currency } from '../../../shared/currencies.ts';
import type { DocumentLine, DocumentSaleTier } from '../../../shared/documents/document-payload.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import { quoteFreightStatement } from '../../../shared/pricing/freight-validity.ts';
import { quoteAtPrice } from '../../../shared/pricing/landed-quote.ts';
import { packingForQuantity } from '../../../shared/pricing/packing.ts';
import { quoteDecision } from '../../../shared/pricing/price-decision.ts';
import { PricingRefusal } from '../../../shared/pricing/pricing-refusal.ts';
import type { LandedQuoteRequest } from '../../../shared/pricing/quote-request.ts';
import type { SafeQuote } from '../../../shared/pricing/safe-quote.ts';
import type { Product } from '../../../shared/products/product.ts';
import { productImageId } from '../../../shared/products/product-media.ts';
import type { QuotationLineRequest } from '../../../shared/quotation/quotation-request.ts';
import { roundFixed } from '../../../shared/rounding.ts';
import type { BusinessPricing } from '../../../shared/settings/workbench-settings.ts';
import { calculateOwnerQuote } from '../pricing/owner-quote.ts';
import type { ConversionResolver, QuoteLookups } from '../pricing/quote-lookups.ts';
import { refusingAs } from '../pricing/refusing-as.ts';
import { inShipment, type PricingDecision, type Shipment } from './pricing-decisions.ts';
import type { QuotationNeeds } from './quotation-from-products.ts';

interface LineToPrice {
  lookups: QuoteLookups;
  business: BusinessPricing;
  shipment: Shipment;
  currency: Currency;
  language: string;
  product: Product;
  /** As recorded when the price was confirmed. */
  rate: number;
  conversions: ConversionResolver;
  now: Date;
}

/** Works the price out again, and refuses the one that was confirmed if it rested on other costs. */
export function priceLine(
  { qty, calculation, confirmation }: QuotationLineRequest,
  given: LineToPrice,
): Promise<{ decision: PricingDecision; customerPrice: SafeQuote; statement: string }> {
  const { lookups, business, shipment, currency, language, product, rate, conversions, now } = given;
  const work = async () => {
    if (calculation.qty !== qty || calculation.currency !== currency) {
      throw new PricingRefusal('数量或币种已变化，请重新确认此价格');
    }
    const request = inShipment(calculation, shipment);
    const quote = await calculateOwnerQuote({ lookups, product, request, rate, business, conversions });
    const { costItems, freight, resolvedCalculation, resolvedProduct, missingCosts } = quote;
    if (missingCosts.length > 0) {
      const labels = missingCosts.map(({ label }) => label).join('、');
      const message = `${labels}待询价，请补齐本单费用；明确免费可填 0。可先保存内部报价草稿`;
      throw new DomainError('QUOTE_COSTS_REQUIRED', 422, message);
    }
    const decision: PricingDecision = {
      productId: product.id,
      quantity: qty,
      currency,
      inputCalculation: calculation,
      calculation: resolvedCalculation,
      costItems,
      freightSnapshot: freight,
      productSnapshot: resolvedProduct,
      businessSnapshot: business,
      exchangeRate: rate,
      ...quoteDecision(quote, confirmation, now),
    };
    return {
      decision,
      customerPrice: quoteAtPrice(quote, confirmation.quotedPrice, qty),
      statement: quoteFreightStatement(freight.coverage, costItems, language),
    };
  };
  return refusingAs('QUOTE_INVALID', work, { passesOn: true });
}

/** What the customer reads of a line. */
export async function documentLine(
  productImages: QuotationNeeds['productImages'],
  owner: string,
  product: Product,
  { qty, calculation }: QuotationLineRequest,
  { incoterm, unitPrice, totalPrice }: SafeQuote,
  quantityPrices: DocumentSaleTier[],
): Promise<DocumentLine> {
  const { id, model, name, unit, cartonQty, cartonSize, cartonWeight, cbm } = product;
  const { cartons = 0 } = packingForQuantity(product, qty);
  const image = productImageId(product.images[0] ?? '');
  return {
    productId: id,
    model,
    name,
    specifications: specificationsOf(product, calculation.concession),
    quantity: qty,
    unit,
    incoterm,
    unitPrice,
    subtotal: totalPrice,
    cartonQty,
    cartonSize,
    cartonWeight,
    cbm,
    unitsPer20GP: product.unitsPer20GP,
    unitsPer40HQ: product.unitsPer40HQ,
    cartons,
    netWeight: 0,
    grossWeight: roundFixed(cartons * cartonWeight, 4),
    totalCbm: roundFixed(cartons * cbm, 4),
    lineLevelHsCode: product.hsCode,
    mainImage: image && (await productImages.read(owner, image)) ? image : '',
    quantityPrices,
  };
}

function specificationsOf(
  { specifications }: Product,
  { packagingDescription, leadTime }: LandedQuoteRequest['concession'] = {},
): string {
  const text = [
    specifications,
    packagingDescription && `Packaging: ${packagingDescription}`,
    leadTime && `Lead time: ${leadTime}`,
  ]
    .filter(Boolean)
    .join('\n');
  if (text.length <= 2000) return text;
  throw new DomainError('CONFIG_TOO_LONG', 422, '规格与方案说明过长，请缩短产品规格或本单配置');
}
