import { createHash } from 'node:crypto';
import {
  type AccountRemovalImpact,
  type AccountRemovalRequest,
  type AccountRemovalResult,
  accountRemovalConfirmation,
  accountRemovalSchema,
} from '../../../shared/accounts/account-removal.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import type { Account } from '../../../shared/types.ts';
import {
  conversationIds,
  countRecords,
  deleteAccountRecords,
  fileKeys,
  findReceipt,
  insertReceipt,
  lockAccount,
  pendingReceipts,
  type RemovalReceipt,
  referencingRules,
  settleReceipt,
  taskIds,
  unusedFiles,
} from '../../db/accounts/account-removal-rows.ts';
import { channelAccounts } from '../../db/accounts/channel-accounts.ts';
import type { Database, DatabaseTransaction } from '../../db/engine/database.ts';
import { retryTransaction } from '../../db/engine/retry-transaction.ts';

/** The quotations that are being written in the account's conversations. */
export interface QuotationDrafts {
  list(owner: string): readonly { conversationId?: string | null | undefined }[];
  /** Refuses drafts for these conversations until the function that it gives is called. */
  beginConversationRemoval(conversations: readonly string[]): () => void;
  removeConversations(owner: string, conversations: readonly string[]): Promise<void>;
}

/** By its ids, since the rows are gone. */
export interface RemovedAccount {
  owner: string;
  accountId: string;
  conversations: readonly string[];
  /** What was to do there, or was suggested. */
  tasks: readonly string[];
}

/** What is asked of those who work with the account. An optional member belongs to a feature that may be absent. */
export interface AccountRemovalNeeds {
  database: Database;
  /** Keeps the account from sending until the function that it gives is called. */
  beginRemoval(accountId: string): Promise<() => void>;
  disconnect(accountId: string): Promise<void>;
  /** Stops what works on the account by itself. */
  beforeDelete?(owner: string, accountId: string, conversations: readonly string[]): Promise<void>;
  /** Takes it up again: the account stays. */
  afterRefusal?(accountId: string): Promise<void>;
  /** Drops what is kept of the account beside the database. */
  afterDelete?(removed: RemovedAccount): Promise<void>;
  /** Drops what still waits to be sent. */
  forgetQueue(accountId: string): Promise<void>;
  /** A missing file counts as removed, here and below. */
  removeMedia(storageKey: string): Promise<void>;
  removeAvatar?(storageKey: string): Promise<void>;
  quotationDrafts?: QuotationDrafts | undefined;
}

/**
 * Removes an account with everything stored under it: exactly what the user was shown, and once for each request. The
 * rows and a receipt change in one transaction; the receipt then leads through the files, after a crash too.
 */
export class AccountRemovalService {
  /** The accounts that are being removed right now. */
  readonly removing = new Set<string>();
  readonly #needs: AccountRemovalNeeds;

  constructor(needs: AccountRemovalNeeds) {
    this.#needs = needs;
  }

  /** For an account without records, which was deleted by itself: who answers customers there must forget it too. */
  async forget(owner: string, accountId: string): Promise<void> {
    await this.#needs.beforeDelete?.(owner, accountId, []);
    await this.#needs.afterDelete?.({ owner, accountId, conversations: [], tasks: [] });
  }

  async preview(
    owner: string,
    accountId: string,
    handle: DatabaseTransaction = this.#needs.database,
  ): Promise<AccountRemovalImpact> {
    const { id, phone, name } = await existingAccount(handle, owner, accountId);
    const counts = await countRecords(handle, id);
    const conversations = new Set<unknown>(await conversationIds(handle, id));
    const allDrafts = this.#needs.quotationDrafts?.list(owner) ?? [];
    const drafts = allDrafts.filter((draft) => conversations.has(draft.conversationId)).length;
    const routingRules = await referencingRules(handle, owner, id);
    return {
      ...counts,
      drafts,
      routingReferences: routingRules.length,
      routingRules,
      canDelete: [...Object.values(counts), drafts, routingRules.length].every((count) => count === 0),
      canDeleteHistory: routingRules.every(({ owned }) => owned),
      impactToken: hash({ owner, id, phone, name, counts, drafts, routingRules }),
    };
  }

  /** What an earlier request with this id left, if it was the same one. */
  async receipt(
    owner: string,
    accountId: string,
    requestId: string,
    requestHash: string,
  ): Promise<RemovalReceipt | null> {
    const receipt = await findReceipt(this.#needs.database, requestId);
    if (!receipt) return null;
    const { details } = receipt;
    const isSame =
      details.owner === owner && details.accountId === accountId && details.requestHash === requestHash;
    if (isSame) return receipt;
    throw new DomainError('ACCOUNT_DELETE_REQUEST_CONFLICT', 409, '删除请求编号不一致，请重新核对账号');
  }

  async remove(owner: string, accountId: string, body: unknown): Promise<AccountRemovalResult> {
    const { database } = this.#needs;
    const request = accountRemovalSchema.parse(body);
    const requestHash = hash(request);
    const earlier = await this.receipt(owner, accountId, request.requestId, requestHash);
    if (earlier) {
      if (await channelAccounts.getAccount(database, owner, accountId)) {
        const message = '此账号已从备份恢复，请重新查看范围后发起新的删除请求';
        throw new DomainError('ACCOUNT_DELETE_RESTORED', 409, message);
      }
      return this.#finish(earlier);
    }
    this.#refuseSecondRemoval(accountId);
    const account = await existingAccount(database, owner, accountId);
    checkRequest(request, account, await this.preview(owner, accountId));
    // Another request may have come as far meanwhile.
    this.#refuseSecondRemoval(accountId);
    this.removing.add(accountId);
    try {
      const resumeSending = await this.#needs.beginRemoval(accountId);
      try {
        await this.#deleteRecords(owner, account, request, requestHash);
        const receipt = await findReceipt(database, request.requestId);
        if (!receipt) throw new Error('Removal receipt was not persisted');
        return await this.#finish(receipt);
      } finally {
        resumeSending();
      }
    } finally {
      this.removing.delete(accountId);
    }
  }

  #refuseSecondRemoval(accountId: string): void {
    if (!this.removing.has(accountId)) return;
    throw new DomainError('ACCOUNT_DELETE_BUSY', 409, '该账号正在删除，请稍候再核查结果');
  }

