import { type Response, Router } from 'express';
import { z } from 'zod';
import {
  type DocumentSettings,
  documentDefaultsPatchSchema,
  documentDefaultsSchema,
  parseDocumentDefaults,
} from '../../../shared/documents/document-defaults.ts';
import { type DocumentProduct, documentTypes, hasPrices } from '../../../shared/documents/document-types.ts';
import { documentDay, expiredSentQuote } from '../../../shared/documents/validity.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import { idSchema } from '../../../shared/ids.ts';
import type { PublishToOwner } from '../../../shared/realtime-event.ts';
import type { DocumentRepository } from '../../db/documents/document-repository.ts';
import type { WorkbenchRepository } from '../../db/settings/workbench-repository.ts';
import { ownerOf } from '../../http/owner.ts';
import { asyncRoute } from '../../http/route.ts';
import { customerBuyer, documentSource } from '../../services/documents/customer-buyer.ts';
import { type OutdatedFactsNeeds, outdatedFacts } from '../../services/documents/outdated-facts.ts';
import { quotationReopen } from '../../services/quotation/quotation-reopen.ts';

const dayText = z.string().regex(/^\d{4}-\d\d-\d\d$/);
const filterSchema = z.strictObject({
  type: z.enum(documentTypes).exactOptional(),
  contactId: idSchema.exactOptional(),
  conversationId: idSchema.exactOptional(),
  rootId: idSchema.exactOptional(),
  from: dayText.exactOptional(),
  to: dayText.exactOptional(),
  deleted: z
    .enum(['true', 'false'])
    .transform((value) => value === 'true')
    .exactOptional(),
  /** Only quotations that customers hold and can't accept any more. */
  expired: z.literal('true').exactOptional(),
  /** Asks only for what a list shows. */
  view: z.literal('list').exactOptional(),
});

const buyerSchema = z.strictObject({ conversationId: idSchema });

/** What is stored of documents, and what new ones start with. */
export function documentRoutes(
  needs: OutdatedFactsNeeds & {
    documents: DocumentRepository;
    workbench: Pick<WorkbenchRepository, 'listProducts'>;
    publishToOwner: PublishToOwner;
  },
): Router {
  const { documents, workbench, lookupsOf, now } = needs;
  const router = Router();
  /** A quotation that stands open goes on from them. */
  const answerDefaults = (response: Response, owner: string, settings: DocumentSettings) => {
    needs.publishToOwner(owner, 'pricing.changed', {});
    response.json(settings);
  };
  router.get(
    '/defaults',
    asyncRoute(async (request, response) => {
      response.json(await documents.settings(ownerOf(request)));
    }),
  );
  router.put(
    '/defaults',
    asyncRoute(async (request, response) => {
      const owner = ownerOf(request);
      const settings = parseDocumentDefaults(request.body);
      answerDefaults(response, owner, await documents.saveSettings(owner, settings));
    }),
  );
  router.patch(
    '/defaults',
    asyncRoute(async (request, response) => {
      const { changes, expected } = documentDefaultsPatchSchema.parse(request.body);
      const owner = ownerOf(request);
      const settings = await documents.patchSettings(owner, givenSettings(changes), givenSettings(expected));
      answerDefaults(response, owner, settings);
    }),
  );
  router.get(
    '/products',
    asyncRoute(async (request, response) => {
      const owner = ownerOf(request);
      // Who looks up prices is told of changes. Here a quotation begins, with a product that may still have to be added.
      lookupsOf(owner);
      const products = await workbench.listProducts(owner);
      response.json(products.filter(({ status }) => status !== 'archived').map(documentProduct));
    }),
  );
  router.get(
    '/',
    asyncRoute(async (request, response) => {
      const { view, expired, ...filter } = filterSchema.parse(request.query);
      const owner = ownerOf(request);
      const found = await (view ? documents.listed : documents.list)(owner, filter);
      if (!expired) return response.json(found);
      const standing = await documents.standingQuotations(owner);
      const today = documentDay(new Date(now()));
      response.json(found.filter((one) => standing.has(one.id) && expiredSentQuote(one, today)));
    }),
  );
  router.get(
    '/due',
    asyncRoute(async (request, response) => {
      response.json(await documents.dueQuotations(ownerOf(request), documentDay(new Date(now()))));
    }),
  );
  /** Whom a new document for a chat names. */
  router.get(
    '/buyer',
    asyncRoute(async (request, response) => {
      const owner = ownerOf(request);
      const { conversationId } = buyerSchema.parse(request.query);
      const conversation = await needs.repository.getConversation(owner, conversationId);
      if (!conversation) throw new DomainError('CONVERSATION_NOT_FOUND', 404, '请选择自己的客户会话');
      response.json((await customerBuyer(needs, owner, conversation)).buyer);
    }),
  );
  router.get(
    '/:id',
    asyncRoute(async (request, response) => {
      response.json(await documents.get(ownerOf(request), idSchema.parse(request.params.id)));
    }),
  );
  router.delete(
    '/:id',
    asyncRoute(async (request, response) => {
      response.json(await documents.setDeleted(ownerOf(request), idSchema.parse(request.params.id), true));
    }),
  );
  router.post(
    '/:id/restore',
    asyncRoute(async (request, response) => {
      response.json(await documents.setDeleted(ownerOf(request), idSchema.parse(request.params.id), false));
    }),
  );
  router.get(
    '/:id/versions',
    asyncRoute(async (request, response) => {
      const { rootId } = await documents.get(ownerOf(request), idSchema.parse(request.params.id));
      response.json(await documents.list(ownerOf(request), { rootId }));
    }),
  );
  router.get(
    '/:id/outdated',
    asyncRoute(async (request, response) => {
      response.json(await outdatedFacts(needs, ownerOf(request), idSchema.parse(request.params.id)));
    }),
  );
  router.get(
    '/:id/quotation-input',
    asyncRoute(async (request, response) => {
      const owner = ownerOf(request);
      const { document, details } = await documentSource(needs, owner, idSchema.parse(request.params.id));
      if (!hasPrices(document.type) || document.status === 'void') {
        throw new DomainError('QUOTE_REOPEN_UNAVAILABLE', 422, '这份单据不能用于重新核算报价');
      }
      const { validityDays } = await documents.settings(owner);
      // Its validity is judged in China, wherever the documents are dated.
      const today = documentDay(new Date(now()));
      response.json(quotationReopen(document, details, validityDays, today));
    }),
  );
  return router;
}

/** Those that were sent, and none of the defaults that the schema fills in. */
function givenSettings(value: Record<string, unknown>): Partial<DocumentSettings> {
  const settings = documentDefaultsSchema.parse(value);
  return Object.fromEntries(Object.entries(settings).filter(([name]) => name in value));
}

/** Nothing of what it costs, and from whom. */
function documentProduct(product: DocumentProduct): DocumentProduct {
  const { id, model, name, specifications, unit, cartonQty, cbm, cartonWeight, default_origin } = product;
  return { id, model, name, specifications, unit, cartonQty, cbm, cartonWeight, default_origin };
}
