import { Router } from 'express';
import { DomainError } from '../../../shared/domain-error.ts';
import { idSchema } from '../../../shared/ids.ts';
import { productInputSchema } from '../../../shared/products/product.ts';
import type { WorkbenchRepository } from '../../db/settings/workbench-repository.ts';
import { ownerOf } from '../../http/owner.ts';
import { asyncRoute, routeParam } from '../../http/route.ts';

const productNotFound = () => new DomainError('PRODUCT_NOT_FOUND', 404, '产品不存在');

export function productRoutes({ workbench }: { workbench: WorkbenchRepository }): Router {
  const router = Router();
  router.get(
    '/products',
    asyncRoute(async (request, response) => {
      response.json(await workbench.listProducts(ownerOf(request)));
    }),
  );
  router.post(
    '/products',
    asyncRoute(async (request, response) => {
      const input = productInputSchema.parse(request.body);
      response.status(201).json(await workbench.createProduct(ownerOf(request), input));
    }),
  );
  router.put(
    '/products/:id',
    asyncRoute(async (request, response) => {
      const id = idSchema.parse(routeParam(request.params.id));
      const input = productInputSchema.parse(request.body);
      const product = await workbench.updateProduct(ownerOf(request), id, input);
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
