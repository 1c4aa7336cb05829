import type { KnowledgeTerm } from '../../../../shared/knowledge/knowledge.ts';
import { complianceTerms } from './terms/compliance.ts';
import { contractTerms } from './terms/contracts.ts';
import { documentTerms } from './terms/documents.ts';
import { incoterms } from './terms/incoterms.ts';
import { logisticsTerms } from './terms/logistics.ts';
import { paymentTerms } from './terms/payment.ts';
import { salesPracticeTerms } from './terms/sales-practice.ts';

export const termSeeds: KnowledgeTerm[] = [
  incoterms,
  documentTerms,
  paymentTerms,
  logisticsTerms,
  contractTerms,
  ...complianceTerms,
  salesPracticeTerms,
].flatMap(({ category, source, terms }) =>
  terms.map((term) => ({ kind: 'term' as const, ...term, category, source })),
);
