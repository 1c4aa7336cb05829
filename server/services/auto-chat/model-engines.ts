import { z } from 'zod';
import { requiredText, text } from '../../../shared/field-schemas.ts';
import {
  AUTO_REPLY_SKILL,
  CLI_MODEL_DEFAULT,
  cliSkillDirective,
  sanitizeCliModel,
} from '../agent-cli/allowed-values.ts';
import type { CliEngine } from '../agent-cli/cli-engine.ts';
import { extractJsonObject, parseAnswer } from '../ai-models/model-json.ts';
import type { TranslationService } from '../translation/translation-service.ts';
import { applyGuardrails } from './guardrails.ts';
import { buildReplyRequest, type ReplyRequestNeeds } from './reply-request.ts';
import type { GeneratedReply, ReplyTask } from './reply-task.ts';

export interface ModelEngineNeeds extends ReplyRequestNeeds {
  agent: Pick<CliEngine, 'run' | 'status'>;
  translation: Pick<TranslationService, 'completeStructuredJson'>;
}

const aiReplySchema = z.object({
  reply: requiredText(1200),
  replyZh: text(1200).default(''),
  confidence: z.coerce.number().min(0).max(1),
  reason: text(300).default(''),
  language: text(32).default(''),
});

/** The first JSON object in what a model wrote, checked. */
export function modelAnswer<Answer>(schema: z.ZodType<Answer>, output: string): Answer {
  let answer: unknown;
  try {
    answer = parseAnswer(extractJsonObject(output));
  } catch {
    throw new Error('模型没有返回完整的 JSON');
  }
  const { success, data } = schema.safeParse(answer);
  if (!success) throw new Error('模型返回的内容不符合格式');
  return data;
}

/** For the agent on this computer, which would otherwise look around first. */
export function agentPrompt({ system, user }: { system: string; user: string }): string {
  const only =
    'Do not call any tool, do not search the workspace, do not explain. Answer with the JSON object alone.';
  return [cliSkillDirective(AUTO_REPLY_SKILL), '', system, '', only, '', user].join('\n');
}

/** Asks the owner's model service once. */
export async function generateWithAi(
  needs: ModelEngineNeeds,
  task: ReplyTask,
  providerId: string,
): Promise<GeneratedReply> {
  const { system, user, evidence } = await buildReplyRequest(needs, task);
  const call = await needs.translation.completeStructuredJson(task.owner, providerId, system, user);
  const answer = modelAnswer(aiReplySchema, call.content);
  const { blocked, reason } = applyGuardrails(answer.reply, task);
  return {
    ...answer,
    reason: reason || answer.reason || 'AI 生成',
    engine: 'ai',
    model: call.model,
    blocked,
    evidence,
  };
}

/** Asks the coding agent on this computer. */
export async function generateWithCli(needs: ModelEngineNeeds, task: ReplyTask): Promise<GeneratedReply> {
  const { cliModel, cliEffort } = task.settings;
  const { evidence, ...request } = await buildReplyRequest(needs, task);
  const run = await needs.agent.run({
    prompt: agentPrompt(request),
    model: cliModel,
    effort: cliEffort,
    // Room for a sentence before the JSON.
    maxTurns: 2,
    timeoutMs: 60_000,
  });
  const answer = modelAnswer(aiReplySchema, run.text);
  const { blocked, reason } = applyGuardrails(answer.reply, task);
  const model = run.model || sanitizeCliModel(cliModel) || CLI_MODEL_DEFAULT;
  const seconds = (run.durationMs / 1000).toFixed(1);
  const own = answer.reason && ` · ${answer.reason}`;
  const written = `本机 CLI 生成（实际使用模型：${model}，耗时 ${seconds} 秒）${own}`;
  return { ...answer, reason: reason || written, engine: 'cli', model, blocked, evidence };
}
