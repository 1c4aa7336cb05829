import { Router } from 'express';
import { z } from 'zod';
import { pricingReviewSchema } from '../../shared/documents/document-inputs.ts';
import type { PricingReviewSummary } from '../../shared/documents/pricing-review.ts';
import { DomainError } from '../../shared/domain-error.ts';
import { idSchema } from '../../shared/ids.ts';
import {
  draftReplacementSchema,
  type QuotationDraftInput,
  quotationDraftInputSchema,
} from '../../shared/quotation/quotation-draft.ts';
import { quotationRequestSchema } from '../../shared/quotation/quotation-request.ts';
import type { WorkbenchRepository } from '../db/settings/workbench-repository.ts';
import { ownerOf } from '../http/owner.ts';
import { asyncRoute } from '../http/route.ts';
import { type BuyerNeeds, withoutOwnersName } from '../services/documents/customer-buyer.ts';
import { type PricingReviewNeeds, reviewPricing } from '../services/documents/pricing-review.ts';
import { createQuotation, type QuotationNeeds } from '../services/documents/quotation-from-products.ts';
import { validPayload } from '../services/documents/valid-payload.ts';
import { openedDraft } from '../services/quotation/opened-draft.ts';
import type { QuotationDraftStore } from '../services/quotation/quotation-draft-store.ts';

const listSchema = z.strictObject({ conversationId: idSchema.optional() });

/** What leads from prices to documents and back. */
export function quotationDocumentRoutes(
  needs: QuotationNeeds & PricingReviewNeeds & { drafts: QuotationDraftStore },
): Router {
  const { documents, drafts } = needs;
  const router = Router();
  router.post(
    '/from-products',
    asyncRoute(async (request, response) => {
      const input = quotationRequestSchema.parse(request.body);
      const owner = ownerOf(request);
      const quotation = await createQuotation(needs, owner, input);
      // It stands, whatever has become of its draft.
      if (input.draftId) await drafts.noteQuotation(owner, input.draftId, quotation.number).catch(() => {});
      response.status(201).json(quotation);
    }),
  );
  router.post(
    '/:id/pricing-review',
    asyncRoute(async (request, response) => {
      const owner = ownerOf(request);
      const id = idSchema.parse(request.params.id);
      const { payload } = pricingReviewSchema.parse(request.body);
      const stored = await documents.raw(owner, id);
      const edited = validPayload(stored.document.type, payload);
      const { changed, belowFloor, rows, paymentReview } = await reviewPricing(needs, owner, stored, edited);
      const summary: PricingReviewSummary = {
        changed,
        belowFloor,
        rows: rows.map(({ decision: _, ...row }) => row),
        paymentReview,
      };
      response.json(summary);
    }),
  );
  return router;
}

export function quotationDraftRoutes(
  needs: BuyerNeeds & {
    drafts: QuotationDraftStore;
    workbench: Pick<WorkbenchRepository, 'hasProducts' | 'getProduct'>;
  },
): Router {
  const { drafts, repository, workbench } = needs;
  const router = Router();

  /** What a draft names has to be the owner's. */
  async function checkReferences(owner: string, { conversationId, lines }: QuotationDraftInput) {
    if (conversationId !== null && !(await repository.getConversation(owner, conversationId))) {
      throw new DomainError('CONVERSATION_NOT_FOUND', 404, '客户会话不存在或无权访问');
    }
    const productIds = lines.map(({ productId }) => productId);
    if (!(await workbench.hasProducts(owner, productIds))) {
      throw new DomainError('PRODUCT_NOT_FOUND', 404, '产品已删除或无权访问，请移除该产品后保存');
    }
  }

  router.get('/', (request, response) => {
    const { conversationId } = listSchema.parse(request.query);
    response.json(drafts.list(ownerOf(request), conversationId));
  });
  router.post(
    '/',
    asyncRoute(async (request, response) => {
      const owner = ownerOf(request);
      const createId = idSchema.optional().parse(request.get('x-draft-create-id'));
      const input = quotationDraftInputSchema.parse(request.body);
      await checkReferences(owner, input);
      response.status(201).json(await drafts.save(owner, input, { createId }));
    }),
  );
  router.get(
    '/:id',
    asyncRoute(async (request, response) => {
      const owner = ownerOf(request);
      const draft = drafts.get(owner, idSchema.parse(request.params.id));
      const documentTerms = await withoutOwnersName(needs, owner, draft);
      const open = { ...draft, ...(documentTerms && { documentTerms }) };
      response.json(await openedDraft(open, (id) => workbench.getProduct(owner, id)));
    }),
  );
  router.put(
    '/:id',
    asyncRoute(async (request, response) => {
      const owner = ownerOf(request);
      const id = idSchema.parse(request.params.id);
      const { draft, revision } = draftReplacementSchema.parse(request.body);
      drafts.get(owner, id);
      await checkReferences(owner, draft);
      response.json(await drafts.save(owner, draft, { id, revision }));
    }),
  );
  router.delete(
    '/:id',
    asyncRoute(async (request, response) => {
      await drafts.remove(ownerOf(request), idSchema.parse(request.params.id));
      response.status(204).end();
    }),
  );
  return router;
}
