import { randomUUID } from 'node:crypto';
import { mkdtemp, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { AccountRemovalRequest } from '../../../shared/accounts/account-removal.ts';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { buildContact } from '../../../test/builders/contacts.ts';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { buildMessage } from '../../../test/builders/messages.ts';
import { storedMessages } from '../../../test/builders/stored-chats.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { Repository } from '../../db/repository.ts';
import { MediaStorageService } from '../messages/media-storage.ts';
import { type AccountRemovalNeeds, AccountRemovalService, type RemovedAccount } from './account-removal.ts';

const database = await testDatabase();
const repository = new Repository(database);

/** An owner's account with one conversation, and what it takes to remove it. */
async function startAccount(given: Partial<AccountRemovalNeeds> = {}) {
  const account = await buildAccount(database, { phone: '+4915112345678' });
  const { id, ownerUserId } = account;
  const owner = ownerUserId ?? '';
  const conversation = await buildConversation(database, await buildContact(database, { accountId: id }));
  await buildMessage(database, conversation);
  const steps: string[] = [];
  const needs: AccountRemovalNeeds = {
    database,
    beginRemoval: async () => {
      steps.push('stop sending');
      return () => steps.push('send again');
    },
    disconnect: async () => {
      steps.push('disconnect');
    },
    forgetQueue: async () => {
      steps.push('forget queue');
    },
    removeMedia: async () => {},
    ...given,
  };
  const removal = new AccountRemovalService(needs);
  const request = async (change: Partial<AccountRemovalRequest> = {}) => ({
    requestId: randomUUID(),
    confirmation: '+49 151 12345678',
    acknowledged: true,
    impactToken: (await removal.preview(owner, id)).impactToken,
    ...change,
  });
  return { id, owner, conversation, steps, needs, removal, request };
}

test('removes what the user was shown, and answers a repeat without doing it again', async () => {
  const { id, owner, steps, removal, request } = await startAccount();
  expect(await removal.preview(owner, id)).toMatchObject({
    contacts: 1,
    conversations: 1,
    messages: 1,
    documents: 0,
    drafts: 0,
    routingRules: [],
    canDelete: false,
    canDeleteHistory: true,
  });
  const body = await request();
  const done = { deleted: true, requestId: body.requestId, cleanupPending: false };
  expect(await removal.remove(owner, id, body)).toEqual(done);
  expect(await repository.accountOfAnyOwner(id)).toBeNull();
  expect(steps).toEqual(['stop sending', 'disconnect', 'forget queue', 'send again']);

  expect(await removal.remove(owner, id, body)).toEqual(done);
  expect(steps).toHaveLength(4);
  const conflict = { code: 'ACCOUNT_DELETE_REQUEST_CONFLICT' };
  await expect(removal.remove(owner, id, { ...body, confirmation: '4915112345678' })).rejects.toMatchObject(
    conflict,
  );
  await expect(removal.remove('somebody', id, body)).rejects.toMatchObject(conflict);
});

test('what stands in files beside the database goes too, also after a failure', async () => {
  const asked: RemovedAccount[] = [];
  const { id, owner, conversation, removal, request } = await startAccount({
    async afterDelete(removed) {
      asked.push(removed);
      if (asked.length === 1) throw new Error('disk full');
    },
  });
  const { contactId } = conversation;
  await database.query(
    `INSERT INTO workbench_client_tasks (id, owner_user_id, contact_id, conversation_id, text, created_at)
     VALUES ($1, $2, $3, $4, 'Call', '')`,
    [`task-${id.slice(0, 8)}`, owner, contactId, conversation.id],
  );
  const body = await request();
  expect(await removal.remove(owner, id, body)).toMatchObject({ cleanupPending: true });
  expect(await removal.remove(owner, id, body)).toMatchObject({ cleanupPending: false });
  const removed = {
    owner,
    accountId: id,
    conversations: [conversation.id],
    tasks: [`task-${id.slice(0, 8)}`],
  };
  expect(asked).toEqual([removed, removed]);
});

test('refuses when the account got more than the user was shown, also at the last moment', async () => {
  const { id, owner, conversation, steps, removal, request } = await startAccount();
  const changed = { code: 'ACCOUNT_DELETE_CHANGED', httpStatus: 409 };
  const body = await request();
  await buildMessage(database, conversation);
  await expect(removal.remove(owner, id, body)).rejects.toMatchObject(changed);
  expect(steps).toEqual([]);

  // A message that is still stored while the channel closes.
  const late = await startAccount({
    disconnect: async () => {
      expect(late.removal.removing).toContain(late.id);
      await buildMessage(database, late.conversation);
    },
  });
  await expect(late.removal.remove(late.owner, late.id, await late.request())).rejects.toMatchObject(changed);
  expect(await storedMessages(repository, late.conversation.id)).toHaveLength(2);
  expect(late.steps).toEqual(['stop sending', 'send again']);
  expect(late.removal.removing.size).toBe(0);
});

test('asks for the right phone, and for consent to the loss of routing rules', async () => {
  const { id, owner, steps, removal, request } = await startAccount();
  const refusal = async (change: Partial<AccountRemovalRequest>) =>
    removal.remove(owner, id, await request(change)).catch(({ code }) => code);
  expect(await refusal({ confirmation: '+49 151 1234567' })).toBe('ACCOUNT_DELETE_CONFIRMATION');

  const rule = { leadType: '', region: '', fallbackAccountId: null, priority: 1, enabled: true };
  const own = { ...rule, name: 'Own', preferredAccountId: id, ownerUserId: owner };
  await repository.createRoutingRule(own);
  expect(await refusal({})).toBe('ACCOUNT_ROUTING_CONFIRM');
  const foreign = await repository.createRoutingRule({ ...own, name: 'Foreign', ownerUserId: 'other' });
  expect(await refusal({ removeRoutingRules: true })).toBe('ACCOUNT_ROUTING_SHARED');
  expect(steps).toEqual([]);

  await repository.deleteRoutingRule('other', foreign.id);
  const elsewhere = (await buildAccount(database, { ownerUserId: owner })).id;
  const other = await repository.createRoutingRule({
    ...own,
    name: 'Elsewhere',
    preferredAccountId: elsewhere,
  });
  expect(await removal.remove(owner, id, await request({ removeRoutingRules: true }))).toMatchObject({
    deleted: true,
  });
  expect(await repository.listRoutingRules(owner)).toEqual([other]);
});

test('a crash after the deletion is made good at the next start', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'quorvel-media-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const media = new MediaStorageService(folder);
  const { promise: crashed, resolve: crash } = Promise.withResolvers<void>();
  const { id, owner, conversation, needs, removal, request } = await startAccount({
    removeMedia: () => {
      crash();
      return new Promise(() => {});
    },
  });
  const [ownFile, sharedFile] = [await media.save(Buffer.of(1), 'a'), await media.save(Buffer.of(2), 'b')];
  const elsewhere = await buildConversation(database);
  for (const [chat, key] of [
    [conversation, ownFile],
    [conversation, sharedFile],
    [elsewhere, sharedFile],
  ] as const) {
    const attachment = { fileName: 'a', mimeType: 'a/b', sizeBytes: 1 };
    const { id: messageId } = await buildMessage(database, chat, { media: attachment });
    await repository.updateMessageMediaStorage(
      await repository.getMessageOwnerUserId(messageId),
      messageId,
      key,
      '2099-01-01T00:00:00.000Z',
    );
  }
  const body = await request();
  void removal.remove(owner, id, body);
  await crashed;
  expect(await removal.pending(body.requestId)).toBe(true);

  const restarted = new AccountRemovalService({ ...needs, removeMedia: (key) => media.remove(key) });
  await restarted.resumeCleanup();
  expect(await readdir(folder)).toEqual([sharedFile]);
  expect(await restarted.remove(owner, id, body)).toMatchObject({ cleanupPending: false });
  const { rows } = await database.query('SELECT result, details_json FROM audit_logs WHERE id = $1', [
    body.requestId,
  ]);
  const details = JSON.stringify({ owner, accountId: id, requestHash: expect.any(String) });
  expect(rows).toEqual([{ result: 'success', details_json: expect.stringContaining(details.slice(0, 40)) }]);
});

test('an account that a backup has brought back keeps its files', async () => {
  let isDown = true;
  const removed: string[] = [];
  const { id, owner, conversation, removal, request } = await startAccount({
    forgetQueue: async () => {
      if (isDown) throw new Error('disk full');
    },
    removeMedia: async (key) => {
      removed.push(key);
    },
  });
  const media = { fileName: 'a', mimeType: 'a/b', sizeBytes: 1 };
  const { id: messageId } = await buildMessage(database, conversation, { media });
  await repository.updateMessageMediaStorage(
    await repository.getMessageOwnerUserId(messageId),
    messageId,
    'file',
    '2099-01-01T00:00:00.000Z',
  );
  const body = await request();
  expect(await removal.remove(owner, id, body)).toMatchObject({ cleanupPending: true });

  isDown = false;
  const { id: newId } = await buildAccount(database, { ownerUserId: owner });
  await database.query('UPDATE channel_accounts SET id = $1 WHERE id = $2', [id, newId]);
  await expect(removal.remove(owner, id, body)).rejects.toMatchObject({ code: 'ACCOUNT_DELETE_RESTORED' });
  await removal.resumeCleanup();
  expect(await removal.pending(body.requestId)).toBe(false);
  expect(removed).toEqual([]);
});
