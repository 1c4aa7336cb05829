import { expect, test } from 'vitest';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { buildContact, randomPhone } from '../../../test/builders/contacts.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { Repository } from '../repository.ts';

const database = await testDatabase();
const repository = new Repository(database);

test('a new account has its defaults, and is found by its owner only', async () => {
  const account = await repository.createAccount({ name: 'Sales', provider: 'meta', ownerUserId: 'anna' });
  expect(account).toMatchObject({
    status: 'unconfigured',
    phone: null,
    purposeLabel: '',
    leadTypes: [],
    region: '',
    priority: 100,
    riskAccepted: false,
    createdAt: expect.stringMatching(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/),
  });
  const first = await buildAccount(database, {
    ownerUserId: 'anna',
    priority: 0,
    leadTypes: ['询盘'],
    riskAccepted: true,
  });
  const nobodys = await repository.createAccount({ name: 'Demo', provider: 'demo', ownerUserId: null });
  expect(await repository.listAccounts('anna')).toEqual([first, account]);
  expect(first).toMatchObject({ priority: 0, leadTypes: ['询盘'], riskAccepted: true });
  expect(await repository.getAccount('anna', account.id)).toEqual(account);
  for (const owner of ['ben', '']) {
    expect(await repository.getAccount(owner, account.id)).toBeNull();
    expect(await repository.listAccounts(owner)).toEqual([]);
  }
  expect(await repository.accountsOfAllOwners()).toEqual(expect.arrayContaining([first, account, nobodys]));
});

test('a status replaces QR code and error, and keeps phone and last connection', async () => {
  const { id } = await buildAccount(database);
  const waiting = await repository.updateAccountStatus(id, 'waiting_qr', { qrDataUrl: 'data:image/png' });
  expect(waiting).toMatchObject({ qrDataUrl: 'data:image/png', lastConnectedAt: null });
  const connected = await repository.updateAccountStatus(id, 'connected', { phone: '+4915112345678' });
  expect(connected).toMatchObject({
    phone: '+4915112345678',
    qrDataUrl: null,
    lastConnectedAt: connected.lastEventAt,
  });
  expect(connected.lastConnectedAt).not.toBeNull();
  const degraded = await repository.updateAccountStatus(id, 'degraded', { error: 'No route' });
  const { phone, lastConnectedAt } = connected;
  expect(degraded).toMatchObject({ phone, lastConnectedAt, lastError: 'No route' });
  expect(await repository.updateAccountStatus(id, 'reconnecting')).toMatchObject({ lastError: null });
  const until = (hours: number) => new Date(Date.now() + hours * 3_600_000).toISOString();
  const [over, running] = [until(-1), until(1)];
  expect(await repository.lockNewChats(id, running)).toBe(true);
  expect(await repository.accountOfAnyOwner(id)).toMatchObject({ newChatsLockedUntil: running });
  await repository.lockNewChats(id, over);
  expect(await repository.accountOfAnyOwner(id)).toMatchObject({ newChatsLockedUntil: null });
  await expect(repository.updateAccountStatus('missing', 'connected')).rejects.toThrow('Account not found');
});

test('a number counts as in use while another real account holds it, whoever owns that', async () => {
  const phone = randomPhone();
  const own = await buildAccount(database, { phone });
  const other = await buildAccount(database, { phone });
  const demo = await buildAccount(database, { phone, provider: 'demo' });
  for (const { id } of [own, demo]) await repository.updateAccountStatus(id, 'connected');
  const inUse = [];
  for (const status of [
    'connecting',
    'waiting_qr',
    'connected',
    'reconnecting',
    'degraded',
    'logged_out',
  ] as const) {
    await repository.updateAccountStatus(other.id, status);
    if (await repository.findActiveAccountByPhone(phone, own.id)) inUse.push(status);
  }
  expect(inUse).toEqual(['connecting', 'waiting_qr', 'connected', 'reconnecting']);
});

test('only an empty account can be deleted', async () => {
  const owner = 'anna';
  const { id: accountId } = await buildAccount(database, { ownerUserId: owner });
  await buildContact(database, { accountId });
  await expect(repository.deleteAccount(owner, accountId)).rejects.toMatchObject({
    code: 'ACCOUNT_HAS_REFERENCES',
    httpStatus: 409,
    message: '此账号已有业务记录，请停用并保留记录；仅空账号可永久删除。',
  });
  const fallback = await buildAccount(database, { ownerUserId: owner });
  const rule = await repository.createRoutingRule({
    name: 'Europe',
    leadType: '',
    region: '',
    preferredAccountId: accountId,
    fallbackAccountId: fallback.id,
    priority: 100,
    enabled: true,
    ownerUserId: owner,
  });
  await expect(repository.deleteAccount(owner, fallback.id)).rejects.toThrow(
    '此账号被路由规则引用，请先调整规则。',
  );
  expect(await repository.accountRemovalImpact(owner, accountId)).toEqual({
    contacts: 1,
    conversations: 0,
    messages: 0,
    documents: 0,
    events: 0,
    routingReferences: 1,
    canDelete: false,
  });

  await repository.deleteRoutingRule(owner, rule.id);
  await repository.setSessionValue(fallback.id, 'creds', 'main', 'sealed');
  await repository.deleteAccount('a stranger', fallback.id);
  expect(await repository.accountOfAnyOwner(fallback.id)).toEqual(fallback);
  await repository.deleteAccount(owner, fallback.id);
  expect(await repository.accountOfAnyOwner(fallback.id)).toBeNull();
  expect(await repository.getSessionValue(fallback.id, 'creds', 'main')).toBeNull();
  await repository.deleteAccount(owner, fallback.id);
});
