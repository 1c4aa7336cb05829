import type { AutoChatDraft } from '../../../shared/auto-chat/auto-chat-draft.ts';
import { calendarDay } from '../../../shared/calendar-day.ts';
import { isReaction } from '../../../shared/messages/reaction.ts';
import type { Message } from '../../../shared/types.ts';
import type { autoChatCandidates } from '../../db/auto-chat/auto-chat-candidates.ts';
import type { AutoChatSettings, autoChatSettings } from '../../db/auto-chat/auto-chat-settings.ts';
import type { BoundStore } from '../../db/bind-stores.ts';
import type { Repository } from '../../db/repository.ts';
import { isPlaceholder } from '../training/exchange-rules.ts';
import { startOfLocalDay, withinActiveHours } from './active-hours.ts';
import type { ComposeNeeds } from './compose.ts';
import { type DraftNeeds, sendDraft } from './drafts.ts';
import { generateReply } from './generate-reply.ts';
import {
  type AutoChatCandidate,
  escalationKeyword,
  escalationReason,
  type GeneratedReply,
} from './reply-task.ts';

/** Switching the feature on answers nothing older. */
const CANDIDATE_WINDOW_HOURS = 48;
const MAX_DRAFTS_PER_RUN = 10;

export interface CandidateNeeds extends DraftNeeds, ComposeNeeds {
  repository: Pick<
    Repository,
    | 'accountOfAnyOwner'
    | 'audit'
    | 'contactOfAnyOwner'
    | 'conversationOfAnyOwner'
    | 'getAccount'
    | 'getAiProfile'
    | 'getConversation'
  >;
  library: DraftNeeds['library'];
  settings: BoundStore<typeof autoChatSettings>;
  candidates: BoundStore<typeof autoChatCandidates>;
  /** Whether replies may leave by themselves on this account. */
  legacyAllowed: (accountId: string) => Promise<boolean>;
}

export interface AutoChatRunSummary {
  scanned: number;
  drafted: number;
  sent: number;
  skipped: number;
  failed: number;
  reasons: string[];
}

/** A message that just came in. */
export async function handleInbound(needs: CandidateNeeds, message: Message): Promise<AutoChatDraft | null> {
  if (message.direction !== 'inbound' || isReaction(message)) return null;
  const conversation = await needs.repository.conversationOfAnyOwner(message.conversationId);
  if (!conversation) return null;
  const account = await needs.repository.accountOfAnyOwner(conversation.accountId);
  if (!account?.ownerUserId) return null;
  const contact = await needs.repository.contactOfAnyOwner(conversation.contactId);
  const candidate: AutoChatCandidate = {
    conversationId: conversation.id,
    accountId: account.id,
    accountName: account.name,
    contactName: conversation.contactName,
    profileName: contact?.profileName ?? '',
    contactPhone: conversation.contactPhone,
    inboundMessageId: message.id,
    inboundBody: message.body,
    inboundAt: message.occurredAt,
  };
  const settings = await needs.settingsOf(account.ownerUserId, account.id);
  return processCandidate(needs, account.ownerUserId, candidate, settings);
}

/** Answers what customers wrote last and nobody has answered. */
export async function runNow(
  needs: CandidateNeeds,
  owner: string,
  accountId: string | undefined,
): Promise<AutoChatRunSummary> {
  const settings = await needs.settingsOf(owner, accountId);
  const summary: AutoChatRunSummary = { scanned: 0, drafted: 0, sent: 0, skipped: 0, failed: 0, reasons: [] };
  if (!settings.enabled || settings.mode === 'off') return { ...summary, reasons: ['自动聊未启用'] };
  const sinceIso = new Date(needs.now() - CANDIDATE_WINDOW_HOURS * 3_600_000).toISOString();
  const filter = { accountId, sinceIso, limit: MAX_DRAFTS_PER_RUN };
  const candidates = await needs.candidates.listAutoChatCandidates(owner, filter);
  summary.scanned = candidates.length;
  const outcomes = { sent: 'sent', pending: 'drafted', failed: 'failed' } as const;
  for (const candidate of candidates) {
    const draft = await processCandidate(needs, owner, candidate, settings);
    const { status = 'skipped', reason = '' } = draft ?? {};
    summary[status in outcomes ? outcomes[status as keyof typeof outcomes] : 'skipped']++;
    if (draft) summary.reasons.push(`${candidate.contactName}：${reason || status}`);
  }
  await needs.settings.touchAutoChatSettings(owner, settings.accountId);
  await needs.repository.audit('auto_chat.run', 'auto_chat', owner, 'success', { ...summary });
  return summary;
}

