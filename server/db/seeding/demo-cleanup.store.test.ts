import { randomUUID } from 'node:crypto';
import { expect, onTestFinished, test, vi } from 'vitest';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { buildContact } from '../../../test/builders/contacts.ts';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { buildMessage } from '../../../test/builders/messages.ts';
import { storedChats, storedMessages } from '../../../test/builders/stored-chats.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { insertIfAbsent } from '../engine/conditional-writes.ts';
import { now, SHARED_PREFERENCES } from '../records.ts';
import { Repository } from '../repository.ts';
import { applyDemoCleanup, planDemoCleanup } from './demo-cleanup.ts';
import { seedDemo } from './demo-data.ts';

const database = await testDatabase();
const repository = new Repository(database);
const development = { nodeEnv: 'development' };

const allDemoData = {
  accounts: 2,
  contacts: 3,
  conversations: 3,
  messages: 4,
  routingRules: 2,
  crmContacts: 1,
  mockProfiles: 1,
};

test('the demo data comes once, and goes without a trace in the user’s own records', async () => {
  const { id: accountId, ownerUserId } = await buildAccount(database);
  const contact = await buildContact(database, { accountId });
  const chat = await buildConversation(database, contact);
  await buildMessage(database, chat);
  await repository.createCrmContact(ownerUserId, contact.id);

  expect(await seedDemo(database, repository, development)).toEqual({ created: true, ...allDemoData });
  expect(await seedDemo(database, repository, development)).toEqual({ created: false, ...allDemoData });
  const preference = await repository.getTranslationPreference(SHARED_PREFERENCES);
  expect(preference).toMatchObject({ autoTranslate: true, providerId: expect.any(String) });

  const plan = await planDemoCleanup(database);
  expect(plan.counts).toEqual({
    demoAccounts: 2,
    demoContacts: 3,
    demoConversations: 3,
    demoMessages: 4,
    demoTranslations: 2,
    demoRoutingRules: 2,
    blockedMixedRoutingRules: 0,
    demoCrmContacts: 1,
    removableMockProfiles: 0,
    removableMockTranslations: 0,
    blockedMockProfiles: 1,
  });
  expect(plan.protectedCounts).toMatchObject({ accounts: 1, contacts: 1, messages: 1, aiProfiles: 1 });

  const all = await storedChats(repository);
  const tried = all.find(({ contactName }) => contactName === 'Carmen Ruiz');
  await insertIfAbsent(database, 'workbench_client_tasks', {
    id: 'tried',
    owner_user_id: 'wang',
    contact_id: tried?.contactId ?? '',
    conversation_id: tried?.id ?? '',
    text: 'Call Carmen',
    created_at: now(),
  });
  await buildMessage(database, chat);
  await expect(applyDemoCleanup(database, plan.planDigest)).rejects.toThrow('Cleanup plan changed');
  const { planDigest } = await planDemoCleanup(database);
  const result = await applyDemoCleanup(database, planDigest);
  expect(result).toMatchObject({
    applied: true,
    deleted: { accounts: 2, routingRules: 2, crmContacts: 1, mockProfiles: 0 },
    auditRecordsCreated: 1,
  });
  expect(await repository.accountsOfAllOwners()).toEqual([expect.objectContaining({ id: chat.accountId })]);
  expect(await storedMessages(repository, chat.id)).toHaveLength(2);
  expect((await database.query('SELECT id FROM crm_contacts')).rows).toHaveLength(1);
  // What the user has tried in the demo's chats goes too.
  expect((await database.query('SELECT id FROM workbench_client_tasks')).rows).toEqual([]);
  expect(await repository.getTranslationPreference(SHARED_PREFERENCES)).toEqual(preference);

  const empty = await planDemoCleanup(database);
  expect(empty.hasTargets).toBe(false);
  expect(await applyDemoCleanup(database, empty.planDigest)).toMatchObject({ auditRecordsCreated: 0 });
  const { rows: audits } = await database.query('SELECT action, details_json FROM audit_logs');
  expect(audits).toEqual([
    {
      action: 'maintenance.demo_cleanup',
      details_json: JSON.stringify({ planDigest, deleted: result.deleted, cascadeCounts: result.counts }),
    },
  ]);
});

test('what demo records share with the user’s own is never deleted', async () => {
  vi.stubEnv('WHATSAPP_STANDALONE', 'true');
  onTestFinished(() => void vi.unstubAllEnvs());
  await seedDemo(database, repository, development);
  const [demoAccount] = await repository.listAccounts('u_admin');
  await repository.updateTranslationPreference({ providerId: null }, SHARED_PREFERENCES);

  const message = await buildMessage(database, await buildConversation(database));
  const archive = await repository.createAiProfile({
    name: 'Archive',
    kind: 'mock',
    model: 'archive',
    ownerUserId: null,
  });
  await insertIfAbsent(database, 'ai_message_explanations', {
    id: randomUUID(),
    owner_user_id: 'wang',
    message_id: message.id,
    provider_id: archive.id,
    model: archive.model,
    question: '',
    subtext: '',
    caution: '',
    created_at: now(),
  });
  const { id: mixedRule } = await repository.createRoutingRule({
    name: 'Demo first, then ours',
    leadType: '',
    region: '',
    preferredAccountId: demoAccount?.id ?? '',
    fallbackAccountId: message.accountId,
    priority: 1,
    enabled: true,
    ownerUserId: 'anna',
  });

  const blocked = await planDemoCleanup(database);
  expect(blocked.counts).toMatchObject({ demoRoutingRules: 2, blockedMixedRoutingRules: 1 });
  await expect(applyDemoCleanup(database, blocked.planDigest)).rejects.toThrow('Cleanup blocked');
  await repository.deleteRoutingRule('anna', mixedRule);

  const { planDigest, counts } = await planDemoCleanup(database);
  expect(counts).toMatchObject({
    removableMockProfiles: 1,
    removableMockTranslations: 2,
    blockedMockProfiles: 1,
  });
  for (const digest of [planDigest.toUpperCase(), planDigest.slice(1)]) {
    await expect(applyDemoCleanup(database, digest)).rejects.toThrow(
      'A valid cleanup plan digest is required',
    );
  }
  expect(await applyDemoCleanup(database, planDigest)).toMatchObject({
    deleted: { accounts: 2, mockProfiles: 1 },
  });
  const { rows: explanations } = await database.query('SELECT provider_id FROM ai_message_explanations');
  expect(explanations).toEqual([{ provider_id: archive.id }]);
});
