import { documentDay } from '../../../shared/documents/validity.ts';
import { hiddenCorrection } from '../../../shared/messages/correction.ts';
import type { ReceptionJob } from '../../../shared/reception/reception-records.ts';
import type { ReceptionSettings } from '../../../shared/reception/settings-schema.ts';
import type { Message } from '../../../shared/types.ts';
import { receptionSafeText } from '../ai-models/text-safety.ts';
import { type ReceptionCore, ReplyOutdated, type Run } from './core.ts';
import { authorizeReceptionReply } from './decision/authorized-answers.ts';
import { buildReceptionContext, type ReceptionContext } from './decision/context.ts';
import {
  asksForAttachment,
  requiresReceptionHuman,
  withAttachmentNotice,
} from './decision/customer-texts.ts';
import {
  completeReception,
  parseReceptionDecision,
  type ReceptionDecision,
} from './decision/model-decision.ts';
import { avoidRepeatedReceptionQuestion, knownReceptionRequirements } from './decision/repeated-questions.ts';
import { checkReceptionReply } from './decision/reply-checks.ts';
import { decisionOf, dispatchDecision } from './dispatch.ts';
import { settleFailure } from './failure-rules.ts';
import { fallback, isTest } from './fallback.ts';
import { waitsSince } from './job-keys.ts';
import { productPictureDecision } from './picture-rule.ts';
import { unansweredIds } from './unanswered.ts';

const OFFLINE_LIMIT_MS = 180_000;
const RECONNECT_MS = 5000;

/** One run: from a job that is due to a reply that waits for a person, has left, or was given up. */
export async function processJob(core: ReceptionCore, { owner, id }: ReceptionJob): Promise<void> {
  const job = await core.store.job(owner, id);
  if (job?.status !== 'waiting' && job?.status !== 'retrying') return;
  const run: Run = { job, phase: 'context', fence: core.fences.begin(owner, job.conversationId) };
  try {
    await answer(core, run);
  } catch (error) {
    await settleFailure(core, run, error);
  } finally {
    run.fence.end();
  }
  // Not after a failure above: its message may have left, and nobody knows yet.
  core.dispatching.delete(id);
}

async function answer(core: ReceptionCore, run: Run): Promise<void> {
  const { store, needs } = core;
  const { owner, accountId } = run.job;
  if (!(await core.isValid(run.job))) {
    // What it was made under never comes back. Left as it is, it would stand in the way of others at each tick.
    if (!core.isHalted) await core.giveUp(run.job, '任务已被接管或取消');
    return;
  }
  const account = await needs.repository.getAccount(owner, accountId);
  if (account?.status !== 'connected') return waitForAccount(core, run);
  const settings = await store.settings(owner);
  if ((await store.reservations(owner, documentDay(new Date(needs.clock.now())))) >= settings.dailyLimit) {
    return core.handOff(run.job, '已达今日自动回复上限');
  }
  await core.advance(run, {
    status: 'generating',
    attempt: (run.job.attempt ?? 0) + 1,
    translated: undefined,
    reviewed: undefined,
    reviewedAt: undefined,
    reviewedReplyHash: undefined,
  });

  const context = await buildReceptionContext(needs, run.job);
  run.context = context;
  const messageIds = unansweredIds(context.messages, run.job);
  if (messageIds.length === 0) throw new ReplyOutdated('已有人工回复或新消息，取消旧回复');
  // It was called back while the account was away, and nothing has changed meanwhile.
  const written = run.job.reply && run.job.contextHash === context.contextHash && decisionOf(run.job);
  run.job = {
    ...run.job,
    messageIds,
    contextHash: context.contextHash,
    baseSummary: context.previousSummary,
    translated: context.translated,
    ...(!written && { reply: undefined, authorizationIds: [] }),
  };
  const decision = written || (await decide(core, run, context, settings));
  run.phase = 'send';
  await dispatchDecision(core, run, context, settings, decision);
}

async function waitForAccount(core: ReceptionCore, run: Run): Promise<void> {
  const now = core.needs.clock.now();
  if (now - waitsSince(run.job) > OFFLINE_LIMIT_MS) {
    return core.handOff(run.job, 'WhatsApp 持续离线，本次消息待人工处理');
  }
  const reason = '等待 WhatsApp 重连后自动回复';
  await core.advance(run, { status: 'retrying', reason, dueAt: now + RECONNECT_MS });
}

