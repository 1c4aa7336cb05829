import { randomInt, randomUUID } from 'node:crypto';
import type { AccessRow, AccessWorld } from '../builders/access-world.ts';
import { buildAccount, buildMetaApp } from '../builders/accounts.ts';

export async function rows(world: AccessWorld): Promise<AccessRow[]> {
  const { database, repository, owner: ownerUserId, account, removal } = world;
  const empty = await buildAccount(database, { ownerUserId, provider: 'demo' });
  const meta = await buildAccount(database, { ownerUserId, provider: 'meta' });
  const linked = await buildAccount(database, { ownerUserId });
  const app = await buildMetaApp(database, { ownerUserId });
  const newRule = { name: 'Europe', preferredAccountId: account.id };
  const rule = await repository.createRoutingRule({
    ...newRule,
    leadType: '',
    region: '',
    fallbackAccountId: null,
    priority: 1,
    enabled: true,
    ownerUserId,
  });

  const newApp = () => ({
    name: 'Ours',
    appId: String(randomInt(1e9)).padStart(9, '0'),
    appSecret: 'app secret',
    verifyToken: 'verify token',
  });
  const access = {
    appConfigId: app.id,
    wabaId: '1234',
    phoneNumberId: String(randomInt(1e9)),
    accessToken: 'access token',
    graphApiVersion: 'v23.0',
  };
  const preference = { strategy: 'hybrid', defaultProvider: 'meta' };
  const removalRequest = async () => ({
    requestId: randomUUID(),
    confirmation: account.name,
    acknowledged: true,
    removeRoutingRules: true,
    impactToken: (await removal.preview(ownerUserId, account.id)).impactToken,
  });
  return [
    ['GET', '/accounts', undefined, 200, 'nothing'],
    ['POST', '/accounts', { name: 'Sales', provider: 'demo' }, 201, 201],
    ['GET', '/meta/apps', undefined, 200, 'nothing'],
    ['POST', '/meta/apps', newApp, 201, 201],
    ['PUT', `/accounts/${meta.id}/meta`, access, 200, 404],
    ['GET', `/accounts/${meta.id}/meta`, undefined, 200, 404],
    ['GET', '/meta/configurations', undefined, 200, 'nothing'],
    ['GET', '/integration/preference', undefined, 200, 200],
    ['PUT', '/integration/preference', preference, 200, 200],
    ['GET', '/routing/rules', undefined, 200, 'nothing'],
    ['POST', '/routing/rules', newRule, 201, 404],
    ['PUT', `/routing/rules/${rule.id}`, newRule, 200, 404],
    ['POST', '/routing/resolve', {}, 200, 200],
    ['DELETE', `/routing/rules/${rule.id}`, undefined, 204, 404],
    ['POST', `/accounts/${linked.id}/pause-login`, undefined, 200, 404],
    ['POST', `/accounts/${meta.id}/refresh-login`, undefined, 422, 404],
    ['POST', `/accounts/${meta.id}/pairing-code`, { phone: '+8613800138000' }, 422, 404],
    ['POST', `/accounts/${account.id}/connect`, undefined, 202, 404],
    ['POST', `/accounts/${account.id}/sync/contacts`, undefined, 202, 404],
    ['POST', `/accounts/${empty.id}/logout`, undefined, 200, 404],
    ['DELETE', `/accounts/${empty.id}`, undefined, 204, 404],
    ['GET', `/accounts/${account.id}/removal-impact`, undefined, 200, 404],
    ['POST', `/accounts/${account.id}/delete-local`, removalRequest, 200, 404],
  ];
}
