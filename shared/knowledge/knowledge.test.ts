import { describe, expect, test } from 'vitest';
import {
  emptyKnowledgeReview,
  knowledgeContent,
  knowledgeFingerprint,
  knowledgeLabel,
  matchKnowledgeTerms,
} from './knowledge.ts';
import {
  type KnowledgeCase,
  type KnowledgeData,
  type KnowledgeSop,
  type KnowledgeTerm,
  knowledgeInputSchema,
} from './knowledge-schema.ts';

const source = { author: '', title: '公开资料整理', url: '' };

function term(given: Partial<KnowledgeTerm> = {}): KnowledgeTerm {
  return {
    kind: 'term',
    term: 'FOB',
    termZh: '船上交货',
    category: '术语',
    short: '货物装上船时风险转移',
    detail: '卖方负责出口清关，买方承担海运费。',
    related: [],
    source,
    ...given,
  };
}

const sop: KnowledgeSop = {
  kind: 'sop',
  stage: '报价',
  title: '让报价可比',
  customerMayAsk: [],
  youShouldAsk: [],
  pitfalls: [],
  checklist: ['确认数量', '确认港口'],
  source,
};

const practice: KnowledgeCase = {
  kind: 'case',
  scene: '客户嫌贵：先对齐规格',
  customerSay: 'Another supplier is cheaper.',
  blocker: '规格不同',
  response: '请客户说明对方规格',
  result: '未知',
  reusableLines: ['Could we compare the specifications first?'],
  source,
};

describe('an entry on its way in', () => {
  test('is trimmed and gets its defaults', () => {
    const input = knowledgeInputSchema.parse({ data: { ...term(), term: '  FOB ' }, tags: [' 海运 '] });
    expect(input).toEqual({ data: term(), active: true, favorite: false, tags: ['海运'] });
    expect(knowledgeInputSchema.safeParse({ data: sop }).success).toBe(true);
  });

  const many = (count: number) => Array.from({ length: count }, (_, index) => `第 ${index}`);
  test.each<[string, object]>([
    ['a blank term', { data: { ...term(), term: '   ' } }],
    ['an unknown field', { data: { ...term(), note: 'x' } }],
    ['16 related keywords', { data: term({ related: many(16) }) }],
    ['13 reusable lines', { data: { ...practice, reusableLines: many(13) } }],
    ['21 tags', { data: term(), tags: many(21) }],
    ['a source without title', { data: term({ source: { ...source, title: '' } }) }],
  ])('is refused with %s', (_name, input) => {
    expect(knowledgeInputSchema.safeParse(input).success).toBe(false);
  });

  test.each([
    ['HTTPS://example.com/a', true],
    ['', true],
    ['javascript:alert(1)', false],
    ['https://', false],
    [`https://example.com/${'a'.repeat(2000)}`, false],
  ])('has a web address as its source, or none (%#)', (url, accepted) => {
    const result = knowledgeInputSchema.safeParse({ data: term({ source: { ...source, url } }) });
    expect(result.success).toBe(accepted);
    if (!accepted) expect(result.error?.issues[0]?.message).toBe('来源需为 HTTP(S) 链接');
  });
});

test.each<[KnowledgeData, string, string]>([
  [term(), 'FOB · 船上交货', '卖方负责出口清关，买方承担海运费。'],
  [sop, '让报价可比', '确认数量 确认港口'],
  [practice, '客户嫌贵：先对齐规格', 'Could we compare the specifications first?'],
  [{ ...practice, reusableLines: [] }, '客户嫌贵：先对齐规格', '请客户说明对方规格'],
])('label and conclusion of an entry (%#)', (data, label, content) => {
  expect([knowledgeLabel(data), knowledgeContent(data)]).toEqual([label, content]);
});

test('the fingerprint ignores field order, surrounding blanks and Unicode composition, nothing else', () => {
  const { kind, source: from, ...rest } = term({ detail: 'Café' });
  const same = {
    source: { url: from.url, title: from.title, author: from.author },
    ...rest,
    detail: ' Cafe\u0301 ',
    kind,
  };
  expect(knowledgeFingerprint(same)).toBe(knowledgeFingerprint(term({ detail: 'Café' })));
  expect(knowledgeFingerprint(term({ related: ['a', 'b'] }))).not.toBe(
    knowledgeFingerprint(term({ related: ['b', 'a'] })),
  );
});

describe('terms named in a text', () => {
  test.each([
    ['FOB', '请报 FOB价', true],
    ['FOB', 'our fobx model', false],
    ['CO', 'the company sends a CO.', true],
    ['CO', 'company', false],
    ['T/T', '30% by t/t', true],
    ['电放', '可以做电放吗', true],
    ['价', '价格', false],
    ['  ', 'a  b', false],
  ])('%s in "%s": %s', (key, text, found) => {
    const entry = { active: true, data: term({ term: key, termZh: '不在文中' }) };
    expect(matchKnowledgeTerms([entry], text)).toEqual(found ? [entry] : []);
  });

  test('come in their order, at most three, and only from active, sorted glossary entries', () => {
    const review = emptyKnowledgeReview();
    const entry = (id: string, given: object = {}) => ({ id, active: true, data: term(), review, ...given });
    const entries = [
      entry('inactive', { active: false }),
      entry('pending', { review: { ...review, status: 'pending' } }),
      entry('sop', { data: { ...sop, title: 'FOB' } }),
      ...['1', '2', '3', '4'].map((id) => entry(id, { data: term({ term: 'X1', related: ['fob'] }) })),
    ];
    expect(matchKnowledgeTerms(entries, 'FOB Ningbo').map(({ id }) => id)).toEqual(['1', '2', '3']);
  });
});
