import { expect, test } from 'vitest';
import { mappedKnowledgeRows, parseKnowledgeCsv } from './knowledge-import.ts';
import { knowledgeInputSchema } from './knowledge-schema.ts';

test('a CSV file is read as spreadsheets write it', () => {
  const text = '\uFEFF\r\n , \r\nterm, detail ,extra\r\n"FOB, ""port""","two\nlines"\r\r\n"ab"c,,,beyond';
  expect(parseKnowledgeCsv(text)).toEqual([
    { term: 'FOB, "port"', detail: 'two\nlines', extra: '' },
    { term: 'abc', detail: '', extra: '' },
  ]);
});

test.each([
  ['a\n "x"', 'CSV 引号位置无效'],
  ['a\n"x', 'CSV 引号未闭合'],
  ['', 'CSV 表头不能为空或重复'],
  ['a, a\n1,2', 'CSV 表头不能为空或重复'],
  ['a,\n1,2', 'CSV 表头不能为空或重复'],
])('%j is refused: %s', (text, message) => {
  expect(() => parseKnowledgeCsv(text)).toThrow(message);
});

test('records become entries by the columns that were chosen', () => {
  const record = { name: ' FOB ', 中文: '船上交货', text: '说明', words: 'a | b；\r\n c', from: '', n: 5 };
  const mapping = { term: 'name', termZh: '中文', short: 'text', detail: 'text', 'source.title': 'from' };
  const [row] = mappedKnowledgeRows([record], { ...mapping, related: 'words' }, 'term');
  expect(knowledgeInputSchema.parse(row).data).toEqual({
    kind: 'term',
    term: 'FOB',
    termZh: '船上交货',
    category: '术语',
    short: '说明',
    detail: '说明',
    related: ['a', 'b', 'c'],
    source: { author: '', title: '用户导入', url: '' },
  });

  const lines = (checklist: unknown) =>
    mappedKnowledgeRows([{ checklist }], { checklist: 'checklist' }, 'sop')[0]?.data.checklist;
  expect([lines('["a","b|c"]'), lines('[sic] a|b'), lines(['a'])]).toEqual([
    ['a', 'b|c'],
    ['[sic] a|b'],
    ['a'],
  ]);
});
