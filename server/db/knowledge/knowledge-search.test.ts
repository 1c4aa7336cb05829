/*
 * Checks the ranking of knowledge for a text, without a database. The shared seeds serve for the
 * questions in several languages, and entries made by hand for the rules on who is left out and
 * who comes first.
 */
import { expect, test } from 'vitest';
import {
  emptyKnowledgeReview,
  type KnowledgeEntry,
  knowledgeLabel,
} from '../../../shared/knowledge/knowledge.ts';
import {
  type KnowledgeCase,
  type KnowledgeData,
  type KnowledgeTerm,
  knowledgeDataSchema,
} from '../../../shared/knowledge/knowledge-schema.ts';
import { sharedKnowledge } from '../migrations/versions-1-43/knowledge/shared-knowledge.ts';
import { caseKnowledgeSeeds } from './case-seeds.ts';
import { rankKnowledge } from './knowledge-search.ts';

/**
 * The label serves as the id unless one is given, so a plain ZQX term is expected below as "ZQX ·
 * 词条".
 */
const entry = (data: KnowledgeData, given: Partial<KnowledgeEntry> = {}): KnowledgeEntry => ({
  id: knowledgeLabel(data),
  baseId: null,
  shared: false,
  active: true,
  favorite: false,
  data,
  review: emptyKnowledgeReview(),
  createdAt: '2026-01-01T00:00:00.000Z',
  updatedAt: '2026-01-01T00:00:00.000Z',
  ...given,
});
/**
 * Parsing the seeds also shows that each of them fits the schema.
 */
const entries = [...sharedKnowledge.map(({ data }) => data), ...caseKnowledgeSeeds].map((data) =>
  entry(knowledgeDataSchema.parse(data)),
);
const source = { author: '', title: '个人编写', url: '' };
const term = (name: string, detail = '说明'): KnowledgeTerm => ({
  kind: 'term',
  term: name,
  termZh: '词条',
  category: '术语',
  short: '说明',
  detail,
  related: [],
  source,
});

// The third row shows the aliases at work: muestra adds 样品 to the words searched for, which the
// Chinese entries contain.
test.each([
  ['Can you pay by L/C?', 'L/C'],
  ['This is too expensive, another supplier is cheaper', '嫌贵'],
  ['¿Una muestra, por favor?', '样品'],
  ['客户要独家代理', '独家'],
])('"%s" finds what is known about it first', (query, subject) => {
  const [best] = rankKnowledge(entries, query);
  expect(JSON.stringify(best?.data)).toContain(subject);
  expect(rankKnowledge(entries, query, 9).length).toBeLessThanOrEqual(5);
  // A limit of 0 is raised to 1, as 9 above is cut to 5.
  expect(rankKnowledge(entries, query, 0)).toEqual([best]);
});

test('only what a model may read is found, favourites first among equals', () => {
  const [practice] = caseKnowledgeSeeds as [KnowledgeCase];
  // The case scores at least 27: 9 + 10 for its scene standing in the text, 5 + 3 for the words
  // about and zqx. The two plain terms tie above it, so the favourite flag decides between them.
  const found = rankKnowledge(
    [
      entry(term('ZQX')),
      entry(term('ZQX'), { id: 'favourite', favorite: true }),
      entry(term('ZQX'), { id: 'off', active: false }),
      entry(term('ZQX'), { id: 'waiting', review: { ...emptyKnowledgeReview(), status: 'pending' } }),
      entry(term('ZQX', '佣金 5%'), { id: 'private' }),
      entry({ ...practice, scene: 'about ZQX' }, { id: 'literal' }),
    ],
    'tell me about ZQX',
  );
  expect(found.map(({ id }) => id)).toEqual(['favourite', 'ZQX · 词条', 'literal']);
  expect(rankKnowledge(entries, '  \n')).toEqual([]);
});
