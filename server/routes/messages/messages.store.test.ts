import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Router } from 'express';
import { expect, onTestFinished, test } from 'vitest';
import type { Provider } from '../../../shared/types.ts';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { buildContact } from '../../../test/builders/contacts.ts';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { buildMessage } from '../../../test/builders/messages.ts';
import { serveRoutes } from '../../../test/builders/route-server.ts';
import { storedMessages } from '../../../test/builders/stored-chats.ts';
import { buildWhatsAppWeb } from '../../../test/builders/whatsapp-web.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { aiDraftRepository } from '../../db/ai-drafts/ai-draft-repository.ts';
import { Repository } from '../../db/repository.ts';
import { DemoProvider } from '../../providers/demo-provider.ts';
import { ProviderManager } from '../../providers/provider-manager.ts';
import { MediaStorageService } from '../../services/messages/media-storage.ts';
import { mediaRoutes, validateMediaUpload } from './media.ts';
import { messageRoutes } from './messages.ts';

const database = await testDatabase();
const repository = new Repository(database);
const demo = new DemoProvider({ repository, publish: () => {} });
const channels = new ProviderManager({
  repository,
  providers: { demo, whatsapp_web: demo, meta: demo },
  demoProviderEnabled: true,
  officialOnly: false,
});

