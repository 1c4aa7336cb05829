import { Router } from 'express';
import { DomainError } from '../../../shared/domain-error.ts';
import { idSchema } from '../../../shared/ids.ts';
import { productInputSchema } from '../../../shared/products/product.ts';
import { mappingSchema, productAddressSchema } from '../../../shared/products/product-import.ts';
import type { ProductIntakeRepository } from '../../db/products/product-intake-repository.ts';
import { ownerOf } from '../../http/owner.ts';
import { rawBody } from '../../http/raw-body.ts';
import { asyncRoute, routeParam } from '../../http/route.ts';
import { readUploadName } from '../../services/products/owner-upload.ts';
import type { ProductIntakeService } from '../../services/products/product-intake.ts';
import type { ProductModelExtractor } from '../../services/products/product-model-extractor.ts';

const MAX_FILE = 10 * 1024 * 1024;

export function productIntakeRoutes(needs: {
  intakes: ProductIntakeRepository;
  intake: ProductIntakeService;
  extractor: ProductModelExtractor;
}): Router {
  const { intakes, intake, extractor } = needs;
  const router = Router();
  router.get(
    '/product-intakes/providers',
    asyncRoute(async (request, response) => {
      response.json(await extractor.providers(ownerOf(request)));
    }),
  );
  router.get(
    '/product-intakes/:id',
    asyncRoute(async (request, response) => {
      const id = idSchema.parse(routeParam(request.params.id));
      response.json(await intakes.getIntake(ownerOf(request), id));
    }),
  );
  router.post(
    '/product-intakes/file',
    rawBody({ types: 'application/octet-stream', limit: MAX_FILE }),
    asyncRoute(async (request, response) => {
      const owner = ownerOf(request);
      const bytes: unknown = request.body;
      if (!Buffer.isBuffer(bytes) || bytes.length === 0) {
        throw new DomainError('IMPORT_EMPTY', 400, '请选择非空的产品资料');
      }
      const fileName = readUploadName(request.get('x-file-name'), 'IMPORT_FILENAME');
      const providerId = idSchema.optional().parse(request.get('x-provider-id'));
      response.status(201).json(await intake.receiveFile(owner, { fileName, bytes, providerId }));
    }),
  );
  router.post(
    '/product-intakes/:id/map',
    asyncRoute(async (request, response) => {
      const id = idSchema.parse(routeParam(request.params.id));
      const { mapping } = mappingSchema.parse(request.body);
      response.json(await intake.mapColumns(ownerOf(request), id, mapping));
    }),
  );
  router.post(
    '/product-intakes/website',
    asyncRoute(async (request, response) => {
      const { url } = productAddressSchema.parse(request.body);
      response.status(201).json(await intake.receiveWebsite(ownerOf(request), url));
    }),
  );
  router.get(
    '/product-drafts',
    asyncRoute(async (request, response) => {
      response.json(await intakes.listDrafts(ownerOf(request)));
    }),
  );
  router.post(
    '/product-drafts/:id/confirm',
    asyncRoute(async (request, response) => {
      const id = idSchema.parse(routeParam(request.params.id));
      const reviewed = productInputSchema.parse(request.body);
      response.json({ productId: await intakes.confirmDraft(ownerOf(request), id, reviewed) });
    }),
  );
  router.delete(
    '/product-drafts/:id',
    asyncRoute(async (request, response) => {
      await intakes.discardDraft(ownerOf(request), idSchema.parse(routeParam(request.params.id)));
      response.status(204).end();
    }),
  );
  return router;
}
