import type { Request } from 'express';
import { DomainError } from '../../../shared/domain-error.ts';
import type { Account } from '../../../shared/types.ts';
import type { Repository } from '../../db/repository.ts';
import { ownerOf } from '../../http/owner.ts';

export interface AccountCheck {
  repository: Pick<Repository, 'getAccount'>;
  removal: {
    /** The accounts that are being removed right now. */
    removing: ReadonlySet<string>;
  };
}

/** The account of the caller that a route works on. One that is being removed is left alone, whoever asks. */
export async function ownedAccount(
  { repository, removal }: AccountCheck,
  request: Request,
  accountId: string,
): Promise<Account> {
  if (removal.removing.has(accountId)) {
    throw new DomainError('ACCOUNT_REMOVING', 409, '账号正在删除，请稍候');
  }
  const account = await repository.getAccount(ownerOf(request), accountId);
  if (!account) throw new DomainError('ACCOUNT_NOT_FOUND', 404, 'Account not found');
  return account;
}

/** The account to which a list is narrowed, or null for all of the caller's. */
export async function accountFilter(check: AccountCheck, request: Request): Promise<string | null> {
  const { accountId } = request.query;
  return typeof accountId === 'string' ? (await ownedAccount(check, request, accountId)).id : null;
}
