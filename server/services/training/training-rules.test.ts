/*
 * Pins down the rules that turn chats into training material: pairing messages, labelling media,
 * describing style, cleaning samples and rendering the library. Each test calls the functions
 * directly with literal input and needs no store or clock. Expected Chinese texts are compared
 * literally, so rewording one in the code means changing it here too.
 */
import { expect, test } from 'vitest';
import type { TrainingLibraryEntry } from '../../db/training/training-library.ts';
import { buildExchanges, readableBody } from './exchange-rules.ts';
import { cleanProfileSample } from './sample-cleaning.ts';
import { analyzeStyle, buildRuleSummary } from './style-rules.ts';
import { renderLibraryMarkdown } from './training-library-markdown.ts';

/**
 * Months count from 0, so 2 is March: minute 1 gives 2025-03-01T10:01:00.000Z.
 */
const message = (direction: string, body: string, minute: number, messageType = 'text') => ({
  direction,
  body,
  messageType,
  occurredAt: new Date(Date.UTC(2025, 2, 1, 10, minute)).toISOString(),
});

test('what a customer wrote in a row is one question, and all that we wrote after it one answer', () => {
  // Three messages must leave no trace: the opening catalogue answers no question, the bare image
  // label has no words, and the last "OK" got no reply.
  const exchanges = buildExchanges('c', [
    message('outbound', 'Our catalogue', 0),
    message('inbound', 'Hi', 1),
    message('inbound', '[图片]', 1, 'image'),
    message('inbound', 'Price of model A?', 2),
    message('outbound', 'USD 5.20 per piece, MOQ 500. Which colour?', 5),
    message('outbound', 'Samples are free.', 6),
    message('inbound', 'OK', 60),
  ]);
  // The exchange carries the time of the first customer message, not that of the answer.
  expect(exchanges).toEqual([
    {
      conversationId: 'c',
      occurredAt: '2025-03-01T10:01:00.000Z',
      inbound: 'Hi\nPrice of model A?',
      reply: 'USD 5.20 per piece, MOQ 500. Which colour?\nSamples are free.',
      score: 54,
    },
  ]);
  // Scores may be negative, so code that ranks exchanges can't assume a floor of 0.
  const short = buildExchanges('c', [message('inbound', 'Hello there', 1), message('outbound', 'OK', 2)]);
  expect(short[0]?.score).toBe(-20);
});

test('a label stands once before what is no text', () => {
  // The second call gets the first one's output, which shows that labelling twice adds nothing.
  const captioned = readableBody({ body: ' 新款 ', messageType: 'image' });
  expect([captioned, readableBody({ body: captioned, messageType: 'image' })]).toEqual([
    '[图片] 新款',
    '[图片] 新款',
  ]);
  expect(readableBody({ body: '[photo]', messageType: 'image' })).toBe('[图片]');
});

test('the style of our texts, and of none at all', () => {
  const letter = 'Dear Sir, thanks for your inquiry. We ship from Ningbo, as soon as the deposit is there.';
  // Our texts are the first argument and the customers' the second. The same letter is passed
  // twice so that its opening words recur and count as a signature phrase.
  const { tone, signaturePhrases, guidelines } = analyzeStyle(
    [letter, letter],
    ['Hola, ¿cuál es el precio?'],
  );
  expect([tone, signaturePhrases]).toEqual(['专业友好，以信息为主', ['Dear Sir thanks for your']]);
  // The first guideline is left out here; the case without texts below checks its wording. The
  // language line joins both sides: en from our letter, es from the customer's question.
  expect(guidelines.slice(1)).toEqual([
    '开头保留固定的问候语习惯',
    '结尾保留固定的收尾与署名习惯',
    '给出明确结论后再补充必要信息',
    '客户主要使用 en / es，沿用同一语言回复',
    '优先复用训练样本中的高频表达，例如「Dear Sir thanks for your」',
  ]);
  // With no texts there is no average to take, and the expected guideline names 40 characters.
  const silent = analyzeStyle([], []);
  expect([silent.tone, silent.guidelines[0]]).toEqual([
    '简短直接',
    '回复长度参考训练样本，平均约 40 字，避免长篇大论',
  ]);
  const counts = { conversationCount: 1, messageCount: 2, exchangeCount: 0 };
  expect(buildRuleSummary(counts, silent, 0)).toContain('暂时没有足够完整的一问一答');
});

// Rows ending in undefined must be refused: a file name, bare emoji, a lone label, a sentence that
// breaks off, a question without words. The last row shows the repairs: leading times go, double
// blanks shrink, and \r\n becomes \n while the line break itself stays.
test.each([
  ['qa', 'Price list?', '[2026-03-04 10:22] 报价单.pdf (2.3MB)', undefined],
  ['qa', 'Price list?', '👍👍👍👍👍👍👍👍👍👍👍👍', undefined],
  ['qa', 'Price list?', '[图片]', undefined],
  ['qa', 'Price list?', 'We will send it as soon as...', undefined],
  ['qa', '?', 'The price is USD 5 for each piece', undefined],
  ['policy', '', '不承诺交期', { question: '', answer: '不承诺交期', tags: ['交期'] }],
  [
    'qa',
    '2026-03-04 10:22 - MOQ?',
    '[2026/3/4 10:23] 500 pcs  per\r\ncarton',
    { question: 'MOQ?', answer: '500 pcs per\ncarton', tags: ['包装', '起订量'] },
  ],
] as const)('a %s sample "%s" / "%s"', (kind, question, answer, cleaned) => {
  expect(cleanProfileSample(kind, question, answer)).toEqual(cleaned);
});

test('the library as Markdown, the rules first', () => {
  const entry = (kind: string, question: string, answer: string, tags: string[] = []) =>
    ({ kind, question, answer, tags }) as unknown as TrainingLibraryEntry;
  // The question comes first and the policy last, so the expected order can't result from leaving
  // the input as it is.
  const entries = [
    entry('qa', 'What is your MOQ?', '100 pcs', ['起订量', '报价']),
    entry('forbidden', '', 'best price'),
    entry('forbidden', 'refund', 'full refund'),
    entry('policy', '付款', '先收定金'),
  ];
  // The blank after the two signs matters: "### " headings inside a section don't match and stay
  // part of it.
  const [head, ...sections] = renderLibraryMarkdown(entries, '2026-03-04T02:22:00.000Z').split('\n## ');
  expect(head).toMatch(/^# 自动回复训练库\n\n> 导出时间：2026-03-04T02:22:00.000Z\n> 条目总数：4\n\n本文件/);
  expect(sections).toEqual([
    '政策（必须遵守）\n\n- **付款**：先收定金\n',
    '禁用语 / 红线\n\n- 禁用：`best price`\n- 禁用：`full refund`（客户说到「refund」即转人工）\n',
    '标准问答对\n\n### 客户问：What is your MOQ?\n\n100 pcs\n\n  - 标签：起订量 / 报价\n',
  ]);
});
