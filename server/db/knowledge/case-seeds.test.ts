import { expect, test } from 'vitest';
import { knowledgeLabel } from '../../../shared/knowledge/knowledge.ts';
import { knowledgeDataSchema } from '../../../shared/knowledge/knowledge-schema.ts';
import { privateKnowledgePath } from '../../../shared/knowledge/private-content.ts';
import { sharedKnowledge } from '../migrations/versions-1-43/knowledge/shared-knowledge.ts';
import { caseKnowledgeSeeds } from './case-seeds.ts';

test('what the program brings keeps the rules of the knowledge base', () => {
  for (const seed of [...sharedKnowledge.map(({ data }) => data), ...caseKnowledgeSeeds]) {
    const entry = knowledgeDataSchema.parse(seed);
    expect(entry).toEqual(seed);
    expect(privateKnowledgePath(entry, knowledgeLabel(entry))).toBeNull();
  }
});
