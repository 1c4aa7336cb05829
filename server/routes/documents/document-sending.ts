import { Router } from 'express';
import { documentSendSchema, notSentSchema } from '../../../shared/documents/document-inputs.ts';
import { idSchema } from '../../../shared/ids.ts';
import { ownerOf } from '../../http/owner.ts';
import { asyncRoute } from '../../http/route.ts';
import {
  type DocumentSendingNeeds,
  render,
  sendDocument,
  verifyDocumentNotSent,
} from '../../services/documents/document-sending.ts';
import { documentWorkbook } from '../../services/documents/document-workbook.ts';

/** A document as a file, and its way into the chat. */
export function documentSendingRoutes(needs: DocumentSendingNeeds): Router {
  const router = Router();
  router.get(
    '/:id/pdf',
    asyncRoute(async (request, response) => {
      const owner = ownerOf(request);
      const document = await needs.documents.get(owner, idSchema.parse(request.params.id));
      const pdf = await render(needs, owner, document);
      response.set({
        'content-type': 'application/pdf',
        'cache-control': 'private, no-store',
        'content-disposition': `inline; filename="${document.number}.pdf"`,
      });
      response.send(pdf);
    }),
  );
  router.get(
    '/:id/xlsx',
    asyncRoute(async (request, response) => {
      const document = await needs.documents.get(ownerOf(request), idSchema.parse(request.params.id));
      const workbook = await documentWorkbook(document);
      response.set({
        'content-type': 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
        'cache-control': 'private, no-store',
        'content-disposition': `attachment; filename="${document.number}.xlsx"`,
      });
      response.send(workbook);
    }),
  );
  router.post(
    '/:id/send',
    asyncRoute(async (request, response) => {
      documentSendSchema.parse(request.body);
      response.json(await sendDocument(needs, ownerOf(request), idSchema.parse(request.params.id)));
    }),
  );
  router.post(
    '/:id/verify-not-sent',
    asyncRoute(async (request, response) => {
      const { note } = notSentSchema.parse(request.body);
      const id = idSchema.parse(request.params.id);
      response.json(await verifyDocumentNotSent(needs, ownerOf(request), id, note));
    }),
  );
  return router;
}
