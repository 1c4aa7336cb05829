import { expect, test } from 'vitest';
import { buildRefinePromptParts, refineStyle } from './style-refinement.ts';

const sample = {
  conversationId: 'c',
  occurredAt: '2025-03-01T10:00:00.000Z',
  inbound: 'MOQ 5000 pcs? a.b@c.com',
  reply: 'Call +86 138 0000 0000 or see https://x.com/p?id=1 : 30% deposit, USD 5.20',
};
const payload = {
  accountId: null,
  accountName: null,
  examples: [sample],
  style: { tone: '简短直接', averageLength: 40, emojiRate: 0.104, languages: ['en'] },
  stats: { conversations: 1, messages: 2, exchanges: 1 },
};
const style = { summary: '概述', tone: '简短', guidelines: ['先答'], signaturePhrases: [], guardrails: [] };

const agent = (text: string | undefined) => ({
  status: async () => ({ available: text !== undefined }),
  run: async () => ({ text: text ?? '', model: 'local', durationMs: 0 }),
});
const translation = (content: string) => ({
  completeStructuredJson: async () => ({ content, tokenUsage: 0, model: 'm-1' }),
});

test('a model reads how we write, but no numbers, prices or addresses', () => {
  const { user } = buildRefinePromptParts(payload);
  expect(JSON.parse(user)).toMatchObject({
    observedStyle: { emojiRate: 0.1 },
    sampleExchanges: [
      {
        inbound: 'MOQ [数字] pcs? [邮箱]',
        reply: 'Call [号码] or see [链接] : [百分比] deposit, USD 5.20',
      },
    ],
  });
});

test('chatter around the answer is the local agent’s habit; from a model service it spoils the answer', async () => {
  const chatty = `Sure!\n${JSON.stringify(style)}\nDone.`;
  const ask = (text: string | undefined, content: string) =>
    refineStyle({ agent: agent(text), translation: translation(content) }, 'anna', 'p', payload);
  expect(await ask(chatty, '')).toEqual({
    refined: { ...style, model: 'local', engine: 'cli' },
    warnings: [],
  });
  const failed = await ask(JSON.stringify({ ...style, guidelines: [] }), chatty);
  expect(failed.refined).toBeUndefined();
  expect(failed.warnings).toEqual([
    'CLI 提炼失败：模型返回的档案不完整',
    'AI 提炼失败，已使用规则结果：模型返回的内容不是完整 JSON，请重试或更换模型',
  ]);
});
