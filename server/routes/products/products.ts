import { Router } from 'express';
import { DomainError } from '../../../shared/domain-error.ts';
import { idSchema } from '../../../shared/ids.ts';
import { newProductSchema, productInputSchema } from '../../../shared/products/product.ts';
import type { WorkbenchRepository } from '../../db/settings/workbench-repository.ts';
import { ownerOf } from '../../http/owner.ts';
import { asyncRoute, routeParam } from '../../http/route.ts';
import type { FreightSettingsService } from '../../services/pricing/freight-settings-service.ts';

const productNotFound = () => new DomainError('PRODUCT_NOT_FOUND', 404, '产品不存在');

/** The fee template is made of the products as they stood before anybody changed one. */
export function productRoutes({
  workbench,
  freight,
}: {
  workbench: WorkbenchRepository;
  freight: Pick<FreightSettingsService, 'templates'>;
}): Router {
  const router = Router();
  router.get(
    '/products',
    asyncRoute(async (request, response) => {
      const owner = ownerOf(request);
      await freight.templates(owner);
      response.json(await workbench.listProducts(owner));
    }),
  );
  router.post(
    '/products',
    asyncRoute(async (request, response) => {
      const owner = ownerOf(request);
      const { requestId, ...input } = newProductSchema.parse(request.body);
      await freight.templates(owner);
      response.status(201).json(await workbench.createProduct(owner, input, requestId));
    }),
  );
  router.put(
    '/products/:id',
    asyncRoute(async (request, response) => {
      const owner = ownerOf(request);
      const id = idSchema.parse(routeParam(request.params.id));
      const input = productInputSchema.parse(request.body);
      await freight.templates(owner);
      const readAt = request.get('x-product-updated-at');
      const product = await workbench.updateProduct(owner, id, input, readAt);
      if (!product) throw productNotFound();
      response.json(product);
    }),
  );
  router.delete(
    '/products/:id',
    asyncRoute(async (request, response) => {
      const id = idSchema.parse(routeParam(request.params.id));
      if (!(await workbench.deleteProduct(ownerOf(request), id))) throw productNotFound();
      response.status(204).end();
    }),
  );
  return router;
}
