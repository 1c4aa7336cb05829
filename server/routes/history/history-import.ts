/*
 * Takes a chat exported by a phone through several requests that share a previewId. An upload to
 * /file or /preview is parsed into a preview, /identity and /mapping settle who the user is and
 * where the chat belongs, and the root path imports it. Each call to the service carries the owner
 * taken from the request. Only the import itself publishes events and writes an audit entry.
 */
import { finished } from 'node:stream/promises';
import { type Request, type Response, Router } from 'express';
import { z } from 'zod';
import { DomainError } from '../../../shared/domain-error.ts';
import {
  exportedChatSchema,
  importCancelSchema,
  importConfirmSchema,
  importIdentitySchema,
  importMappingSchema,
} from '../../../shared/history/history-inputs.ts';
import { type HistoryImportPreview, phoneHistoryMaxBytes } from '../../../shared/history/history-records.ts';
import type { PublishEvent } from '../../../shared/realtime-event.ts';
import type { Repository } from '../../db/repository.ts';
import { ownerOf } from '../../http/owner.ts';
import { rawBody } from '../../http/raw-body.ts';
import { asyncRoute } from '../../http/route.ts';
import type { PhoneHistoryService } from '../../services/history/import/import-service.ts';
import { historyTooLarge } from '../../services/history/import/parse-export.ts';
import {
  archiveMaxBytes,
  archiveTooLarge,
  decodeChatText,
  historyArchive,
} from '../../services/history/import/read-archive.ts';

/**
 * Text sent to /preview must have at least one character. /file checks only its query, as the
 * content is still packed in the body there.
 */
const textSchema = exportedChatSchema.extend({ content: z.string().min(1) });

/** Brings chats over from the files that phones export. */
export function phoneHistoryRoutes(needs: {
  phoneHistory: PhoneHistoryService;
  repository: Repository;
  publish: PublishEvent;
}): Router {
  const { phoneHistory, repository, publish } = needs;
  const router = Router();
  router.get(
    '/batches',
    asyncRoute(async (request, response) => {
      response.json(await phoneHistory.results(ownerOf(request)));
    }),
  );
  router.post(
    '/file',
    rawBody({ types: 'application/octet-stream', limit: archiveMaxBytes, refusal: archiveTooLarge() }),
    asyncRoute(async (request, response) => {
      // The body is the file itself, so the account and the settings for reading come from the
      // query.
      const { accountId, ...reading } = exportedChatSchema.parse(request.query);
      const sourceName = fileNameOf(request);
      // A body that was not read as bytes is passed on as an empty file, so that refusing it is
      // left to historyArchive.
      const upload = Buffer.isBuffer(request.body) ? request.body : Buffer.alloc(0);
      const { text: content, attachments } = await historyArchive(upload, sourceName);
      const file = { ...reading, content, attachments, sourceName };
      response.json(await phoneHistory.preview(ownerOf(request), accountId, file));
    }),
  );
  router.post(
    '/preview',
    rawBody({ types: 'text/plain', limit: phoneHistoryMaxBytes, refusal: historyTooLarge() }),
    asyncRoute(async (request, response) => {
      // The owner, the input and the file name are checked before anything is streamed, so these
      // refusals still get a status of their own, such as 400 or 422.
      const owner = ownerOf(request);
      const isText = Buffer.isBuffer(request.body);
      // Plain text brings its settings in the query, JSON holds settings and content together. The
      // decoded text is spread in last, so a content parameter in the query can't replace it.
      const { accountId, ...reading } = textSchema.parse(
        isText ? { ...request.query, content: decodeChatText(request.body) } : request.body,
      );
      const sourceName = fileNameOf(request);
      // A missing name passes. Of the names given, "Chat.TXT" passes and "chat.txt.zip" does not.
      if (sourceName && !/\.txt$/i.test(sourceName)) {
        const message = '只接受解压后的 .txt 文件，不支持 ZIP 或媒体';
        throw new DomainError('WHATSAPP_HISTORY_FILE_TYPE', 422, message);
      }
      const file = { ...reading, sourceName };
      if (isText) {
        await streamPreview(response, (progress) =>
          phoneHistory.preview(owner, accountId, { ...file, ...progress }),
        );
      } else {
        response.json(await phoneHistory.preview(owner, accountId, file));
      }
    }),
  );
  router.post(
    '/identity',
    asyncRoute(async (request, response) => {
      const { previewId, selfName } = importIdentitySchema.parse(request.body);
      // The service answers this step without a promise; a throw still becomes a rejection,
      // because the handler is async.
      response.json(phoneHistory.identity(ownerOf(request), previewId, selfName));
    }),
  );
  router.post(
    '/mapping',
    asyncRoute(async (request, response) => {
      const { previewId, targetConversationId, duplicatePolicy } = importMappingSchema.parse(request.body);
      response.json(
        await phoneHistory.mapping(ownerOf(request), previewId, targetConversationId, duplicatePolicy),
      );
    }),
  );
  router.post(
    '/cancel',
    asyncRoute(async (request, response) => {
      const { previewId } = importCancelSchema.parse(request.body);
      response.json(phoneHistory.cancel(ownerOf(request), previewId));
    }),
  );
  router.post(
    '/',
    // It runs to its end even when nobody waits for the answer any more.
    asyncRoute(async (request, response) => {
      const owner = ownerOf(request);
      const { accountId, previewId } = importConfirmSchema.parse(request.body);
      // Everything below depends on this having succeeded: if it throws, nothing is published or
      // audited.
      const batch = await phoneHistory.confirm(owner, accountId, previewId);
      for (const { id } of batch.conversations) {
        // Each conversation is read back after the import, so the event carries what is now
        // stored. One that isn't found is passed over.
        const conversation = await repository.getConversation(owner, id);
        if (conversation) publish('conversation.upserted', accountId, conversation);
      }
      // Sent once for the account, even if the batch lists no conversations.
      publish('contact.upserted', accountId, { imported: true });
      const { imported, duplicates, unrecognizedLines } = batch;
      const details = { imported, duplicates, unrecognizedLines };
      // The entry holds only counts, no names or message text, and is written before the client
      // gets its answer.
      await repository.audit('whatsapp.history.imported', 'account', accountId, 'success', details);
      response.status(201).json(batch);
    }),
  );
  return router;
}

