import { DomainError } from '../../shared/domain-error.ts';
import type { Account } from '../../shared/types.ts';
import type { Repository } from '../db/repository.ts';

/**
 * Why the account may not come online with this number, if another one holds it. Of two that are only on their way, as after
 * a break in the network, it belongs to the one that was online last with it.
 */
export async function takenNumber(
  repository: Pick<Repository, 'findActiveAccountByPhone'>,
  account: Pick<Account, 'id' | 'phone' | 'lastConnectedAt'>,
  phone: string,
): Promise<DomainError | undefined> {
  const other = await repository.findActiveAccountByPhone(phone, account.id);
  if (!other) return undefined;
  const wasLast = account.phone === phone && (account.lastConnectedAt ?? '') > (other.lastConnectedAt ?? '');
  if (other.status !== 'connected' && wasLast) return undefined;
  const message = `This WhatsApp number is already active on account “${other.name}”; pause that account before switching channels`;
  return new DomainError('PHONE_ACTIVE_ON_OTHER_ACCOUNT', 409, message);
}
