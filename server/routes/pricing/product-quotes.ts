import { type Request, Router } from 'express';
import { DomainError } from '../../../shared/domain-error.ts';
import { idSchema } from '../../../shared/ids.ts';
import { landedQuoteRequestSchema, quotePreviewSchema } from '../../../shared/pricing/quote-request.ts';
import { type Product, productInputSchema } from '../../../shared/products/product.ts';
import { negotiationInputSchema } from '../../../shared/quotation/negotiation-input.ts';
import { quantityPlanInputSchema } from '../../../shared/quotation/quantity-tiers.ts';
import { pricingSettingsSchema } from '../../../shared/settings/workbench-settings.ts';
import { ownerOf } from '../../http/owner.ts';
import { asyncRoute } from '../../http/route.ts';
import {
  negotiate,
  type ProductPricingNeeds,
  quantityTiersOf,
  quoteProduct,
  safeQuoteOf,
} from '../../services/quotation/product-pricing.ts';

/** A page may send back a product as it got it. */
const serverFields = ['id', 'createdAt', 'updatedAt', 'ownerUserId', 'owner_user_id'];

export function productQuoteRoutes(needs: ProductPricingNeeds): Router {
  const { workbench } = needs;
  const router = Router();

  router.get(
    '/pricing-settings',
    asyncRoute(async (request, response) => {
      response.json((await workbench.getSettings(ownerOf(request))).pricing);
    }),
  );
  router.put(
    '/pricing-settings',
    asyncRoute(async (request, response) => {
      const pricing = pricingSettingsSchema.parse(request.body);
      response.json((await workbench.saveSections(ownerOf(request), { pricing })).pricing);
    }),
  );
  router.post(
    '/products/quote-preview',
    asyncRoute(async (request, response) => {
      const owner = ownerOf(request);
      const { product, productId, request: asked } = quotePreviewSchema.parse(request.body);
      if (productId) await findProduct(owner, productId);
      const input = productInputSchema.parse(withoutServerFields(product));
      const priced = { ...input, ...(productId && { id: productId }) };
      response.json(await quoteProduct(needs, owner, priced, asked));
    }),
  );

  async function findProduct(owner: string, id: unknown): Promise<Product> {
    const product = await workbench.getProduct(owner, idSchema.parse(id));
    if (!product) throw new DomainError('PRODUCT_NOT_FOUND', 404, '产品不存在');
    return product;
  }
  type Answer = (owner: string, product: Product, request: Request) => unknown;
  const onProduct = (method: 'get' | 'post' | 'delete', path: string, answer: Answer) =>
    router[method](
      `/products/:id/${path}`,
      asyncRoute(async (request, response) => {
        const owner = ownerOf(request);
        response.json(await answer(owner, await findProduct(owner, request.params.id), request));
      }),
    );
  onProduct('get', 'quantity-pricing', (owner, { id }) => workbench.getQuantityPricing(owner, id));
  onProduct('delete', 'quantity-pricing', async (owner, { id }) => {
    await workbench.deleteQuantityPricing(owner, id);
    return findProduct(owner, id);
  });
  onProduct('post', 'quantity-tiers', async (owner, product, { body }) => {
    const plan = quantityPlanInputSchema.parse(body);
    return { rows: await quantityTiersOf(needs, owner, product, plan, false), saved: false };
  });
  onProduct('post', 'quantity-tiers/save', async (owner, product, { body }) => {
    const rows = await quantityTiersOf(needs, owner, product, quantityPlanInputSchema.parse(body), true);
    return { rows, saved: true, product: await findProduct(owner, product.id) };
  });
  onProduct('post', 'negotiation-plans', (owner, product, { body }) =>
    negotiate(needs, owner, product, negotiationInputSchema.parse(body)),
  );
  onProduct('post', 'quote', (owner, product, { body }) =>
    safeQuoteOf(needs, owner, product, landedQuoteRequestSchema.parse(body)),
  );
  onProduct('post', 'quote-calculation', (owner, product, { body }) =>
    quoteProduct(needs, owner, product, landedQuoteRequestSchema.parse(body)),
  );
  return router;
}

function withoutServerFields(product: unknown): object {
  if (typeof product !== 'object' || product === null || Array.isArray(product)) return {};
  return Object.fromEntries(Object.entries(product).filter(([name]) => !serverFields.includes(name)));
}
