import { z } from 'zod';
import { requiredText } from '../../../shared/field-schemas.ts';
import type { CliEngine } from '../agent-cli/cli-engine.ts';
import { extractJsonObject, modelJson } from '../ai-models/model-json.ts';
import type { TranslationService } from '../translation/translation-service.ts';
import type { StyleAnalysis } from './style-rules.ts';

/** Part of what a training run is recognised by: a new prompt means new training. */
export const AI_PROMPT_VERSION = 'reply-training-v1';
const REFINE_TIMEOUT_MS = 180_000;

export interface RefinePayload {
  accountId: string | null;
  accountName: string | null;
  style: Pick<StyleAnalysis, 'tone' | 'averageLength' | 'emojiRate' | 'languages'>;
  examples: readonly { conversationId: string; occurredAt: string; inbound: string; reply: string }[];
  stats: { conversations: number; messages: number; exchanges: number };
}

const aiStyleSchema = z.object({
  summary: requiredText(1200),
  tone: requiredText(80),
  guidelines: z.array(requiredText(300)).min(1).max(12),
  signaturePhrases: z.array(requiredText(120)).max(12),
  guardrails: z.array(requiredText(300)).max(12),
});

export type RefinedStyle = z.infer<typeof aiStyleSchema> & { model: string };

export interface RefineNeeds {
  translation: Pick<TranslationService, 'completeStructuredJson'>;
  agent: Pick<CliEngine, 'run'> & { status: () => Promise<{ available: boolean }> };
}

/** A model may reword what the rules found. Whatever it fails at becomes a warning: the rules' result stands. */
export async function refineStyle(
  { agent, translation }: RefineNeeds,
  owner: string,
  providerId: string | null,
  payload: RefinePayload,
): Promise<{ refined?: RefinedStyle & { engine: 'cli' | 'ai' }; warnings: string[] }> {
  const { system, user } = buildRefinePromptParts(payload);
  const warnings: string[] = [];
  if ((await agent.status()).available) {
    try {
      const prompt = `${system}\n\n${user}`;
      const { text, model } = await agent.run({ prompt, maxTurns: 2, timeoutMs: REFINE_TIMEOUT_MS });
      const style = aiStyleSchema.parse(modelJson(extractJsonObject(text)));
      return { refined: { ...style, model, engine: 'cli' }, warnings };
    } catch (error) {
      warnings.push(`CLI 提炼失败：${reasonOf(error)}`);
    }
  }
  if (providerId) {
    try {
      const answer = await translation.completeStructuredJson(owner, providerId, system, user);
      const style = aiStyleSchema.parse(modelJson(answer.content));
      return { refined: { ...style, model: answer.model, engine: 'ai' }, warnings };
    } catch (error) {
      warnings.push(`AI 提炼失败，已使用规则结果：${reasonOf(error)}`);
    }
  }
  return { warnings };
}

function reasonOf(error: unknown): string {
  if (error instanceof z.ZodError) return '模型返回的档案不完整';
  return (error instanceof Error && error.message) || '未知错误';
}

export function buildRefinePromptParts(payload: RefinePayload): { system: string; user: string } {
  const { accountId, accountName, style, examples, stats } = payload;
  const system = [
    'You build a reusable reply-style profile for a B2B export sales team from their own WhatsApp history.',
    'Return one valid JSON object only, written in Chinese.',
    'Never invent facts about the company, its products, certifications or prices.',
    'Follow this schema exactly: {"summary":string,"tone":string,"guidelines":string[],"signaturePhrases":string[],"guardrails":string[]}.',
    'guidelines must be actionable writing rules (length, structure, language, follow-up question style).',
    'signaturePhrases must be short verbatim phrases that actually appear in the samples.',
    'guardrails must state what the assistant must never do.',
    `Profile version: ${AI_PROMPT_VERSION}.`,
  ].join(' ');
  const { conversations, messages, exchanges } = stats;
  const user = JSON.stringify({
    account: { id: accountId, name: accountName },
    statistics: { conversations, messages, exchanges },
    observedStyle: {
      tone: style.tone,
      averageReplyLength: style.averageLength,
      emojiRate: Number(style.emojiRate.toFixed(2)),
      languages: style.languages,
    },
    sampleExchanges: examples.slice(0, 20).map(({ conversationId, occurredAt, inbound, reply }) => ({
      conversationId,
      occurredAt,
      inbound: scrubSample(inbound),
      reply: scrubSample(reply),
    })),
  });
  return { system, user };
}

/** A style is in the words. Quantities, prices and addresses stay here. */
function scrubSample(text: string): string {
  return text
    .replace(/https?:\/\/\S+/gi, '[链接]')
    .replace(/[\w.+-]+@[\w-]+\.[\w.-]+/g, '[邮箱]')
    .replace(/\+?\d[\d\s-]{6,}\d/g, '[号码]')
    .replace(/\d+(?:\.\d+)?\s*%/g, '[百分比]')
    .replace(/\d{3,}/g, '[数字]');
}
