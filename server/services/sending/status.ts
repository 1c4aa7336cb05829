import { sendStateText } from '../../../shared/messages/send-state.ts';
import type {
  RetainedSend,
  SendQueueStatus,
  WaitingSend,
} from '../../../shared/sending/send-queue-status.ts';
import type { OutgoingSend } from '../../providers/channel-provider.ts';
import { recordingText } from '../../providers/send-outcome.ts';
import { lockedUntil } from './new-chat-lock.ts';
import type { QueueState } from './queue-state.ts';
import { documentText } from './refusals.ts';
import { isReceptionReply, jobId, type SendJob } from './send-job.ts';

const TEN_MINUTES_MS = 600_000;
const MOST_NEW_CONVERSATIONS = 10;
const MOST_EQUAL_TEXTS = 30;

export async function status(queue: QueueState, owner: string): Promise<SendQueueStatus> {
  const isOwn = (job: SendJob) => job.owner === owner;
  const active = new Set([...queue.jobs, ...queue.settling].filter(isOwn));
  const retained = queue.retained.filter(({ isDismissed }) => !isDismissed);
  const shown = [...retained, ...queue.jobs.filter(({ state }) => state === 'sent')].filter(isOwn);
  return {
    settings: queue.needs.settings.settings(owner),
    warnings: await warnings(queue, owner),
    queued: active.size,
    waiting: queue.jobs.filter((job) => isOwn(job) && job.state === 'queued').map(describeWaiting),
    failed: await describe(queue, owner, shown),
  };
}

function describeWaiting(job: SendJob): WaitingSend {
  const { clientMessageId, conversationId } = job.command;
  const fileName = job.kind === 'media' ? job.command.fileName : '';
  const body = [fileName, describeContent(job)].filter(Boolean).join('\n');
  return { id: clientMessageId, conversationId, body, sentAt: job.createdAt };
}

async function warnings(queue: QueueState, owner: string): Promise<string[]> {
  const now = queue.clock.now();
  const newConversations = await queue.needs.repository.countConversationsSince(owner, now - TEN_MINUTES_MS);
  const own = queue.recentHistory().filter((entry) => entry.owner === owner);
  const repeats = Object.values(Object.groupBy(own, ({ template }) => template));
  return [
    ...(newConversations > MOST_NEW_CONVERSATIONS ? ['10 分钟内新建会话超过 10 个，请控制主动联系频率'] : []),
    ...(repeats.some((entries = []) => entries.length > MOST_EQUAL_TEXTS)
      ? ['同一模板消息 1 小时内已发送超过 30 条，请避免群发']
      : []),
  ];
}

async function describe(queue: QueueState, owner: string, jobs: SendJob[]): Promise<RetainedSend[]> {
  if (jobs.length === 0) return [];
  const { repository } = queue.needs;
  const accounts = new Map((await repository.listAccounts(owner)).map((account) => [account.id, account]));
  const messages = await repository.findSends(jobs.map(({ command }) => command));
  const messageIds = new Map(messages.map((message) => [jobId(message), message.id]));
  const conversations = new Set(jobs.map(({ command }) => command.conversationId));
  const customers = await repository.listCustomerNames(owner, [...conversations]);
  const describeJob = async (job: SendJob): Promise<RetainedSend> => {
    const { accountId, conversationId } = job.command;
    const account = accounts.get(accountId);
    const locked = account ? await lockedUntil(queue, job, account) : null;
    const state = job.state === 'sent' || job.state === 'unknown' ? job.state : 'failed';
    return {
      id: job.id,
      conversationId,
      accountId,
      accountName: account?.name ?? '原账号已移除',
      customerName: customers.get(conversationId) ?? '原会话已移除',
      createdAt: job.createdAt,
      messageId: messageIds.get(job.id) ?? null,
      body: describeContent(job),
      attachmentName: job.kind === 'media' ? job.command.fileName : null,
      state,
      canResend: !locked && job.canResend !== false && !job.document && !isReceptionReply(job.command),
      lockedUntil: locked,
      reason: reasonOf(job, state),
    };
  };
  return Promise.all(jobs.map(describeJob));
}

function reasonOf({ reason, document }: SendJob, state: RetainedSend['state']): string {
  if (state === 'sent') return recordingText;
  return reason ?? (document ? documentText(state) : sendStateText(state));
}

function describeContent(send: OutgoingSend): string {
  switch (send.kind) {
    case 'text':
      return send.command.body;
    case 'media':
      return send.command.caption;
    case 'template': {
      const { templateName, languageCode, bodyParameters } = send.command;
      const parameters = bodyParameters.map((text, index) => `${index + 1}. ${JSON.stringify(text)}`);
      return [
        `[模板] ${templateName}`,
        `语言：${languageCode}`,
        `正文参数（按模板占位顺序）：${parameters.length === 0 ? '无' : ''}`,
        ...parameters,
      ].join('\n');
    }
  }
}
