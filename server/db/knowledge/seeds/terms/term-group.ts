import type { KnowledgeSource, KnowledgeTerm } from '../../../../../shared/knowledge/knowledge.ts';

/** Terms of one category that cite the same source. */
export interface TermGroup {
  category: KnowledgeTerm['category'];
  source: KnowledgeSource;
  terms: Omit<KnowledgeTerm, 'kind' | 'category' | 'source'>[];
}
