import { expect, test } from 'vitest';
import { composeSchema } from '../../../shared/auto-chat/auto-chat-schemas.ts';
import { defaultWorkbenchSettings } from '../../../shared/settings/workbench-settings.ts';
import { agentBinary, scriptAgent } from '../../../test/stand-ins/agent-cli.ts';
import type { TrainingLibraryEntry } from '../../db/training/training-library.ts';
import { CliEngine } from '../agent-cli/cli-engine.ts';
import { redLinesOf } from '../ai-models/red-lines.ts';
import { rankQa } from '../training/training-library-resolution.ts';
import { startOfLocalDay, withinActiveHours } from './active-hours.ts';
import { finalizeCallSuggestOptions, suggestForCall } from './call-suggestions.ts';
import { type AutoChatComposeResult, type ComposeNeeds, compose } from './compose.ts';
import { ComposeCache } from './compose-cache.ts';
import { applyGuardrails } from './guardrails.ts';
import type { ReplyTask } from './reply-task.ts';
import { fastPathReply, generateWithRules } from './rules-engine.ts';

const entry = (question: string, answer: string) =>
  ({
    id: question,
    kind: 'qa',
    question,
    answer,
    languages: [],
    priority: 100,
  }) as unknown as TrainingLibraryEntry;

/** A customer's message, with what the library and the profile have for it. */
function task(
  inboundBody: string,
  entries: [string, string][],
  examples: [string, string][] = [],
): ReplyTask {
  const hits = rankQa(
    inboundBody,
    entries.map(([question, answer]) => entry(question, answer)),
  );
  const library = { query: inboundBody, hits, snippets: [], policies: [], forbidden: [], citations: [] };
  return {
    owner: 'anna',
    candidate: { inboundBody },
    settings: { engine: 'auto', guardrails: [] },
    library: { ...library, forbiddenPhrases: ['Best  Price ever'] },
    profile: { id: 'p', name: 'Anna', examples: examples.map(([inbound, reply]) => ({ inbound, reply })) },
    redLines: redLinesOf({ ...defaultWorkbenchSettings.privacy, prohibited: ['free'] }, [], { said: '' }),
  } as unknown as ReplyTask;
}

test.each([
  ['What is the warranty period?', 'What is the warranty period?', 0.9, ''],
  ['how much is it', 'How much is it?', 0.9, ''],
  ['What is the warranty period?', '质保期多久', 0.54, '请按客户语言改写'],
  ['质保？', 'What is the warranty period?', 0.54, ''],
])('"%s" answered by the entry "%s" is sure by %d', (message, question, confidence, note) => {
  const reply = generateWithRules(task(message, [[question, 'We will tell you soon.']]));
  expect(reply).toMatchObject({ engine: 'rules', blocked: false, reason: expect.stringContaining(note) });
  expect(reply.confidence).toBeLessThanOrEqual(confidence);
  expect(reply.reason.includes('改写')).toBe(note !== '');
});

test('the library comes before an equally similar example, and without either a person answers', () => {
  const question = 'What is the warranty period?';
  const both = task(question, [[question, 'From the library']], [[question, 'From the profile']]);
  expect(generateWithRules(both).reply).toBe('From the library');
  expect(generateWithRules(task(question, [], [[question, 'From the profile']])).reply).toBe(
    'From the profile',
  );
  const nothing = generateWithRules(task(question, [], [['warranty', 'One word in common']]));
  expect(nothing).toMatchObject({ reply: '', confidence: 0.1, blocked: true });
});

test.each([
  ['moq?', 'What is your MOQ?', 'auto', true],
  ['moq?', 'What is your MOQ?', 'cli', false],
  ['moq?', '起订量是多少', 'auto', false],
  ['Which colours and sizes do you have in stock?', 'Which sizes of bolts do you have?', 'auto', false],
] as const)(
  '"%s" with the entry "%s" and the engine "%s" needs no model: %s',
  (message, question, engine, isFast) => {
    const given = task(message, [[question, 'Please tell us the model.']]);
    const reply = fastPathReply({ ...given, settings: { ...given.settings, engine } });
    expect(reply !== undefined).toBe(isFast);
  },
);

