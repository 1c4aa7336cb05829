import { randomUUID } from 'node:crypto';
import type { Database } from '../../server/db/engine/database.ts';
import { shipmentFeeKeys } from '../../shared/pricing/shipment-fees.ts';
import { emptyProduct, type Product, type ProductInput } from '../../shared/products/product.ts';
import { startPricingServices } from '../stand-ins/pricing-services.ts';
import { buildAccount } from './accounts.ts';
import { buildContact } from './contacts.ts';
import { buildConversation } from './conversations.ts';
import { serveRoutes } from './route-server.ts';
import { serverRoutes } from './server-routes.ts';

/** An owner who sells pumps to a customer, at eight yuan a dollar, and knows what a shipment costs. */
export async function openQuotation(database: Database) {
  const owner = randomUUID();
  const account = await buildAccount(database, { ownerUserId: owner });
  const contact = await buildContact(database, { accountId: account.id, displayName: 'Lima Import' });
  const conversation = await buildConversation(database, contact);
  const services = await startPricingServices();
  services.known.dollar = { CNY: 8, EUR: 0.5 };
  const server = await serverRoutes(database, { pricingServices: services.url });
  const { ask } = await serveRoutes(server.routes, owner);

  const setFees = async (amounts: Partial<Record<(typeof shipmentFeeKeys)[number], number>>) => {
    const known = shipmentFeeKeys.map((key) => {
      return [key, { amount: amounts[key] ?? null, currency: 'CNY', basis: 'perOrder' }];
    });
    await ask('PUT', '/workbench/fee-templates', { fees: Object.fromEntries(known) });
  };
  await setFees({ inlandFreight: 800, exportCustoms: 0, portCharges: 0, loadingCost: 0 });

  /** It costs 80 yuan. */
  const addProduct = (model: string, given: Partial<ProductInput> = {}): Promise<Product> =>
    server.workbench.createProduct(owner, {
      ...emptyProduct,
      model,
      name: '水泵',
      unit: 'pcs',
      exwPrice: 80,
      rebate_rate: 0,
      cartonQty: 10,
      cartonWeight: 12,
      cbm: 0.05,
      ...given,
    });
  /** What the page sends for a product whose price the user has looked at and confirmed. */
  async function confirmedLine(product: Product, request: object = {}, price?: number) {
    const calculation = { qty: 100, currency: 'USD', incoterm: 'FOB', shipmentQty: 100, ...request };
    const path = `/workbench/products/${product.id}/quote-calculation`;
    const { body } = await ask('POST', path, calculation);
    const suggestedPrice: number = body.tiers.target.unitPrice;
    const { exchangeToken } = body;
    const quotedPrice = price ?? suggestedPrice;
    const confirmation = { priceConfirmed: true, suggestedPrice, quotedPrice, exchangeToken };
    return { productId: product.id, qty: calculation.qty, calculation, confirmation };
  }
  const create = (lines: object[], more: object = {}) =>
    ask('POST', '/workbench/documents/from-products', {
      conversationId: conversation.id,
      currency: 'USD',
      lines,
      ...more,
    });
  return { ...server, owner, conversation, services, ask, setFees, addProduct, confirmedLine, create };
}
