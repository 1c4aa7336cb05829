import { randomUUID } from 'node:crypto';
import { documentDay } from '../../../shared/documents/validity.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import type { ReceptionJob } from '../../../shared/reception/reception-records.ts';
import type { ReceptionSettings } from '../../../shared/reception/settings-schema.ts';
import { cutText } from '../../../shared/text.ts';
import type { Message } from '../../../shared/types.ts';
import { type ReceptionCore, ReplyOutdated, type Run } from './core.ts';
import { buildReceptionContext, type ReceptionContext } from './decision/context.ts';
import type { ReceptionDecision } from './decision/model-decision.ts';
import { clientMessageIdOf, reviewHash } from './job-keys.ts';
import { toConfirm } from './review-sign.ts';

/** Has a person look at the reply, or sends it: in the demo if the owner wants so, elsewhere once it was confirmed. */
export async function dispatchDecision(
  core: ReceptionCore,
  run: Run,
  context: ReceptionContext,
  settings: ReceptionSettings,
  decision: ReceptionDecision,
): Promise<void> {
  const { repository } = core.needs;
  const { signal } = run.fence;
  const isWanted = async () => !signal.aborted && (await core.isValid(run.job));
  if (!(await isWanted()) || !(await isUnchanged(core, run.job))) {
    throw new ReplyOutdated('对话、资料或接管状态已变化，取消旧回复');
  }
  run.job = await withDecision(core, run.job, context, settings, decision);
  if (!run.job.reviewed) {
    const account = await repository.getAccount(run.job.owner, run.job.accountId);
    if (settings.deliveryMode === 'review' || account?.provider !== 'demo') return putUpForReview(core, run);
  } else if (run.job.reviewedReplyHash !== reviewHash(run.job)) {
    throw new ReplyOutdated('回复内容或依据已变化，原确认不能复用');
  }

  const isReserved = await core.chains.run(`owner:${run.job.owner}`, async () => {
    if (!(await isWanted())) throw new ReplyOutdated('任务已取消');
    return reserve(core, run, settings);
  });
  if (!isReserved) return core.handOff(run.job, '已达今日自动回复上限');
  const message = await send(core, run.job, context);
  const sent = afterSend(run.job, message);
  await updateConversation(core, sent, context, decision);
  if (sent.reviewed) await core.endForPerson(sent, '业务员已确认发送，客户由人工接管');
  else await core.saveJob(sent);
}

async function isUnchanged(core: ReceptionCore, job: ReceptionJob): Promise<boolean> {
  return (await buildReceptionContext(core.needs, job)).contextHash === job.contextHash;
}

async function withDecision(
  core: ReceptionCore,
  job: ReceptionJob,
  { imageAssets }: ReceptionContext,
  { providerId }: ReceptionSettings,
  decision: ReceptionDecision,
): Promise<ReceptionJob> {
  const profile = providerId ? await core.needs.repository.getAiProfile(job.owner, providerId) : null;
  const isHandoff = decision.action === 'handoff';
  const reason = cutText(decision.reason, 300);
  return {
    ...job,
    reply: decision.reply,
    summary: cutText(decision.summary, 1000),
    reason,
    sources: decision.sources,
    commercial: decision.commercial ?? [],
    handoffAfterSend: isHandoff,
    needsHuman: decision.needsHuman || isHandoff,
    handoffReason: reason,
    selectedProductId: decision.selectedProductId,
    providerId,
    model: profile?.model,
    media: decision.imageProductId ? mediaOf(decision.imageProductId, imageAssets) : undefined,
  };
}

/** The same the other way round, for a reply that was written before. */
export function decisionOf(job: ReceptionJob): ReceptionDecision {
  return {
    action: job.handoffAfterSend ? 'handoff' : 'reply',
    reply: job.reply ?? '',
    summary: job.summary || '待核实',
    reason: job.handoffReason ?? '',
    sources: job.sources ?? [],
    commercial: job.commercial,
    needsHuman: job.needsHuman ?? false,
    imageProductId: job.media?.productId,
    selectedProductId: job.selectedProductId,
  };
}

