import { Router } from 'express';
import { DomainError } from '../../../shared/domain-error.ts';
import { ownerOf } from '../../http/owner.ts';
import { rawBody } from '../../http/raw-body.ts';
import { asyncRoute, routeParam } from '../../http/route.ts';
import {
  MAX_UPLOAD,
  type ProductImageStore,
  productImageNotFound,
  productImageTooLarge,
} from '../../services/products/product-image-store.ts';

export function productImageRoutes({ productImages }: { productImages: ProductImageStore }): Router {
  const router = Router();
  router.post(
    '/product-images',
    rawBody({
      types: ['image/jpeg', 'image/png', 'application/octet-stream'],
      limit: MAX_UPLOAD,
      refusal: productImageTooLarge(),
    }),
    asyncRoute(async (request, response) => {
      const owner = ownerOf(request);
      const bytes: unknown = request.body;
      if (!Buffer.isBuffer(bytes)) {
        throw new DomainError('PRODUCT_IMAGE_INVALID', 422, '请选择 JPG 或 PNG 图片');
      }
      response.status(201).json(await productImages.upload(owner, bytes));
    }),
  );
  router.get(
    '/product-images/:image',
    asyncRoute(async (request, response) => {
      const [, id] = /^([0-9a-f]{64})\.jpg$/.exec(routeParam(request.params.image)) ?? [];
      const bytes = await productImages.read(ownerOf(request), id ?? '');
      if (!bytes) throw productImageNotFound();
      response.type('image/jpeg').set('Cache-Control', 'private, max-age=86400').send(bytes);
    }),
  );
  return router;
}