/** The draft that became of a message; null where auto-chat leaves it alone. */
export async function processCandidate(
  needs: CandidateNeeds,
  owner: string,
  candidate: AutoChatCandidate,
  settings: AutoChatSettings,
): Promise<AutoChatDraft | null> {
  const { accountId, conversationId, inboundMessageId, inboundBody } = candidate;
  const { enabled, mode } = settings;
  if (!enabled || mode === 'off') return null;
  // Before any paid work: what could not be sent is not written.
  if (mode === 'auto' && !(await needs.legacyAllowed(accountId))) return null;
  const earlier = await needs.drafts.findAutoChatDraftByInbound(conversationId, inboundMessageId);
  if (earlier && earlier.status !== 'failed' && earlier.status !== 'skipped') return null;
  if (!inboundBody.trim() || isPlaceholder(inboundBody.trim())) return null;

  const record = {
    ownerUserId: owner,
    accountId,
    conversationId,
    inboundMessageId,
    inboundBody: inboundBody.trim(),
    mode,
    runDate: calendarDay(new Date(needs.now()), settings.timezone),
  };
  const profile = await needs.profileOf(owner, settings);
  const refusal = (await reasonToSkip(needs, owner, inboundBody, settings)) ?? profileRefusal(profile);
  if (refusal || !profile) {
    return needs.drafts.createAutoChatDraft({
      ...record,
      body: '',
      status: 'skipped',
      confidence: 0,
      reason: refusal ?? '',
      engine: 'rules',
      model: null,
      profileId: settings.profileId,
    });
  }

  const reply = await generateReply(needs, { owner, candidate, settings, profile });
  // A model takes its time, and the user may have deleted the chat.
  if (!(await needs.repository.getConversation(owner, conversationId))) return null;
  const isSure = mode === 'auto' && reply.confidence >= settings.confidenceThreshold && !reply.blocked;
  const draft = await needs.drafts.createAutoChatDraft({
    ...record,
    body: reply.reply,
    status: 'pending',
    confidence: reply.confidence,
    reason: draftReason(reply, settings, isSure),
    engine: reply.engine,
    model: reply.model,
    profileId: profile.id,
    libraryEntryIds: reply.libraryEntryIds,
    error: reply.blocked ? reply.reason : null,
  });
  needs.publish('auto.chat.draft.created', accountId, draft);
  needs.countProfileHit(profile);
  if (!isSure) return draft;
  // A refused send is in the draft by now.
  return sendDraft(needs, owner, draft.id).catch(() => needs.drafts.getAutoChatDraft(owner, draft.id));
}

function profileRefusal(profile: Awaited<ReturnType<ComposeNeeds['profileOf']>>): string | undefined {
  if (!profile) return '尚未选择训练档案，无法生成回复';
  return profile.status === 'ready' ? undefined : '训练档案还没有可用话术样本，请先重新训练';
}

/** The first rule that leaves the message to people. */
async function reasonToSkip(
  { drafts, now }: CandidateNeeds,
  owner: string,
  text: string,
  settings: AutoChatSettings,
): Promise<string | undefined> {
  const { activeHoursStart, activeHoursEnd, timezone, dailyLimit, minIntervalMinutes } = settings;
  const keyword = escalationKeyword(text, settings);
  if (keyword) return escalationReason(keyword);
  if (!withinActiveHours(settings, now())) {
    return `不在活跃时段（${activeHoursStart}:00-${activeHoursEnd}:00 ${timezone}）`;
  }
  if (dailyLimit > 0) {
    const sent = await drafts.countAutoChatSendsSince(owner, startOfLocalDay(timezone, now()));
    if (sent >= dailyLimit) return `已达今日自动发送上限 ${dailyLimit} 条`;
  }
  const last = minIntervalMinutes > 0 ? await drafts.getLastAutoChatSentAt(owner) : null;
  const isSoon = last !== null && now() - Date.parse(last) < minIntervalMinutes * 60_000;
  return isSoon ? `距上一条自动回复不足 ${minIntervalMinutes} 分钟` : undefined;
}

function draftReason(
  { reason, blocked, confidence }: GeneratedReply,
  { mode, confidenceThreshold }: AutoChatSettings,
  isSent: boolean,
): string {
  if (blocked) return reason;
  if (isSent) return reason || '自动发送';
  const sure = confidence.toFixed(2);
  return mode === 'auto'
    ? `${reason}（置信度 ${sure} / 门槛 ${confidenceThreshold.toFixed(2)}，未达门槛只留草稿）`
    : `${reason}（置信度 ${sure}，draft 模式只生成草稿）`;
}
