import { z } from 'zod';
import type { ComposeInput } from '../../../shared/auto-chat/auto-chat-schemas.ts';
import { requiredText, text } from '../../../shared/field-schemas.ts';
import { CLI_MODEL_DEFAULT, sanitizeCliModel } from '../agent-cli/allowed-values.ts';
import type { ComposeNeeds } from './compose.ts';
import { recordLibraryHits, resolveEngine } from './generate-reply.ts';
import { applyGuardrails } from './guardrails.ts';
import { inlineMessages, liveSettings, liveTask } from './live-chat.ts';
import { agentPrompt, modelAnswer } from './model-engines.ts';
import { buildReplyRequest, type PromptOverrides } from './reply-request.ts';
import { forbiddenScene, type GeneratedReply, libraryEntryIds, type ReplyTask } from './reply-task.ts';
import { generateWithRules } from './rules-engine.ts';

const callSuggestOptionSchema = z.object({
  reasonZh: text(300).default(''),
  reply: requiredText(1200),
  replyZh: text(1200).default(''),
});
const callSuggestResultSchema = z.object({ options: z.array(callSuggestOptionSchema).min(1).max(3) });

type CallSuggestOption = z.infer<typeof callSuggestOptionSchema>;

export interface CallSuggestResult {
  ok: boolean;
  /** An answer of the library, while a model is still writing. */
  quick?: true;
  engine?: 'rules' | 'cli' | 'ai';
  model?: string | null;
  /** How many options a rule or a repetition has cost. */
  dropped?: number;
  options: CallSuggestOption[];
  elapsedMs?: number;
  reason?: string;
}

const nothing = (reason: string): CallSuggestResult => ({ ok: false, options: [], reason });

/** What the salesperson could say next in a call. Nothing is sent or stored. */
export async function suggestForCall(
  needs: ComposeNeeds,
  owner: string,
  { tone: _unused, ...input }: ComposeInput,
): Promise<CallSuggestResult> {
  const startedAt = needs.now();
  const elapsedMs = () => needs.now() - startedAt;
  const messages = inlineMessages(input, startedAt);
  if (messages.length === 0) return nothing('这段通话里还没有可用的一句话');
  const latest = messages.findLast(({ direction }) => direction === 'inbound');
  if (!latest) return nothing('客户还没开口，先等他问出来');
  const stored = await needs.settingsOf(owner, input.accountId);
  const settings = liveSettings(stored, input);
  const profile = await needs.profileOf(owner, stored);
  const chat = { messages, latest, purpose: 'call', now: startedAt };
  const task = await liveTask(needs, input, { owner, settings, profile }, chat);
  const isQuick = input.engine === 'rules';
  if (!isQuick) recordLibraryHits(needs, libraryEntryIds(task.library));
  const forbidden = forbiddenScene(task.library);
  if (forbidden) return nothing(forbidden);

  if (isQuick) {
    const draft = generateWithRules(task);
    const option = quickCallOption(draft);
    if (!option) return { ...nothing(draft.reason), quick: true, elapsedMs: elapsedMs() };
    const found = { engine: 'rules', model: null, dropped: 0, options: [option] } as const;
    return { ok: true, quick: true, ...found, options: [option], elapsedMs: elapsedMs() };
  }
  const engine = await resolveEngine(needs, settings);
  // An agent that seemed unavailable a moment ago is still worth a try: rules have one answer only.
  const channel = engine === 'rules' && settings.engine === 'auto' ? 'cli' : engine;
  if (channel === 'rules') {
    return nothing('通话推荐需要本机 CLI 或已配置的 AI Provider —— 规则库给不出三个真正不同的候选');
  }
  try {
    const { output, model } = await askModel(needs, task, channel);
    const { options } = modelAnswer(callSuggestResultSchema, output);
    const isBlocked = (reply: string) => applyGuardrails(reply, task).blocked;
    const kept = finalizeCallSuggestOptions(options, isBlocked);
    return { ok: true, engine: channel, model, ...kept, elapsedMs: elapsedMs() };
  } catch (error) {
    const reason = (error instanceof Error && error.message) || '未知错误';
    return { ...nothing(reason), elapsedMs: elapsedMs() };
  }
}

async function askModel(
  needs: ComposeNeeds,
  task: ReplyTask,
  channel: 'cli' | 'ai',
): Promise<{ output: string; model: string }> {
  const { cliModel, cliEffort, providerId } = task.settings;
  const request = await buildReplyRequest(needs, task, callSuggestPromptOverrides);
  if (channel === 'ai') {
    const { system, user } = request;
    const call = await needs.translation.completeStructuredJson(task.owner, providerId ?? '', system, user);
    return { output: call.content, model: call.model };
  }
  const run = await needs.agent.run({
    // The agent's own default is too slow for somebody who is on the phone.
    prompt: agentPrompt(request),
    model: cliModel || CLI_MODEL_DEFAULT,
    effort: cliEffort,
    maxTurns: 2,
    timeoutMs: 75_000,
  });
  return { output: run.text, model: run.model || sanitizeCliModel(cliModel) || CLI_MODEL_DEFAULT };
}

const callSuggestPromptOverrides: PromptOverrides = {
  intro: [
    'You are the live-call assistant of a B2B export sales team.',
    "The salesperson is in a voice or video call right now. From the conversation so far and the customer's latest question, give exactly three different replies that the salesperson can say next.",
    'Return one valid JSON object and nothing else.',
  ],
  schemaLine:
    'Follow this schema exactly: {"options":[{"reasonZh":string,"reply":string},{"reasonZh":string,"reply":string},{"reasonZh":string,"reply":string}]}. ' +
    'reasonZh: Simplified Chinese, at most 30 characters, one short sentence on what the customer wants and what to do, such as "客户问起订量，直接报数". ' +
    "reply: the exact sentence to say, in the customer's language, one short speakable sentence of at most 25 words. No replyZh and no other key. " +
    'The three options differ in approach: a direct answer, an answer with a next step, a clarifying question. ' +
    'Name no price, lead time or specification that the context does not hold, and no deadline such as "today", "tomorrow" or "within 24 hours" that the context does not support.',
};

/** At most three that differ in more than case and punctuation, in the model's order. */
export function finalizeCallSuggestOptions(
  options: readonly CallSuggestOption[],
  isBlocked: (reply: string) => boolean,
): { options: CallSuggestOption[]; dropped: number } {
  const kept = new Map<string, CallSuggestOption>();
  let dropped = 0;
  for (const { reasonZh, reply, replyZh } of options) {
    if (kept.size === 3) break;
    const key = reply
      .toLowerCase()
      .replace(/[^\p{L}\p{N}]+/gu, ' ')
      .trim();
    if (kept.has(key) || isBlocked(reply)) dropped++;
    else {
      const inChinese = replyZh === reply ? '' : replyZh;
      kept.set(key, { reasonZh: reasonZh || '按上下文给的建议', reply, replyZh: inChinese });
    }
  }
  return { options: [...kept.values()], dropped };
}

export function quickCallOption({
  reply,
  reason,
  blocked,
}: Pick<GeneratedReply, 'reply' | 'reason' | 'blocked'>): CallSuggestOption | undefined {
  if (!reply.trim() || blocked) return undefined;
  const reasonZh = `快速草稿 · ${reason.trim() || '训练库里的现成说法'}`.slice(0, 300);
  return { reasonZh, reply: reply.trim(), replyZh: '' };
}