const isUnreadable = ({ messageType }: Message) => messageType !== 'text';

/** Why no model is asked at all. */
function personReason(batch: readonly Message[]): string | undefined {
  if (batch.some(({ body }) => body === hiddenCorrection)) return '客户修改了一条消息，请在手机上查看';
  const hasText = batch.some((message) => !isUnreadable(message) && message.body.trim() !== '');
  if (batch.some(isUnreadable) && !hasText) return '收到图片、语音或文件，需要业务员查看';
  if (batch.some(({ body }) => requiresReceptionHuman(body))) return '涉及付款账户、退款或投诉，请人工处理';
  return undefined;
}

/** What needs no model, or its answer as far as it may go out. */
async function decide(
  core: ReceptionCore,
  run: Run,
  context: ReceptionContext,
  settings: ReceptionSettings,
): Promise<ReceptionDecision> {
  const { owner, messageIds } = run.job;
  const batch = context.messages.filter(({ id }) => messageIds.includes(id));
  const reason = personReason(batch);
  if (reason) return fallback(context, settings, reason);
  const picture = productPictureDecision(context, isTest(settings) ? '[TEST] ' : '');
  if (!picture) run.phase = 'model';
  const decision =
    picture ??
    parseReceptionDecision(
      await completeReception(core.needs, owner, settings.providerId, context.request, run.fence.signal),
      context.products,
    );
  if (run.fence.signal.aborted || run.fence.hasMoved() || !(await core.isValid(run.job))) {
    throw new ReplyOutdated('设置、消息或人工接管状态已改变');
  }
  return checkedDecision(run, context, settings, batch, decision);
}

function checkedDecision(
  run: Run,
  context: ReceptionContext,
  settings: ReceptionSettings,
  batch: readonly Message[],
  given: ReceptionDecision,
): ReceptionDecision {
  const { products, language, authorizationContext, businessAuthorizations } = context;
  // What the program itself says stays whole: "请检查密钥与权限" names no key.
  const decision = {
    ...given,
    summary: receptionSafeText(given.summary, 1000) || '客户需求待人工核实',
    reason: receptionSafeText(given.reason, 300),
    sources: given.sources.map((source) => sourceId(source, products)),
  };
  const wantsAttachment = asksForAttachment(batch);
  if (batch.some(isUnreadable)) {
    handOver(decision, '文字问题已处理，随附图片、语音或文件仍待人工查看');
  }
  if (wantsAttachment) handOver(decision, '客户明确索要尚不存在的 PDF 或附件，请业务员提供');
  dropRepeatedQuestions(decision, context);

  const authorized = authorizeReceptionReply(
    decision.commercial ?? [],
    businessAuthorizations,
    authorizationContext,
    language,
  );
  if ('text' in authorized && authorized.text) {
    decision.reply = authorized.text;
    decision.imageProductId = null;
    decision.sources = [...new Set([...decision.sources, ...authorized.ids])];
    run.job = { ...run.job, authorizationIds: authorized.ids };
  }
  const doubt = checkReceptionReply(decision, authorized, context);
  if (doubt) run.job = { ...run.job, authorizationIds: [] };
  const safe =
    doubt || !decision.reply
      ? fallback(context, settings, doubt || decision.reason || 'AI 需要业务员确认')
      : decision;
  return wantsAttachment ? { ...safe, reply: withAttachmentNotice(safe.reply, language) } : safe;
}

/** Models name a product by its model, and the company by the field that tells of it. */
function sourceId(source: string, products: ReceptionContext['products']): string {
  if (source === 'company' || source === 'companyInfo') return 'company-info';
  const named = source.replace(/^product:/, '');
  return products.find(({ model }) => model === named)?.id ?? named;
}

function handOver(decision: ReceptionDecision, reason: string): void {
  Object.assign(decision, { action: 'handoff', needsHuman: true, reason });
}

function dropRepeatedQuestions(
  decision: ReceptionDecision,
  { messages, facts, authorizationContext, confirmed, language }: ReceptionContext,
): void {
  const known = knownReceptionRequirements(
    messages,
    facts.referencedProductId !== undefined,
    authorizationContext.requiredQuantity !== undefined,
    confirmed,
  );
  const { reply, changed } = avoidRepeatedReceptionQuestion(decision.reply, known, language);
  if (!changed) return;
  decision.reply = reply;
  decision.reason = [decision.reason, '已避免重复询问客户已提供的需求'].filter(Boolean).join('；');
}