  async #deleteRecords(
    owner: string,
    account: Account,
    request: AccountRemovalRequest,
    requestHash: string,
  ): Promise<void> {
    const { database, disconnect, beforeDelete, afterRefusal, quotationDrafts } = this.#needs;
    const { id: accountId } = account;
    await disconnect(accountId);
    const conversations = await conversationIds(database, accountId);
    // Kept after a success: somebody may still have one of the conversations open.
    const allowDrafts = quotationDrafts?.beginConversationRemoval(conversations);
    try {
      await beforeDelete?.(owner, accountId, conversations);
      await retryTransaction(database, async (transaction) => {
        if (!(await lockAccount(transaction, owner, accountId))) {
          throw new DomainError('ACCOUNT_NOT_FOUND', 404, '账号已被移除');
        }
        // Only what the user was shown may go: the account could have got more while it was disconnected.
        checkRequest(request, account, await this.preview(owner, accountId, transaction));
        await insertReceipt(transaction, request.requestId, {
          owner,
          accountId,
          requestHash,
          conversations: await conversationIds(transaction, accountId),
          tasks: await taskIds(transaction, accountId),
          media: await fileKeys(transaction, 'media', accountId),
          avatars: await fileKeys(transaction, 'avatars', accountId),
        });
        await deleteAccountRecords(transaction, owner, accountId);
      });
    } catch (error) {
      allowDrafts?.();
      await afterRefusal?.(accountId);
      throw error;
    }
  }

  /** The account is gone by now, so a clean-up that fails is left to a repeat or to the next start. */
  async #finish(receipt: RemovalReceipt): Promise<AccountRemovalResult> {
    await this.cleanup(receipt).catch(() => {});
    return { deleted: true, requestId: receipt.id, cleanupPending: await this.pending(receipt.id) };
  }

  async pending(requestId: string): Promise<boolean> {
    return (await findReceipt(this.#needs.database, requestId))?.result === 'cleanup_pending';
  }

  /** Can run any number of times. */
  async cleanup(receipt: RemovalReceipt): Promise<void> {
    if (receipt.result !== 'cleanup_pending') return;
    const { database, forgetQueue, afterDelete, quotationDrafts, removeMedia, removeAvatar } = this.#needs;
    const { owner, accountId, conversations = [], tasks = [], media = [], avatars = [] } = receipt.details;
    // A backup has brought the account back, and its files belong to it again.
    if (await channelAccounts.accountOfAnyOwner(database, accountId)) {
      await settleReceipt(database, receipt, 'restored');
      return;
    }
    await forgetQueue(accountId);
    await quotationDrafts?.removeConversations(owner, conversations);
    await afterDelete?.({ owner, accountId, conversations, tasks });
    for (const key of await unusedFiles(database, 'media', media)) await removeMedia(key);
    for (const key of await unusedFiles(database, 'avatars', avatars)) await removeAvatar?.(key);
    await settleReceipt(database, receipt, 'success');
  }

  /** Finishes at the start what an earlier run left. */
  async resumeCleanup(): Promise<void> {
    for (const receipt of await pendingReceipts(this.#needs.database)) {
      await this.cleanup(receipt).catch(() => {});
    }
  }
}

async function existingAccount(
  handle: DatabaseTransaction,
  owner: string,
  accountId: string,
): Promise<Account> {
  const account = await channelAccounts.getAccount(handle, owner, accountId);
  if (!account) throw new DomainError('ACCOUNT_NOT_FOUND', 404, '账号不存在或无权访问');
  return account;
}

/** Refuses a request that does not fit the account as it is now. */
function checkRequest(
  request: AccountRemovalRequest,
  { phone, name }: Account,
  impact: AccountRemovalImpact,
): void {
  if (!accountRemovalConfirmation(phone || name, request.confirmation, Boolean(phone))) {
    const message = phone ? '请输入此账号完整手机号（含国家码）确认' : '请输入完整账号名称确认';
    throw new DomainError('ACCOUNT_DELETE_CONFIRMATION', 422, message);
  }
  if (request.impactToken !== impact.impactToken) {
    throw new DomainError('ACCOUNT_DELETE_CHANGED', 409, '账号记录已变化，请重新查看删除范围后确认');
  }
  if (!impact.canDeleteHistory) {
    const message = '有其他用户或共享路由引用该账号，请先由路由负责人调整';
    throw new DomainError('ACCOUNT_ROUTING_SHARED', 409, message);
  }
  if (impact.routingReferences > 0 && !request.removeRoutingRules) {
    const message = '请确认同时删除引用此账号的路由规则，或先调整路由';
    throw new DomainError('ACCOUNT_ROUTING_CONFIRM', 422, message);
  }
}

function hash(value: object): string {
  return createHash('sha256').update(JSON.stringify(value)).digest('hex');
}