/**
 * The page percent-encodes the name, since headers can't carry every character. Without the header
 * the result is an empty string; malformed encoding such as '%E4%' makes decodeURIComponent throw
 * and ends in a 400.
 */
function fileNameOf(request: Request): string {
  try {
    return decodeURIComponent(request.get('x-file-name') ?? '');
  } catch {
    throw new DomainError('INVALID_REQUEST', 400, 'Invalid request');
  }
}

/**
 * What a reading needs to serve a waiting client: a signal that tells it to stop, and a callback
 * for how far it has come.
 */
interface PreviewProgress {
  signal: AbortSignal;
  onProgress: (processed: number, total: number) => void;
}

/** Answers with one JSON object a line: how far the server has read, then the preview or why there is none. */
async function streamPreview(
  response: Response,
  read: (progress: PreviewProgress) => Promise<HistoryImportPreview>,
): Promise<void> {
  const client = new AbortController();
  const { signal } = client;
  // A close also follows an answer that was sent in full; by then the reading is over and the
  // abort has nothing left to stop.
  response.once('close', () => client.abort());
  // The headers go out with the first line written, so they must be set before the reading can
  // report progress.
  response.set({ 'content-type': 'application/x-ndjson; charset=utf-8', 'cache-control': 'no-store' });
  const write = (line: object) => {
    // Once the client has gone, later lines are dropped instead of being written to a closed
    // response.
    if (!signal.aborted) response.write(`${JSON.stringify(line)}\n`);
  };
  try {
    const preview = await read({
      signal,
      onProgress: (processed, total) => write({ type: 'progress', processed, total }),
    });
    write({ type: 'preview', preview });
    response.end();
  } catch (error) {
    // When the client has left, the failed reading is the expected end: nobody is there to be
    // told, and it isn't passed on as an error.
    if (signal.aborted) return;
    const isRefusal = error instanceof DomainError;
    // Progress lines may have sent the status 200 already, so the reason travels as the last line.
    // Only a DomainError shows its own message; other errors get a general text.
    write({ type: 'error', error: isRefusal ? error.message : '解析失败，请重新选择文件' });
    // The answer must be out completely before the error is thrown again, so that whoever handles
    // it finds nothing left to send.
    await finished(response.end());
    // For the log.
    if (!isRefusal) throw error;
  }
}
