import { Router } from 'express';
import { z } from 'zod';
import {
  conversionPreviewSchema,
  conversionSchema,
  revisionSchema,
} from '../../../shared/documents/document-inputs.ts';
import { idSchema } from '../../../shared/ids.ts';
import { ownerOf } from '../../http/owner.ts';
import { asyncRoute } from '../../http/route.ts';
import { documentSource } from '../../services/documents/customer-buyer.ts';
import {
  conversion,
  convertDocument,
  copyDocument,
  type DocumentConversionNeeds,
  readdressDocument,
  renewDocument,
  reviseDocument,
} from '../../services/documents/document-conversion.ts';

const renewalSchema = z.strictObject({}).optional();

/** What a document leads to. */
export function documentConversionRoutes(needs: DocumentConversionNeeds): Router {
  const { documents } = needs;
  const router = Router();
  router.post(
    '/:id/convert-preview',
    asyncRoute(async (request, response) => {
      const owner = ownerOf(request);
      const { document } = await documentSource(needs, owner, idSchema.parse(request.params.id));
      const { type } = conversionPreviewSchema.parse(request.body);
      response.json({ type, payload: await conversion(needs, owner, document, type) });
    }),
  );
  router.post(
    '/:id/convert',
    asyncRoute(async (request, response) => {
      const id = idSchema.parse(request.params.id);
      const input = conversionSchema.parse(request.body);
      const { document, isNew } = await convertDocument(needs, ownerOf(request), id, input);
      response.status(isNew ? 201 : 200).json(document);
    }),
  );
  router.post(
    '/:id/revise',
    asyncRoute(async (request, response) => {
      const id = idSchema.parse(request.params.id);
      const edited = revisionSchema.parse(request.body);
      response.status(201).json(await reviseDocument(needs, ownerOf(request), id, edited));
    }),
  );
  router.post(
    '/:id/copy',
    asyncRoute(async (request, response) => {
      const id = idSchema.parse(request.params.id);
      response.status(201).json(await copyDocument(needs, ownerOf(request), id));
    }),
  );
  router.post(
    '/:id/renew',
    asyncRoute(async (request, response) => {
      const id = idSchema.parse(request.params.id);
      renewalSchema.parse(request.body);
      response.status(201).json(await renewDocument(needs, ownerOf(request), id));
    }),
  );
  router.post(
    '/:id/readdress',
    asyncRoute(async (request, response) => {
      const id = idSchema.parse(request.params.id);
      response.status(201).json(await readdressDocument(needs, ownerOf(request), id));
    }),
  );
  router.post(
    '/:id/void',
    asyncRoute(async (request, response) => {
      response.json(await documents.void(ownerOf(request), idSchema.parse(request.params.id)));
    }),
  );
  return router;
}
