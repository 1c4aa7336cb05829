/*
 * Turns recorded audio into text for a logged-in user, and reports or warms up the engine that
 * does it. The login check runs as middleware ahead of the three routes. Errors of the service are
 * caught here and answered as a 500 with a `message`, while input that fails the schema is thrown
 * on.
 */
import { Router } from 'express';
import { z } from 'zod';
import { ownerOf } from '../http/owner.ts';
import { asyncRoute } from '../http/route.ts';
import type { CallTranscribeService } from '../services/calls/call-transcribe-service.ts';

/**
 * Base64 holds 3 bytes in 4 characters, so 2,000,000 characters are at most 1,500,000 bytes of
 * audio.
 */
const audioSchema = z.object({
  pcm: z.string().min(16).max(2_000_000),
  sampleRate: z.int().min(8000).max(48_000).default(16_000),
  language: z.string().trim().max(16).optional(),
  prompt: z.string().trim().max(600).optional(),
});

/** For the browser companion, which reads a failure from `message`, and by 500 that the server itself is there. */
export function callRoutes({ calls }: { calls: CallTranscribeService }): Router {
  const router = Router();
  // Nothing is kept for an owner, yet only who has logged in may use the machine.
  router.use((request, _response, next) => {
    ownerOf(request);
    next();
  });
  router.get('/status', (_request, response) => {
    response.json(calls.status());
  });
  router.post(
    '/warm',
    asyncRoute(async (_request, response) => {
      try {
        await calls.warm();
        response.json({ ok: true, status: calls.status() });
      } catch (error) {
        response.status(500).json({ ok: false, message: wordsOf(error), status: calls.status() });
      }
    }),
  );
  router.post(
    '/',
    asyncRoute(async (request, response) => {
      const { pcm: encoded, ...audio } = audioSchema.parse(request.body ?? {});
      const pcm = Buffer.from(encoded, 'base64');
      // Decoding skips characters that are not base64 instead of throwing, so sixteen "!" pass the
      // schema and still give 0 bytes.
      if (pcm.length === 0) return response.status(400).json({ message: '没有收到音频数据' });
      try {
        const { text, language } = await calls.transcribe({ pcm, ...audio });
        response.json({ text, language, bytes: pcm.length, sampleRate: audio.sampleRate });
      } catch (error) {
        response.status(500).json({ message: wordsOf(error) });
      }
    }),
  );
  return router;
}

function wordsOf(error: unknown): string {
  // An error with an empty message, or a thrown value that is no Error, falls through to the
  // general text.
  return (error instanceof Error && error.message) || '转写失败';
}
