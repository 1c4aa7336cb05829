import { complianceTerms } from './terms/compliance.ts';
import { contractTerms } from './terms/contracts.ts';
import { documentTerms } from './terms/documents.ts';
import { incoterms } from './terms/incoterms.ts';
import { logisticsTerms } from './terms/logistics.ts';
import { paymentTerms } from './terms/payment.ts';
import { salesPracticeTerms } from './terms/sales-practice.ts';

export const termEntries = [
  incoterms,
  documentTerms,
  paymentTerms,
  logisticsTerms,
  contractTerms,
  ...complianceTerms,
  salesPracticeTerms,
].flatMap(({ category, source, terms }) =>
  terms.map(({ term, termZh, ...rest }) => ({
    kind: 'term' as const,
    term,
    termZh,
    category,
    ...rest,
    source,
  })),
);
