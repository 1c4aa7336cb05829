/*
 * Drives the phone history import over HTTP with the real service, a test database and media kept
 * in the temporary directory. Each test serves the routes for an account of its own and collects
 * what they publish in an array. An import runs through several requests joined by the previewId
 * that the upload returns: identity, mapping, then the import itself. The other tests cover the
 * streamed preview, a client that leaves midway, and refused uploads.
 */
import { tmpdir } from 'node:os';
import { pino } from 'pino';
import { expect, test, vi } from 'vitest';
import type { PublishEvent } from '../../../shared/realtime-event.ts';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { buildZip } from '../../../test/builders/chat-export.ts';
import { serveRoutes } from '../../../test/builders/route-server.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { Repository } from '../../db/repository.ts';
import { PhoneHistoryService } from '../../services/history/import/import-service.ts';
import { MediaStorageService } from '../../services/messages/media-storage.ts';
import { phoneHistoryRoutes } from './history-import.ts';

const database = await testDatabase();
const repository = new Repository(database);
/**
 * Two senders, so that once one is named as the user, the other remains as the customer.
 */
const chat = '[15/10/2026, 08:55] Ana: Hello\n[15/10/2026, 08:56] Li Wei: Good morning';

async function serveImports() {
  const account = await buildAccount(database);
  const events: Parameters<PublishEvent>[] = [];
  const phoneHistory = new PhoneHistoryService({
    database,
    repository,
    media: new MediaStorageService(tmpdir()),
    logger: pino({ enabled: false }),
    path: undefined,
    now: Date.now,
  });
  const publish = (...event: Parameters<PublishEvent>) => void events.push(event);
  const routes = phoneHistoryRoutes({ phoneHistory, repository, publish });
  const { ask, url } = await serveRoutes(routes, account.ownerUserId ?? '');

  /** Sends bytes as the page does. */
  function upload(
    route: 'file' | 'preview',
    body: string | Uint8Array<ArrayBuffer>,
    name?: string,
    query = {},
    signal?: AbortSignal,
  ) {
    // The content type decides how the route reads the body: /preview streams its answer for plain
    // text and answers JSON with a single object.
    const type = route === 'file' ? 'application/octet-stream' : 'text/plain; charset=utf-8';
    // The query given by a test comes last, so it replaces a default of the same name, as {
    // accountId: 'x' } does below.
    const search = new URLSearchParams({ accountId: account.id, timeZone: 'UTC', ...query });
    return fetch(`${url}/${route}?${search}`, {
      method: 'POST',
      headers: { 'content-type': type, ...(name && { 'x-file-name': name }) },
      body,
      ...(signal && { signal }),
    });
  }
  return { phoneHistory, account, events, ask, upload };
}

test('a file is uploaded, assigned and imported step by step', async () => {
  const { account, events, ask, upload } = await serveImports();
  const zip = await buildZip({ 'chat.txt': chat, 'a.jpg': 'a photo' });
  // A header can't carry Chinese characters as they are, so the name travels percent-encoded and
  // must come back decoded in the preview.
  const uploaded = await upload('file', new Uint8Array(zip), encodeURIComponent('与 Ana 的聊天.zip'));
  const preview = (await uploaded.json()) as { previewId: string };
  expect(preview).toMatchObject({ sourceName: '与 Ana 的聊天.zip', messageCount: 2, attachmentCount: 1 });

  const { previewId } = preview;
  expect(await ask('POST', '/identity', { previewId, selfName: 'Li Wei' })).toMatchObject({
    status: 200,
    body: { customerNames: ['Ana'] },
  });
  // Leaving the target out is refused, while an explicit null is accepted as a choice.
  expect((await ask('POST', '/mapping', { previewId })).status).toBe(400);
  expect((await ask('POST', '/mapping', { previewId, targetConversationId: null })).status).toBe(200);
  const imported = await ask('POST', '/', { accountId: account.id, previewId });
  expect(imported).toMatchObject({ status: 201, body: { status: 'completed', imported: 2 } });
  // The order matters: first an event for each conversation of the batch, then a single one for
  // the account's contacts.
  expect(events).toEqual([
    ['conversation.upserted', account.id, expect.objectContaining({ contactName: 'Ana' })],
    ['contact.upserted', account.id, { imported: true }],
  ]);
  expect(await ask('GET', '/batches')).toEqual({ status: 200, body: [imported.body] });
  expect(await ask('POST', '/cancel', { previewId })).toEqual({ status: 200, body: { cancelled: true } });
});

