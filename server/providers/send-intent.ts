import { DomainError } from '../../shared/domain-error.ts';
import type { Repository } from '../db/repository.ts';
import type { OutgoingSend, SendCommand } from './channel-provider.ts';

/** What AI reception has to say about sending. */
export interface ReceptionHooks {
  /**
   * Refuses an automatic reply that is no longer wanted. A preflight changes nothing; without it the reply counts as
   * on its way, and the function that comes back stops it at the last moment.
   */
  receptionGuard(command: SendCommand, preflight: boolean): Promise<() => void>;
  /** A person writes here: automatic replies in the conversation stop. */
  manualIntent(accountId: string, conversationId: string): Promise<void>;
  /** Whether auto-chat may still answer on this account by itself. */
  legacyAllowed(accountId: string): Promise<boolean>;
}

const autoChatPrefix = 'autochat-';

/** Finds out who speaks, before anything else of a send: a person silences the machines even if the send fails. */
export async function settleIntent(
  repository: Repository,
  reception: ReceptionHooks | undefined,
  send: OutgoingSend,
): Promise<void> {
  const { accountId, conversationId, clientMessageId, receptionJobId } = send.command;
  requireReceptionJob(send.command);
  // AI reception checks its own replies when their turn has come.
  if (receptionJobId) return;
  if (isAutoChat(send.command)) {
    const draft = await repository.autoChatDraftOfAnyOwner(clientMessageId.slice(autoChatPrefix.length));
    if (draft?.accountId !== accountId || draft.conversationId !== conversationId) {
      throw cancelled('旧自动回复缺少可核实的任务来源');
    }
    if (!(await confirmedByPerson(repository, send))) {
      await requireLegacyAllowed(reception, accountId, 'AI 接待已开启，旧自动回复已停用');
      return;
    }
  }
  await reception?.manualIntent(accountId, conversationId);
}

/** The same questions once more, when the message's turn has come. Gives the last check of an automatic reply. */
export async function checkIntent(
  repository: Repository,
  reception: ReceptionHooks | undefined,
  send: OutgoingSend,
): Promise<(() => Promise<() => void>) | undefined> {
  const { command } = send;
  if (isAutoChat(command) && !(await confirmedByPerson(repository, send))) {
    const refusal = '旧自动发送已停用，请使用 AI 接待或人工确认草稿';
    await requireLegacyAllowed(reception, command.accountId, refusal);
  }
  if (send.kind === 'template') return undefined;
  requireReceptionJob(command);
  if (!command.receptionJobId) return undefined;
  if (!reception) throw cancelled('AI 接待未就绪');
  await reception.receptionGuard(command, true);
  return () => reception.receptionGuard(command, false);
}

function isAutoChat({ clientMessageId }: SendCommand): boolean {
  return clientMessageId.startsWith(autoChatPrefix);
}

function requireReceptionJob({ clientMessageId, receptionJobId }: SendCommand): void {
  if (clientMessageId.startsWith('reception-') && !receptionJobId) throw cancelled('自动回复任务标记缺失');
}

async function requireLegacyAllowed(
  reception: ReceptionHooks | undefined,
  accountId: string,
  refusal: string,
): Promise<void> {
  if (reception && !(await reception.legacyAllowed(accountId))) {
    throw new DomainError('RECEPTION_EXCLUSIVE', 409, refusal);
  }
}

/** Whether a person confirmed this auto-chat draft, word for word. A confirmation that no longer fits is refused. */
async function confirmedByPerson(repository: Repository, { kind, command }: OutgoingSend): Promise<boolean> {
  const { accountId, conversationId, clientMessageId, manualDraftId } = command;
  if (!manualDraftId) return false;
  const account = await repository.accountOfAnyOwner(accountId);
  const draft = account?.ownerUserId
    ? await repository.getAutoChatDraft(account.ownerUserId, manualDraftId)
    : null;
  const isConfirmed =
    draft !== null &&
    clientMessageId === `${autoChatPrefix}${draft.id}` &&
    draft.accountId === accountId &&
    draft.conversationId === conversationId &&
    // It may have waited for its channel, and its writer has thought better of it.
    draft.status !== 'dismissed' &&
    kind === 'text' &&
    command.body === draft.body;
  if (!isConfirmed) throw cancelled('人工确认的旧草稿内容或来源已变化');
  return true;
}

function cancelled(message: string): DomainError {
  return new DomainError('RECEPTION_CANCELLED', 409, message);
}
