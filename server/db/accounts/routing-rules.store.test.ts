import { expect, test } from 'vitest';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { Repository } from '../repository.ts';

const database = await testDatabase();
const repository = new Repository(database);
const owner = 'anna';

test('the first rule that fits decides on the account', async () => {
  const online = await buildAccount(database, { ownerUserId: owner });
  const offline = await buildAccount(database, { ownerUserId: owner });
  await repository.updateAccountStatus(online.id, 'connected');
  const rule = {
    name: 'Rule',
    leadType: '',
    region: '',
    preferredAccountId: online.id,
    fallbackAccountId: null,
    priority: 100,
    enabled: true,
    ownerUserId: owner,
  };
  await repository.createRoutingRule({ ...rule, name: 'all', priority: 200 });
  await repository.createRoutingRule({ ...rule, name: 'disabled', enabled: false });
  await repository.createRoutingRule({
    ...rule,
    name: 'samples',
    leadType: 'sample',
    preferredAccountId: offline.id,
    fallbackAccountId: online.id,
  });
  await repository.createRoutingRule({
    ...rule,
    name: 'samples to Europe',
    leadType: 'sample',
    region: 'EU',
    preferredAccountId: offline.id,
    priority: 50,
  });
  const cases = [
    ['sample', 'EU', 'samples to Europe', 'no_online_account', undefined],
    ['sample', 'eu', 'samples', 'fallback_online', online.id],
    ['sample', '', 'samples', 'fallback_online', online.id],
    ['Sample', 'EU', 'all', 'preferred_online', online.id],
    ['', '', 'all', 'preferred_online', online.id],
  ] as const;
  for (const [leadType, region, name, reason, accountId] of cases) {
    const { rule, selectionReason, account } = await repository.resolveRouting(owner, leadType, region);
    expect([rule?.name, selectionReason, account?.id], `${leadType}/${region}`).toEqual([
      name,
      reason,
      accountId,
    ]);
  }
  expect(await repository.resolveRouting('ben', 'sample', 'EU')).toEqual({
    rule: null,
    preferred: null,
    fallback: null,
    account: null,
    selectionReason: null,
  });
});

test('a rule is changed and deleted by its owner only', async () => {
  const { id: preferredAccountId } = await buildAccount(database);
  const input = {
    name: 'Rule',
    leadType: '',
    region: '',
    preferredAccountId,
    fallbackAccountId: null,
    priority: 0,
    enabled: true,
  };
  const { id } = await repository.createRoutingRule({ ...input, ownerUserId: 'cai' });
  expect(await repository.updateRoutingRule('ben', id, input)).toBeNull();
  expect(await repository.deleteRoutingRule('ben', id)).toBe(false);
  const changed = await repository.updateRoutingRule('cai', id, { ...input, name: 'New', enabled: false });
  expect(changed).toMatchObject({ name: 'New', enabled: false, priority: 0 });
  expect(await repository.listRoutingRules('cai')).toEqual([changed]);
  expect(await repository.deleteRoutingRule('cai', id)).toBe(true);
  expect(await repository.deleteRoutingRule('cai', id)).toBe(false);
});
