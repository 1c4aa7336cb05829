import { documentRepository } from '../../db/documents/document-repository.ts';
import { quotationDocumentRoutes, quotationDraftRoutes } from '../../routes/quotation.ts';
import type { QuoteExchangeService } from '../../services/pricing/quote-exchange-service.ts';
import type { QuoteLookups } from '../../services/pricing/quote-lookups.ts';
import type { ProductImageStore } from '../../services/products/product-image-store.ts';
import { QuotationDraftStore } from '../../services/quotation/quotation-draft-store.ts';
import type { Feature } from '../feature.ts';
import type { Foundation } from '../foundation.ts';

/** Its drafts are loaded before an interrupted removal of an account goes on. */
export function quotationFeature(
  base: Foundation,
  { receipts, lookupsOf }: { receipts: QuoteExchangeService; lookupsOf: (owner: string) => QuoteLookups },
  productImages: ProductImageStore,
): Feature {
  const drafts = new QuotationDraftStore({ ...base, path: base.recordFile('quotation-drafts.json') });
  base.hooks.quotationDrafts = drafts;
  const documents = documentRepository(base.database);
  return {
    name: 'quotation',
    routes: {
      '/api/v1/workbench/quotation-drafts': quotationDraftRoutes({ ...base, documents, drafts }),
      '/api/v1/workbench/documents': quotationDocumentRoutes({
        ...base,
        documents,
        drafts,
        receipts,
        lookupsOf,
        productImages,
      }),
    },
    start: () => drafts.load(),
  };
}
