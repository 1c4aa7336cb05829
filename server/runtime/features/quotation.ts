import { quotationDraftRoutes } from '../../routes/quotation.ts';
import { QuotationDraftStore } from '../../services/quotation/quotation-draft-store.ts';
import type { Feature } from '../feature.ts';
import type { Foundation } from '../foundation.ts';

/** Its drafts are loaded before an interrupted removal of an account goes on. */
export function quotationFeature(base: Foundation): Feature {
  const drafts = new QuotationDraftStore({ ...base, path: base.recordFile('quotation-drafts.json') });
  base.hooks.quotationDrafts = drafts;
  return {
    name: 'quotation',
    routes: { '/api/v1/workbench/quotation-drafts': quotationDraftRoutes({ ...base, drafts }) },
    start: () => drafts.load(),
  };
}