function mediaOf(productId: string, images: ReceptionContext['imageAssets']): ReceptionJob['media'] {
  const image = images.get(productId);
  if (!image) throw new DomainError('RECEPTION_IMAGE_MISSING', 409, '所选产品图片已不可用');
  return { productId, imageId: image.imageId, fileName: `product-${image.imageId.slice(0, 12)}.jpg` };
}

async function putUpForReview(core: ReceptionCore, run: Run): Promise<void> {
  await core.advance(run, { status: 'review', reason: toConfirm });
  const { owner, conversationRevision, summary = '' } = run.job;
  await core.inChat(run.job, async (state) => {
    if (state.revision === conversationRevision) await core.saveState(owner, { ...state, summary });
  });
}

/** Takes one of the day's places. On the chain of the owner, so that two replies never share the last one. */
async function reserve(core: ReceptionCore, run: Run, settings: ReceptionSettings): Promise<boolean> {
  const { owner } = run.job;
  const budgetDay = documentDay(new Date(core.needs.clock.now()));
  if ((await core.store.reservations(owner, budgetDay)) >= settings.dailyLimit) return false;
  await core.advance(run, { status: 'queued', budgetDay });
  return true;
}

function send(core: ReceptionCore, job: ReceptionJob, { imageAssets }: ReceptionContext): Promise<Message> {
  const { accountId, conversationId, reply = '', media } = job;
  const target = {
    accountId,
    conversationId,
    clientMessageId: clientMessageIdOf(job),
    receptionJobId: job.id,
  };
  const image = media && imageAssets.get(media.productId);
  if (!media || !image) return core.needs.channels.sendMessage({ ...target, body: reply });
  return core.needs.channels.sendMedia({
    ...target,
    kind: 'image',
    fileName: media.fileName,
    mimeType: 'image/jpeg',
    buffer: image.bytes,
    caption: reply,
  });
}

function afterSend(job: ReceptionJob, { id: messageId }: Message): ReceptionJob {
  const { handoffAfterSend, needsHuman, handoffReason, media } = job;
  let reason = media ? 'AI 已发送产品图片' : 'AI 已回复';
  if (needsHuman) reason = `已回复，部分需求待人工：${handoffReason}`;
  if (handoffAfterSend) reason = `已告知客户，等待人工：${handoffReason}`;
  return { ...job, status: handoffAfterSend ? 'handoff' : 'sent', reason, messageId };
}

/** Unless a person has taken over while the reply was leaving. */
async function updateConversation(
  core: ReceptionCore,
  job: ReceptionJob,
  { facts }: ReceptionContext,
  decision: ReceptionDecision,
): Promise<void> {
  const { owner, conversationId, messageIds, needsHuman, handoffAfterSend, handoffReason = '' } = job;
  await core.inChat(job, async (state) => {
    if (state.revision !== job.conversationRevision) return;
    const selectedProductId =
      decision.selectedProductId ??
      decision.imageProductId ??
      facts.referencedProductId ??
      state.selectedProductId;
    if (handoffAfterSend) core.fences.fence(conversationId);
    await core.saveState(owner, {
      ...state,
      summary: cutText(decision.summary, 1000),
      needsHuman: state.needsHuman || needsHuman === true,
      reason: needsHuman ? handoffReason : state.reason,
      pendingIds: (state.pendingIds ?? []).filter((id) => !messageIds.includes(id)),
      ...(selectedProductId && { selectedProductId }),
      catalogueProductIds: facts.recentCatalogueProductIds,
      ...(handoffAfterSend && { paused: true, revision: randomUUID() }),
    });
    if (handoffAfterSend) await core.cancelJobs(owner, '需要业务员接手', conversationId);
  });
}
