import { createHash } from 'node:crypto';
import { DomainError } from '../../../shared/domain-error.ts';
import type { ReceptionJob } from '../../../shared/reception/reception-records.ts';
import type { SendCommand } from '../../providers/channel-provider.ts';
import type { ReceptionCore } from './core.ts';
import { authorizeReceptionReply } from './decision/authorized-answers.ts';
import { buildReceptionContext, type ReceptionContext } from './decision/context.ts';
import { asksForAttachment, withAttachmentNotice } from './decision/customer-texts.ts';
import { clientMessageIdOf, reviewHash } from './job-keys.ts';

/**
 * The last word on a reply whose turn has come: just this text, on just these grounds, and still wanted. The function that
 * it gives is called by the channel right before its request, when nothing can come in between any more.
 */
export async function beforeDispatch(
  core: ReceptionCore,
  command: SendCommand,
  preflight = false,
): Promise<() => void> {
  const { receptionJobId, accountId } = command;
  if (!receptionJobId) throw cancelled('自动回复标记缺失');
  const account = await core.needs.repository.accountOfAnyOwner(accountId);
  const job = account?.ownerUserId ? await core.store.job(account.ownerUserId, receptionJobId) : null;
  if (!account || !job || !isCommandOf(job, command)) throw cancelled('自动回复任务已失效');
  checkAttachment(job, command);

  const hasMoved = core.fences.watch(job.owner, job.conversationId);
  const context = await buildReceptionContext(core.needs, job);
  if (!(await core.isValid(job)) || context.contextHash !== job.contextHash) {
    throw cancelled('自动回复已暂停，或对话和业务资料已变化');
  }
  if (job.reviewed && job.reviewedReplyHash !== reviewHash(job)) {
    throw cancelled('原人工确认不适用于当前回复');
  }
  const { deliveryMode } = await core.store.settings(job.owner);
  if (!job.reviewed && (deliveryMode !== 'automatic' || account.provider !== 'demo')) {
    throw cancelled('此渠道需要业务员明确确认发送');
  }
  if (!isStillAuthorized(job, context)) throw cancelled('商业授权或适用条件已改变');
  if (account.status !== 'connected') {
    throw new DomainError('RECEPTION_OFFLINE', 409, '账号未连接，已停止自动回复');
  }
  if (preflight) return () => {};

  if (!(await core.moveJob({ ...job, status: 'dispatching' }, ['queued']))) {
    throw cancelled('自动回复任务已失效');
  }
  return () => {
    if (core.isStopped || hasMoved()) throw cancelled('发送前已被人工接管或关闭');
    core.dispatching.add(job.id);
  };
}

function cancelled(message: string): DomainError {
  return new DomainError('RECEPTION_CANCELLED', 409, message);
}

function isCommandOf(job: ReceptionJob, command: SendCommand): boolean {
  const text = 'body' in command ? command.body : 'caption' in command ? command.caption : undefined;
  return (
    job.status === 'queued' &&
    job.accountId === command.accountId &&
    job.conversationId === command.conversationId &&
    command.clientMessageId === clientMessageIdOf(job) &&
    text === job.reply
  );
}

function checkAttachment({ media }: ReceptionJob, command: SendCommand): void {
  if (!media) {
    if ('buffer' in command) throw cancelled('未授权附件发送');
    return;
  }
  const isPicture =
    'buffer' in command &&
    command.kind === 'image' &&
    command.mimeType === 'image/jpeg' &&
    command.fileName === media.fileName &&
    createHash('sha256').update(command.buffer).digest('hex') === media.imageId;
  if (!isPicture) throw cancelled('产品图片与已核实资料不符');
}

/** Whether the approvals of today still lead to the very same sentences. */
function isStillAuthorized(job: ReceptionJob, context: ReceptionContext): boolean {
  const { businessAuthorizations, authorizationContext, language, messages } = context;
  const authorized = authorizeReceptionReply(
    job.commercial ?? [],
    businessAuthorizations,
    authorizationContext,
    language,
  );
  if (!('text' in authorized)) return false;
  if (!authorized.text) return true;
  const wantsAttachment = asksForAttachment(messages.filter(({ id }) => job.messageIds.includes(id)));
  const expected = wantsAttachment ? withAttachmentNotice(authorized.text, language) : authorized.text;
  return expected === job.reply;
}
