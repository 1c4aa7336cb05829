import type { ComposeInput } from '../../../shared/auto-chat/auto-chat-schemas.ts';
import type { AutoChatSettings } from '../../db/auto-chat/auto-chat-settings.ts';
import type { Repository } from '../../db/repository.ts';
import type { TrainingProfile } from '../../db/training/training-profiles.ts';
import { isPlaceholder } from '../training/exchange-rules.ts';
import { ComposeCache } from './compose-cache.ts';
import { type GenerateNeeds, recordLibraryHits, resolveEngine, runEngine } from './generate-reply.ts';
import { applyGuardrails } from './guardrails.ts';
import { inlineMessages, liveSettings, liveTask } from './live-chat.ts';
import {
  escalationKeyword,
  escalationReason,
  forbiddenScene,
  type GeneratedReply,
  libraryEntryIds,
  type ReplyEngine,
  type ReplyEvidence,
} from './reply-task.ts';
import { fastPathReply } from './rules-engine.ts';

export interface ComposeNeeds extends GenerateNeeds {
  repository: Pick<Repository, 'getAiProfile'>;
  settingsOf: (owner: string, accountId?: string | null) => Promise<AutoChatSettings>;
  profileOf: (owner: string, settings: AutoChatSettings) => Promise<TrainingProfile | null>;
  countProfileHit: (profile: TrainingProfile) => void;
  now: () => number;
}

/** A reply for the chat on the salesperson's screen, or why there is none. */
export interface AutoChatComposeResult {
  action: 'reply' | 'skip';
  reply: string;
  replyZh: string;
  confidence: number;
  reason: string;
  language: string;
  engine: ReplyEngine;
  model: string | null;
  blocked: boolean;
  evidence: ReplyEvidence | null;
}

const skip = (reason: string, blocked = false): AutoChatComposeResult => ({
  action: 'skip',
  reply: '',
  replyZh: '',
  confidence: 0,
  reason,
  language: '',
  engine: 'rules',
  model: null,
  blocked,
  evidence: null,
});

/** Reads and writes no chat, and sends nothing: a person uses what it answers. */
export async function compose(
  needs: ComposeNeeds,
  cache: ComposeCache<AutoChatComposeResult> | undefined,
  owner: string,
  input: ComposeInput,
): Promise<AutoChatComposeResult> {
  const messages = inlineMessages(input, needs.now());
  if (messages.length === 0) return skip('没有可用的对话内容（页面上没读到消息）');
  const stored = await needs.settingsOf(owner, input.accountId);
  const settings = liveSettings(stored, input);
  const latest = messages.findLast(({ direction }) => direction === 'inbound');
  if (!latest) return skip('这段对话里没有客户消息（全是自己发的），没什么可回的');
  if (isPlaceholder(latest.body.trim())) return skip('客户最后一条是媒体占位，没有可回复的文字');
  const keyword = escalationKeyword(latest.body, settings);
  if (keyword) return skip(escalationReason(keyword));

  const profile = await needs.profileOf(owner, stored);
  const chat = { messages, latest, purpose: 'compose', now: needs.now() };
  const task = await liveTask(needs, input, { owner, settings, profile }, chat);
  recordLibraryHits(needs, libraryEntryIds(task.library));
  const forbidden = forbiddenScene(task.library);
  if (forbidden) return skip(forbidden, true);

  const answerWith = (reply: GeneratedReply) => {
    if (reply.reply && profile) needs.countProfileHit(profile);
    return resultOf(reply, settings);
  };
  // First, since looking for the agent can take long.
  const quick = fastPathReply(task);
  if (quick) return answerWith(quick);
  const engine = await resolveEngine(needs, settings);
  const { providerId } = settings;
  const model = cache && providerId && (await needs.repository.getAiProfile(owner, providerId));
  const basis = { owner, input, settings, profile, library: task.library, engine, model };
  const key = cache && ComposeCache.keyOf(basis);
  const known = key && cache.read(key);
  // A phrase may have been forbidden since.
  if (known && !applyGuardrails(known.reply, task).blocked) return known;
  const result = answerWith(await runEngine(needs, task, engine, '话术库'));
  if (key && result.action === 'reply' && !result.blocked) cache.write(key, result);
  return result;
}

function resultOf(generated: GeneratedReply, settings: AutoChatSettings): AutoChatComposeResult {
  const { reply, confidence, reason, engine, model, blocked, evidence = null } = generated;
  const replyZh = generated.replyZh?.trim() ?? '';
  const asked = settings.language === 'auto' ? '' : settings.language;
  return {
    action: reply ? 'reply' : 'skip',
    reply,
    replyZh: replyZh === reply.trim() ? '' : replyZh,
    confidence,
    reason,
    language: generated.language ?? asked,
    engine,
    model,
    blocked,
    evidence,
  };
}
