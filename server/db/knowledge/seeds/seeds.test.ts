import { expect, test } from 'vitest';
import {
  knowledgeDataSchema,
  knowledgeLabel,
  knowledgeStages,
} from '../../../../shared/knowledge/knowledge.ts';
import { privateKnowledgePath } from '../../../../shared/knowledge/private-content.ts';
import { caseKnowledgeSeeds } from './cases.ts';
import { knowledgeSeedId, sharedKnowledgeSeeds } from './index.ts';
import { sopSeeds } from './sops.ts';
import { termSeeds } from './terms.ts';

test('every seed keeps the rules of the knowledge base', () => {
  for (const seed of [...sharedKnowledgeSeeds, ...caseKnowledgeSeeds]) {
    expect(knowledgeDataSchema.parse(seed)).toEqual(seed);
    expect(privateKnowledgePath(seed, knowledgeLabel(seed))).toBeNull();
  }
});

test('the glossary is complete, short enough for a chat and names each term once', () => {
  const counts = Object.entries(Object.groupBy(termSeeds, (seed) => seed.category));
  expect(Object.fromEntries(counts.map(([category, terms]) => [category, terms.length]))).toEqual({
    术语: 14,
    单证: 22,
    支付: 22,
    物流: 25,
    条款: 32,
    合规: 20,
  });
  expect(new Set(termSeeds.map((seed) => seed.term.toLowerCase())).size).toBe(termSeeds.length);
  const tooLong = termSeeds.filter(
    ({ termZh, short, detail }) => termZh.length > 10 || short.length > 25 || detail.length > 60,
  );
  expect(tooLong).toEqual([]);
});

test('each stage has its steps, and there are 13 cases', () => {
  expect(sopSeeds.map((seed) => seed.stage)).toEqual(knowledgeStages);
  expect(caseKnowledgeSeeds).toHaveLength(13);
});

test('the ids never change, since the copies of owners point to them', () => {
  const fob = termSeeds.find((seed) => seed.term === 'FOB');
  expect(fob && knowledgeSeedId(fob)).toBe('b485c370-08be-5366-af1f-f0330fd19345');
});