test('a reply promises only what we have said before, and never a forbidden phrase', () => {
  const given = task('Price of A100?', [['Price of A100?', 'It costs USD 5.20 per piece.']]);
  const blocked = (reply: string) => applyGuardrails(reply, given).reason;
  expect(blocked('A100 costs USD 5.20 per piece.')).toBe('');
  expect(blocked('A100 costs USD 4.10 per piece.')).toContain('可能触碰护栏');
  expect(blocked('This is the best price EVER!')).toBe('回复含训练库禁用语「Best  Price ever」');
  expect(blocked('Samples are free.')).toBe('回复含禁答项「free」');
});

test('options for a call differ in words, and a blocked one takes no other with it', () => {
  const option = (reply: string, reasonZh = '直接回答') => ({ reasonZh, reply, replyZh: reply });
  const options = [option('Free!'), option('Yes, we can.', ''), option('yes we can'), option('Which size?')];
  expect(finalizeCallSuggestOptions(options, (reply) => reply === 'Free!')).toEqual({
    dropped: 2,
    options: [
      { reply: 'Yes, we can.', reasonZh: '按上下文给的建议', replyZh: '' },
      { reply: 'Which size?', reasonZh: '直接回答', replyZh: '' },
    ],
  });
});

test('hours and days are those of the zone', () => {
  const now = Date.parse('2026-03-05T01:30:00Z');
  expect(startOfLocalDay('Asia/Shanghai', now)).toBe('2026-03-04T16:00:00.000Z');
  const isActive = (activeHoursStart: number, activeHoursEnd: number) =>
    withinActiveHours({ activeHoursStart, activeHoursEnd, timezone: 'Asia/Shanghai' }, now);
  // It is 09:30 there.
  expect([isActive(8, 22), isActive(10, 22), isActive(22, 10), isActive(22, 9), isActive(8, 8)]).toEqual([
    true,
    false,
    true,
    false,
    true,
  ]);
});

test('the agent on this computer writes replies, and sentences for a call, without a library too', async () => {
  const options = ['Sure!', 'SURE', 'Which size?'].map((reply) => ({ reply, reasonZh: null }));
  const answer = { reply: 'Happy to help!', replyZh: null, confidence: '0.8', reason: '客户在问候' };
  const written = { ...answer, options };
  const result = (text: string) => [{ type: 'result', subtype: 'success', result: text }];
  const agent = scriptAgent({ events: result(`Here you are: ${JSON.stringify(written)}`) });
  const config = { cliBinary: agentBinary, cliTimeoutSeconds: 90, cliWorkspacePath: agent.folder };
  const stored = { engine: 'cli', language: 'auto', cliModel: '', guardrails: [], escalateKeywords: [] };
  const needs = {
    agent: new CliEngine({ config: { ...config, cliWarm: false } }),
    library: { resolve: () => Promise.reject(new Error('Away')), recordHits: async () => {} },
    workbench: { getSettings: async () => defaultWorkbenchSettings, listProducts: async () => [] },
    settingsOf: async () => stored,
    profileOf: async () => null,
    now: () => 0,
  } as unknown as ComposeNeeds;
  const chat = composeSchema.parse({
    messages: [{ direction: 'inbound', body: 'Hello' }],
    model: 'x --dangerous',
  });

  const cache = new ComposeCache<AutoChatComposeResult>(() => 0);
  const reply = await compose(needs, cache, 'anna', chat);
  expect(reply).toMatchObject({ reply: 'Happy to help!', engine: 'cli', blocked: false });
  expect(reply.reason).toMatch(
    /^本机 CLI 生成（实际使用模型：deepseek-v4.1-flash，耗时 [\d.]+ 秒） · 客户在问候$/,
  );
  expect(await suggestForCall(needs, 'anna', chat)).toMatchObject({
    ok: true,
    engine: 'cli',
    dropped: 1,
    options: [{ reply: 'Sure!' }, { reply: 'Which size?' }],
  });
  const models = agent.events('start').map(({ args }) => args[args.indexOf('--model') + 1]);
  expect(models).toEqual(['--print', 'deepseek-v4.1-flash']);

  scriptAgent({ events: result('I would say hello.') });
  expect(await compose(needs, cache, 'anna', chat)).toEqual(reply);
  const failure = '模型没有返回完整的 JSON';
  expect(await compose(needs, undefined, 'anna', chat)).toMatchObject({
    action: 'skip',
    engine: 'rules',
    blocked: true,
    reason: `本机 CLI 生成失败已降级为话术库（${failure}）`,
  });
  expect(await suggestForCall(needs, 'anna', chat)).toMatchObject({ ok: false, reason: failure });
});
