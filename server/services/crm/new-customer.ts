import { normalizeCustomerPhone } from '../../../shared/crm/customer-identity.ts';
import type { NewCustomer } from '../../../shared/crm/customer-inputs.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import type { Contact } from '../../../shared/types.ts';
import type { Repository } from '../../db/repository.ts';

/** Somebody whose number the user types. It may first be called: the channel is asked for its address before the first chat. */
export async function addCustomer(
  repository: Repository,
  owner: string,
  { accountId, name: displayName, phone: typed }: NewCustomer,
): Promise<Contact> {
  const account = await repository.getAccount(owner, accountId);
  if (!account) throw new DomainError('ACCOUNT_NOT_FOUND', 404, '账号不存在或无权使用');
  const phone = normalizeCustomerPhone(typed);
  if (!phone) throw new DomainError('CUSTOMER_PHONE', 422, '请填写带 + 和国家码的有效号码');
  return repository.upsertContact({
    accountId,
    displayName,
    typedName: displayName,
    phone,
    source: account.provider,
    origin: 'manual',
  });
}
