import { randomInt, randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { buildAccount } from '../../test/builders/accounts.ts';
import { buildContact } from '../../test/builders/contacts.ts';
import { buildConversation } from '../../test/builders/conversations.ts';
import { buildMessage } from '../../test/builders/messages.ts';
import { serveRoutes } from '../../test/builders/route-server.ts';
import { serverRoutes } from '../../test/builders/server-routes.ts';
import { testDatabase } from '../../test/engines/test-database.ts';

const database = await testDatabase();

test('every route serves its owner, tells others nothing and strangers less', async () => {
  const { routes, repository, removal } = await serverRoutes(database);
  const ownerUserId = 'anna';
  const account = await buildAccount(database, { ownerUserId, provider: 'demo' });
  const emptyAccount = await buildAccount(database, { ownerUserId, provider: 'demo' });
  const meta = await buildAccount(database, { ownerUserId, provider: 'meta' });
  const contact = await buildContact(database, { accountId: account.id, source: 'demo' });
  const conversation = await buildConversation(database, contact);
  const { id: messageId } = await buildMessage(database, conversation);
  const crmContact = await repository.createCrmContact(contact.id);
  const app = await repository.createMetaApp({
    ...{ name: 'App', appId: '4711', appSecretCipher: 'x', appSecretMask: 'x', webhookKey: 'x' },
    ...{ verifyTokenDigest: 'x', verifyTokenMask: 'x', ownerUserId },
  });
  const newRule = { name: 'Europe', preferredAccountId: account.id };
  const rule = await repository.createRoutingRule({
    ...{ ...newRule, leadType: '', region: '', fallbackAccountId: null, priority: 1, enabled: true },
    ownerUserId,
  });

  // Nothing is asked of a private address.
  const newModel = { name: 'Models', baseUrl: 'https://127.0.0.1/v1', apiKey: 'a key', model: 'm-1' };
  const { name: _, ...credentials } = newModel;
  const model = await repository.createAiProfile({ ...newModel, kind: 'openai', ownerUserId });

  const metaApp = () => ({
    ...{ name: 'Ours', appId: String(randomInt(1e9)).padStart(9, '0') },
    ...{ appSecret: 'app secret', verifyToken: 'verify token' },
  });
  const metaAccess = {
    ...{ appConfigId: app.id, wabaId: '1234', phoneNumberId: '5678' },
    ...{ accessToken: 'access token', graphApiVersion: 'v23.0' },
  };
  const preference = { strategy: 'hybrid', defaultProvider: 'meta' };
  const buyer = { accountId: account.id, displayName: 'Ben', phone: '+4930123456' };
  const details = { phone: '+4930123457', company: 'Ben Ltd' };
  const removalRequest = async () => ({
    ...{ requestId: randomUUID(), confirmation: account.name, acknowledged: true },
    removeRoutingRules: true,
    impactToken: (await removal.preview(ownerUserId, account.id)).impactToken,
  });

  const [anna, ben, nobody] = [
    await serveRoutes(routes, ownerUserId),
    await serveRoutes(routes, 'ben'),
    await serveRoutes(routes, ''),
  ];
  const secrets = new RegExp([ownerUserId, account.id, contact.id, conversation.id].join('|'));
  // With the answer to the owner and that to another owner, who comes first and must change nothing.
  const table: [method: string, path: string, body: unknown, owner: number, other: number | 'nothing'][] = [
    ['GET', '/accounts', undefined, 200, 'nothing'],
    ['POST', '/accounts', { name: 'Sales', provider: 'demo' }, 201, 201],
    ['GET', '/meta/apps', undefined, 200, 'nothing'],
    ['POST', '/meta/apps', metaApp, 201, 201],
    ['PUT', `/accounts/${meta.id}/meta`, metaAccess, 200, 404],
    ['GET', `/accounts/${meta.id}/meta`, undefined, 200, 404],
    ['GET', '/meta/configurations', undefined, 200, 'nothing'],
    ['GET', '/integration/preference', undefined, 200, 200],
    ['PUT', '/integration/preference', preference, 200, 200],
    ['GET', '/routing/rules', undefined, 200, 'nothing'],
    ['POST', '/routing/rules', newRule, 201, 404],
    ['PUT', `/routing/rules/${rule.id}`, newRule, 200, 404],
    ['POST', '/routing/resolve', {}, 200, 200],
    ['POST', `/accounts/${account.id}/connect`, undefined, 202, 404],
    ['POST', `/accounts/${account.id}/sync/contacts`, undefined, 202, 404],
    ['POST', '/demo/inbound', { ...buyer, body: 'Hello' }, 201, 404],
    ['GET', '/contacts', undefined, 200, 'nothing'],
    ['GET', `/contacts?accountId=${account.id}`, undefined, 200, 404],
    ['POST', '/contacts', buyer, 201, 404],
    ['PATCH', `/contacts/${contact.id}/alias`, { alias: 'B.' }, 200, 404],
    ['PATCH', `/contacts/${contact.id}/details`, details, 200, 404],
    ['POST', `/contacts/${contact.id}/conversation`, undefined, 201, 404],
    ['POST', `/contacts/${contact.id}/crm-create`, undefined, 201, 404],
    ['GET', '/crm/contacts', undefined, 200, 'nothing'],
    ['POST', `/crm/contacts/${crmContact.id}/import`, { accountId: account.id }, 201, 404],
    ['GET', '/conversations', undefined, 200, 'nothing'],
    ['GET', `/conversations?accountId=${account.id}`, undefined, 200, 404],
    ['GET', `/conversations/${conversation.id}/messages`, undefined, 200, 404],
    ['GET', '/ai/providers', undefined, 200, 'nothing'],
    ['POST', '/ai/providers', newModel, 201, 201],
    ['POST', '/ai/providers/test', credentials, 422, 422],
    ['POST', '/ai/setup', { ...newModel, receipt: randomUUID() }, 422, 422],
    ['PUT', `/ai/providers/${model.id}`, newModel, 200, 404],
    ['POST', `/ai/providers/${model.id}/test`, undefined, 422, 404],
    ['PUT', '/ai/default-provider', { providerId: model.id }, 200, 404],
    ['GET', '/ai/default-provider', undefined, 200, 200],
    ['GET', '/ai/endpoint-access', undefined, 200, 200],
    ['PUT', '/ai/endpoint-access', { allowPrivateAiEndpoints: false }, 200, 200],
    ['POST', '/translation/draft', { text: '你好', targetLanguage: 'zh-CN' }, 200, 200],
    ['POST', `/messages/${messageId}/translations`, undefined, 201, 404],
    ['PATCH', `/messages/${messageId}/translations/1`, { translatedText: '你好' }, 409, 404],
    ['DELETE', `/ai/providers/${model.id}`, undefined, 204, 404],
    ['POST', `/conversations/${conversation.id}/read`, { messageIds: [messageId] }, 200, 404],
    ['PATCH', `/conversations/${conversation.id}/intelligence`, { nextAction: 'Call' }, 200, 404],
    ['PATCH', `/conversations/${conversation.id}/list`, { action: 'hide' }, 200, 404],
    ['DELETE', `/conversations/${conversation.id}`, undefined, 204, 404],
    ['GET', '/translation/preferences', undefined, 200, 200],
    ['PUT', '/translation/preferences', { crmAutoCreate: true }, 200, 200],
    ['GET', '/workbench/settings', undefined, 200, 200],
    ['PATCH', '/workbench/settings/appearance', { theme: 'light' }, 200, 200],
    ['DELETE', `/routing/rules/${rule.id}`, undefined, 204, 404],
    ['POST', `/accounts/${emptyAccount.id}/logout`, undefined, 200, 404],
    ['DELETE', `/accounts/${emptyAccount.id}`, undefined, 204, 404],
    ['GET', `/accounts/${account.id}/removal-impact`, undefined, 200, 404],
    ['POST', `/accounts/${account.id}/delete-local`, removalRequest, 200, 404],
  ];
  for (const [method, path, given, toOwner, toOther] of table) {
    const body = async () => (typeof given === 'function' ? given() : given);
    const stranger = await nobody.ask(method, path, await body());
    const other = await ben.ask(method, path, await body());
    const owner = await anna.ask(method, path, await body());
    const foreign = Array.isArray(other.body) && other.body.length === 0 ? 'nothing' : other.status;
    expect([path, stranger.status, foreign, owner.status]).toEqual([path, 401, toOther, toOwner]);
    expect(JSON.stringify([stranger, other])).not.toMatch(secrets);
  }
  expect(nobody.log.join()).not.toContain('unhandled');
});