/** An owner with a conversation on a connected demo account, and the routes as that owner meets them. */
async function startChat() {
  const { id: accountId, ownerUserId } = await buildAccount(database, { provider: 'demo' });
  await repository.updateAccountStatus(accountId, 'connected');
  const conversation = await buildConversation(database, await buildContact(database, { accountId }));
  const folder = await mkdtemp(join(tmpdir(), 'quorvel-media-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const media = new MediaStorageService(folder);
  const { whatsAppWeb } = buildWhatsAppWeb(database);
  const drafts = aiDraftRepository(database);
  const needs = {
    repository,
    channels,
    whatsAppWeb,
    media,
    drafts,
    removal: { removing: new Set<string>() },
  };
  const owner = ownerUserId ?? '';
  const routes = Router().use('/api/v1', messageRoutes(needs), mediaRoutes(needs));
  const server = await serveRoutes(routes, owner);
  const url = `${server.url}/api/v1`;
  const ask = (method: string, path: string, body?: unknown) => server.ask(method, `/api/v1${path}`, body);
  const upload = async (given: Record<string, string>, body?: Buffer, type?: string) => {
    const clientMessageId = 'upload-1';
    const query = new URLSearchParams({ accountId, clientMessageId, kind: 'file', ...given });
    const response = await fetch(`${url}/conversations/${conversation.id}/media?${query}`, {
      method: 'POST',
      ...(body && { body }),
      ...(type && { headers: { 'content-type': type } }),
    });
    return { status: response.status, body: await response.json() };
  };
  return { accountId, owner, conversation, media, ask, url, upload };
}

test('sends a text into a conversation of the caller and of the named account only', async () => {
  const { accountId, conversation, ask } = await startChat();
  const path = `/conversations/${conversation.id}/messages`;
  const message = { accountId, clientMessageId: 'message-1', body: ' 你好 ' };
  expect(await ask('POST', path, message)).toMatchObject({
    status: 201,
    body: { conversationId: conversation.id, clientMessageId: 'message-1', body: '你好' },
  });

  const other = await startChat();
  const refusals = [
    [await other.ask('POST', path, message), 404, 'CONVERSATION_NOT_FOUND'],
    [await ask('POST', path, { ...message, accountId: other.accountId }), 409, 'ACCOUNT_MISMATCH'],
    [await ask('POST', path, { ...message, body: ' \n ' }), 400, 'INVALID_REQUEST'],
    [await ask('POST', path, { ...message, clientMessageId: '1234567' }), 400, 'INVALID_REQUEST'],
  ] as const;
  for (const [{ status, body }, expectedStatus, code] of refusals) {
    expect([status, body.code]).toEqual([expectedStatus, code]);
  }
  expect(await storedMessages(repository, conversation.id)).toHaveLength(1);
});

test('templates and withdrawals are refused where the channel has none', async () => {
  const { accountId, conversation, ask } = await startChat();
  const template = { accountId, clientMessageId: 'template-1', templateName: 'price_list' };
  const path = `/conversations/${conversation.id}/template-messages`;
  expect(await ask('POST', path, { ...template, languageCode: 'english' })).toMatchObject({ status: 400 });
  expect(await ask('POST', path, { ...template, languageCode: 'en_US' })).toMatchObject({
    status: 409,
    body: { code: 'TEMPLATE_PROVIDER_UNSUPPORTED' },
  });

  const { id } = await buildMessage(database, conversation);
  const other = await buildAccount(database, {
    ownerUserId: (await repository.accountOfAnyOwner(accountId))?.ownerUserId ?? '',
  });
  for (const [account, status, code] of [
    [accountId, 409, 'REVOKE_PROVIDER_UNSUPPORTED'],
    [other.id, 404, 'MESSAGE_NOT_FOUND'],
  ] as const) {
    expect(await ask('POST', `/messages/${id}/revoke`, { accountId: account })).toMatchObject({
      status,
      body: { code },
    });
  }
});

test('sends an attachment of any type as the bytes it is', async () => {
  const { conversation, upload } = await startChat();
  const sent = await upload(
    { fileName: 'a.json', mimeType: 'application/json' },
    Buffer.from('{"a":1}'),
    'application/json',
  );
  expect(sent).toMatchObject({
    status: 201,
    body: { messageType: 'file', body: 'a.json', media: { fileName: 'a.json', sizeBytes: 7 } },
  });

  const file = { fileName: 'a.pdf', mimeType: 'application/pdf', clientMessageId: 'upload-2' };
  for (const [given, body, status, code] of [
    [{}, Buffer.alloc(0), 413, 'MEDIA_SIZE_INVALID'],
    [{}, Buffer.alloc(25 * 1024 * 1024 + 1), 413, 'MEDIA_TOO_LARGE'],
    [{ fileName: 'report.PDF.exe' }, Buffer.from('MZ'), 400, 'MEDIA_TYPE_BLOCKED'],
    [{ accountId: (await startChat()).accountId }, Buffer.from('x'), 404, 'CONVERSATION_NOT_FOUND'],
    [{ kind: 'sticker' }, Buffer.from('x'), 400, 'INVALID_REQUEST'],
  ] as const) {
    expect(await upload({ ...file, ...given }, body)).toMatchObject({ status, body: { code } });
  }
  expect(await storedMessages(repository, conversation.id)).toHaveLength(1);
});

test.each([
  ['image', 'photo.jpg', 'image/jpeg', 1, null],
  ['image', 'photo.webp', 'image/webp', 1, 'MEDIA_TYPE_INVALID', 'meta'],
  ['file', 'data.bin', 'application/octet-stream', 25 * 1024 * 1024, null],
  ['image', 'photo.jpg', 'application/pdf', 1, 'MEDIA_TYPE_INVALID'],
  ['video', 'clip.mp4', 'image/png', 1, 'MEDIA_TYPE_INVALID'],
  ['image', 'logo.png', 'image/svg+xml', 1, 'MEDIA_TYPE_BLOCKED'],
  ['file', 'setup.BAT', 'text/plain', 1, 'MEDIA_TYPE_BLOCKED'],
] as const)(
  'an upload as %s of %s (%s, %i bytes): %s',
  (kind, fileName, mimeType, size, code, channel: Provider = 'demo') => {
    const check = () => validateMediaUpload({ kind, fileName, mimeType }, size, channel);
    if (code === null) expect(check).not.toThrow();
    else expect(check).toThrow(expect.objectContaining({ code }));
  },
);

test('gives a kept attachment back, and notices when the copy is gone', async () => {
  const { owner, conversation, media, ask, url } = await startChat();
  const { id } = await buildMessage(database, conversation);
  const address = `${url}/messages/${id}/media`;
  expect(await ask('GET', `/messages/${id}/media`)).toMatchObject({ status: 410 });

  let storageKey = '';
  for (const [fileName, mimeType, type, disposition] of [
    [
      '发票 1.pdf',
      'application/pdf',
      'application/pdf',
      "inline; filename*=UTF-8''%E5%8F%91%E7%A5%A8%201.pdf",
    ],
    ['page.html', 'text/html', 'text/html', "attachment; filename*=UTF-8''page.html"],
    ['a', '图片\r\nx: y', 'application/octet-stream', "attachment; filename*=UTF-8''a"],
  ] as const) {
    storageKey = await media.save(Buffer.from('the bytes'), fileName);
    await repository.updateMessageMediaMetadata(id, { fileName, mimeType, sizeBytes: 9 });
    await repository.updateMessageMediaStorage(owner, id, storageKey, '2099-01-01T00:00:00.000Z');
    const response = await fetch(address);
    expect(response.headers.get('content-type')).toBe(type);
    expect(response.headers.get('content-disposition')).toBe(disposition);
    expect(await response.text()).toBe('the bytes');
  }
  expect(await (await startChat()).ask('GET', `/messages/${id}/media`)).toMatchObject({ status: 404 });

  await media.remove(storageKey);
  expect(await ask('GET', `/messages/${id}/media`)).toMatchObject({
    status: 410,
    body: { code: 'MEDIA_NOT_AVAILABLE', error: '附件本地副本已清理' },
  });
  expect(await repository.getMessageMediaStorage(owner, id)).toBeNull();
});

test('keeps attachments as long as the owner says, and shortens no copy', async () => {
  const { conversation, ask } = await startChat();
  expect(await ask('GET', '/media-retention')).toMatchObject({
    status: 200,
    body: { mode: 'days', days: 90 },
  });
  const media = { fileName: 'a.pdf', mimeType: 'application/pdf', sizeBytes: 9 };
  const { id, createdAt } = await buildMessage(database, conversation, { media });
  await repository.updateMessageMediaStorage(
    await repository.getMessageOwnerUserId(id),
    id,
    'key',
    createdAt,
  );

  for (const [policy, problem] of [
    [{ mode: 'immediate', days: 3 }, '立即清理模式的天数必须为 0'],
    [{ mode: 'days', days: 0 }, '保留模式至少为 1 天'],
  ] as const) {
    const { status, body } = await ask('PUT', '/media-retention', policy);
    expect([status, body.details.fieldErrors.days]).toEqual([400, [problem]]);
  }
  for (const policy of [
    { mode: 'days', days: 10 },
    { mode: 'days', days: 2 },
    { mode: 'immediate', days: 0 },
  ]) {
    expect(await ask('PUT', '/media-retention', policy)).toMatchObject({ status: 200, body: policy });
    const expiry = Date.parse((await repository.messageOfAnyOwner(id))?.media?.expiresAt ?? '');
    expect((expiry - Date.parse(createdAt)) / 86_400_000).toBe(10);
  }
});
