import { type KnowledgeRepository, knowledgeRepository } from '../../db/knowledge/knowledge-repository.ts';
import { knowledgeRoutes } from '../../routes/knowledge.ts';
import type { Feature } from '../feature.ts';
import type { Foundation } from '../foundation.ts';

/** Drafts and replies search it, cite it, and give back what was adopted of them. */
export function knowledgeFeature({
  database,
  now,
}: Foundation): Feature & { knowledge: KnowledgeRepository } {
  const knowledge = knowledgeRepository(database);
  return { name: 'knowledge', knowledge, routes: { '/api/v1': knowledgeRoutes({ knowledge, now }) } };
}
