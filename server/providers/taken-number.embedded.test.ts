import { expect, test } from 'vitest';
import { buildAccount } from '../../test/builders/accounts.ts';
import { testDatabase } from '../../test/engines/test-database.ts';
import { Repository } from '../db/repository.ts';
import { takenNumber } from './taken-number.ts';

const repository = new Repository(await testDatabase());

test('a number whose account is offline for a moment goes to none that was online with another', async () => {
  const [phone, other] = ['+8613800138000', '+8613900139000'];
  const holder = await buildAccount(repository.database, { phone, provider: 'meta' });
  const { id } = await buildAccount(repository.database, { phone: other });
  for (const account of [holder.id, id]) await repository.updateAccountStatus(account, 'connected');
  await repository.updateAccountStatus(holder.id, 'connecting');
  const decide = async (account: string, wanted: string) => {
    const stored = await repository.accountOfAnyOwner(account);
    return stored && (await takenNumber(repository, stored, wanted))?.code;
  };
  expect(await decide(id, phone)).toBe('PHONE_ACTIVE_ON_OTHER_ACCOUNT');
  expect(await decide(holder.id, phone)).toBeUndefined();
});
