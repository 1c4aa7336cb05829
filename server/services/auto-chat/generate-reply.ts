import type { AutoChatSettings } from '../../db/auto-chat/auto-chat-settings.ts';
import type { WorkbenchRepository } from '../../db/settings/workbench-repository.ts';
import { type RedLines, readRedLines } from '../ai-models/red-lines.ts';
import type { TrainingLibraryResolution } from '../training/training-library-resolution.ts';
import type { TrainingLibraryService } from '../training/training-library-service.ts';
import { generateWithAi, generateWithCli, type ModelEngineNeeds } from './model-engines.ts';
import { recentMessages } from './reply-request.ts';
import {
  type AutoChatCandidate,
  forbiddenScene,
  type GeneratedReply,
  libraryEntryIds,
  libraryEvidence,
  type ReplyEngine,
  type ReplyTask,
} from './reply-task.ts';
import { fastPathReply, generateWithRules } from './rules-engine.ts';

export interface GenerateNeeds extends ModelEngineNeeds {
  library: Pick<TrainingLibraryService, 'resolve' | 'recordHits'>;
  workbench: Pick<WorkbenchRepository, 'getSettings' | 'listProducts'>;
}

/** The engine that a setting comes to, with what is there to be asked. */
export async function resolveEngine(
  { agent }: Pick<GenerateNeeds, 'agent'>,
  { engine, providerId }: Pick<AutoChatSettings, 'engine' | 'providerId'>,
): Promise<ReplyEngine> {
  if (engine === 'rules' || engine === 'cli') return engine;
  if (providerId) return 'ai';
  return engine === 'auto' && (await agent.status()).available ? 'cli' : 'rules';
}

/** A library that can't be read counts as none: a reply is written with the profile alone. */
export function loadLibrary(
  { library }: Pick<GenerateNeeds, 'library'>,
  owner: string,
  { accountId, inboundBody, retrievalBody = inboundBody }: AutoChatCandidate,
): Promise<TrainingLibraryResolution | undefined> {
  return library.resolve(owner, retrievalBody, accountId || null).catch(() => undefined);
}

export async function loadRedLines(
  needs: Pick<GenerateNeeds, 'workbench' | 'texts'>,
  owner: string,
  candidate: AutoChatCandidate,
): Promise<RedLines> {
  const messages = await recentMessages(needs, owner, candidate);
  const said = messages.map(({ body }) => body).join('\n');
  return readRedLines(needs.workbench, owner, { said, phone: candidate.contactPhone });
}

/** Nobody waits for the counters, and no reply fails with them. */
export function recordLibraryHits(
  { library }: Pick<GenerateNeeds, 'library'>,
  ids: readonly string[],
  options?: { adopted: boolean },
): void {
  library.recordHits(ids, options).catch(() => {});
}

/** One reply to one message, and the library entries that it drew on. */
export async function generateReply(
  needs: GenerateNeeds,
  given: Omit<ReplyTask, 'library' | 'redLines'>,
): Promise<GeneratedReply & { libraryEntryIds: string[] }> {
  const library = await loadLibrary(needs, given.owner, given.candidate);
  const task = { ...given, library, redLines: await loadRedLines(needs, given.owner, given.candidate) };
  const entryIds = libraryEntryIds(library);
  recordLibraryHits(needs, entryIds);
  return { ...(await replyTo(needs, task)), libraryEntryIds: entryIds };
}

async function replyTo(needs: GenerateNeeds, task: ReplyTask): Promise<GeneratedReply> {
  const reason = forbiddenScene(task.library);
  if (reason) {
    const nothing = { reply: '', confidence: 0, engine: 'rules', model: null, blocked: true } as const;
    return { ...nothing, reason, evidence: libraryEvidence(task) };
  }
  // First, since looking for the agent can take long.
  const quick = fastPathReply(task);
  if (quick) return quick;
  const engine = await resolveEngine(needs, task.settings);
  const reply = await runEngine(needs, task, engine, '模板回复');
  if (engine !== 'rules' || task.settings.engine === 'rules' || reply.blocked) return reply;
  return { ...reply, reason: `${reply.reason}（未配置 AI Provider 或本机 CLI 不可用，本次使用话术库）` };
}

/** When a model fails, the rules stand in, and only a person may send what they say. */
export async function runEngine(
  needs: GenerateNeeds,
  task: ReplyTask,
  engine: ReplyEngine,
  standIn: '模板回复' | '话术库',
): Promise<GeneratedReply> {
  const { providerId } = task.settings;
  try {
    if (engine === 'cli') return await generateWithCli(needs, task);
    if (engine === 'ai' && providerId) return await generateWithAi(needs, task, providerId);
  } catch (error) {
    const failure = (error instanceof Error && error.message) || '未知错误';
    const reason =
      engine === 'cli'
        ? `本机 CLI 生成失败已降级为话术库（${failure}）`
        : `AI 生成失败已降级为${standIn}（${failure}）`;
    return { ...generateWithRules(task), reason, blocked: true };
  }
  return generateWithRules(task);
}