test('a streamed text tells how far it has been read, and ends with its preview or the reason why not', async () => {
  const { phoneHistory, account, ask, upload } = await serveImports();
  const read = async (body: string, query = {}) => {
    const response = await upload('preview', body, undefined, query);
    // The status is 200 also when the reading is refused, because a streamed answer gives its
    // outcome in the last line.
    expect([response.status, response.headers.get('content-type')]).toEqual([
      200,
      'application/x-ndjson; charset=utf-8',
    ]);
    const lines = (await response.text()).trim().split('\n');
    return lines.map((line) => JSON.parse(line));
  };
  expect(await read(chat)).toMatchObject([
    { type: 'progress', processed: 1, total: 2 },
    { type: 'progress', processed: 2, total: 2 },
    { type: 'preview', preview: { messageCount: 2, sourceName: '聊天文本' } },
  ]);
  // The error is the only line, so an unknown time zone is refused before any progress is
  // reported.
  expect(await read(chat, { timeZone: 'Mars/Base' })).toEqual([
    { type: 'error', error: '手机导出时区无效，请填写 IANA 时区，如 Asia/Shanghai' },
  ]);

  // The spy still runs the real method but keeps its promise, which lets the test see how the
  // reading ended on the server after the client has gone.
  const reading = vi.spyOn(phoneHistory, 'preview');
  const client = new AbortController();
  // The chat with its line break has 72 bytes, so 50,000 copies make 3.6 MB: long enough to leave
  // while it is read, yet far below the size refused in the next test.
  const body = `${chat}\n`.repeat(50_000);
  const leaving = upload('preview', body, undefined, {}, client.signal).then((response) => response.text());
  // Leaving before the server has called preview would only break off the upload, and there would
  // be no reading to look at.
  await expect.poll(() => reading.mock.calls.length).toBe(1);
  client.abort();
  await expect(leaving).rejects.toThrow();
  // The rejection shows that the closed connection reached the reading through its signal and
  // stopped it.
  await expect(reading.mock.results[0]?.value).rejects.toThrow('aborted');

  const asJson = { accountId: account.id, content: chat, dateOrder: 'mdy', timeZone: 'UTC' };
  expect(await ask('POST', '/preview', asJson)).toMatchObject({ status: 200, body: { messageCount: 2 } });
});

test('uploads that cannot be read are refused with a reason of their own', async () => {
  const { upload } = await serveImports();
  const MB = 1024 * 1024;
  // Each upload is awaited before the next one starts. The first two exceed 50 MB and 20 MB by a
  // single byte.
  const refusals = [
    [await upload('file', new Uint8Array(50 * MB + 1), 'a.zip'), 413, 'HISTORY_ARCHIVE_SIZE'],
    [await upload('preview', new Uint8Array(20 * MB + 1)), 413, 'WHATSAPP_HISTORY_TOO_LARGE'],
    [await upload('preview', chat, 'a.zip'), 422, 'WHATSAPP_HISTORY_FILE_TYPE'],
    [await upload('file', chat, '%E4%'), 400, 'INVALID_REQUEST'],
    [await upload('file', chat, 'a.txt', { accountId: 'x' }), 400, 'INVALID_REQUEST'],
    [await upload('file', '', 'a.txt'), 422, 'WHATSAPP_HISTORY_EMPTY'],
  ] as const;
  for (const [response, status, code] of refusals) {
    expect(response.status).toBe(status);
    expect(await response.json()).toMatchObject({ code });
  }
});
