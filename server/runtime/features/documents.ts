import { documentRepository } from '../../db/documents/document-repository.ts';
import { documentConversionRoutes } from '../../routes/documents/document-conversion.ts';
import { documentSendingRoutes } from '../../routes/documents/document-sending.ts';
import { documentRoutes } from '../../routes/documents/documents.ts';
import type { QuoteLookups } from '../../services/pricing/quote-lookups.ts';
import type { ProductImageStore } from '../../services/products/product-image-store.ts';
import type { Feature } from '../feature.ts';
import type { Foundation } from '../foundation.ts';

export function documentsFeature(
  base: Foundation,
  pricing: { lookupsOf: (owner: string) => QuoteLookups },
  productImages: ProductImageStore,
): Feature {
  const documents = documentRepository(base.database);
  base.hooks.documents = documents;
  const needs = { ...base, documents, productImages, lookupsOf: pricing.lookupsOf };
  return {
    name: 'documents',
    routes: {
      '/api/v1/workbench/documents': [
        documentRoutes(needs),
        documentConversionRoutes(needs),
        documentSendingRoutes(needs),
      ],
    },
    async start() {
      // The queue has parked what the last run left in it, so no document is on its way any more.
      for (const owner of await documents.ownersWithOpenSends()) await documents.recoverSending(owner);
      await documents.recoverRefused();
    },
  };
}
