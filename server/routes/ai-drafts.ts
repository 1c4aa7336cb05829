import { type Response, Router } from 'express';
import {
  draftPreferenceSchema,
  generateDraftSchema,
  insertDraftSchema,
} from '../../shared/ai-drafts/draft-schema.ts';
import { idSchema } from '../../shared/ids.ts';
import type { AiDraftRepository } from '../db/ai-drafts/ai-draft-repository.ts';
import { ownerOf } from '../http/owner.ts';
import { asyncRoute } from '../http/route.ts';
import type { AiDraftService } from '../services/ai-drafts/ai-draft-service.ts';

export function aiDraftRoutes({
  drafts,
  service,
}: {
  drafts: Pick<AiDraftRepository, 'stats'>;
  service: AiDraftService;
}): Router {
  const router = Router();
  router.get(
    '/ai/draft-stats',
    asyncRoute(async (request, response) => {
      response.json(await drafts.stats(ownerOf(request)));
    }),
  );
  router.get(
    '/conversations/:id/ai-draft',
    asyncRoute(async (request, response) => {
      response.json(await service.snapshot(ownerOf(request), idSchema.parse(request.params.id)));
    }),
  );
  router.patch(
    '/conversations/:id/ai-draft/preferences',
    asyncRoute(async (request, response) => {
      const preference = draftPreferenceSchema.parse(request.body);
      const conversationId = idSchema.parse(request.params.id);
      response.json(await service.preference(ownerOf(request), conversationId, preference));
    }),
  );
  router.post(
    '/conversations/:id/ai-draft',
    asyncRoute(async (request, response) => {
      const input = generateDraftSchema.parse(request.body ?? {});
      const conversationId = idSchema.parse(request.params.id);
      const owner = ownerOf(request);
      response.json(
        await whileAwaited(response, (signal) => service.generate(owner, conversationId, input, signal)),
      );
    }),
  );
  router.post(
    '/conversations/:id/ai-draft/cancel',
    asyncRoute(async (request, response) => {
      response.json(await service.cancel(ownerOf(request), idSchema.parse(request.params.id)));
    }),
  );
  router.post(
    '/conversations/:id/ai-draft/:runId/insert',
    asyncRoute(async (request, response) => {
      const { text, captureId } = insertDraftSchema.parse(request.body ?? {});
      const [conversationId, runId] = [request.params.id, request.params.runId].map((id) =>
        idSchema.parse(id),
      ) as [string, string];
      const owner = ownerOf(request);
      if (text && captureId) {
        const capture = await service.inserted(owner, conversationId, runId, { text, captureId });
        response.json({ capture });
      } else {
        await service.inserted(owner, conversationId, runId);
        response.status(204).end();
      }
    }),
  );
  return router;
}

/** Aborts the work when the client goes away before it has its answer. The request closes long before: once it is read. */
async function whileAwaited<Result>(
  response: Response,
  work: (signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const gone = new AbortController();
  const leave = () => {
    if (!response.writableFinished) gone.abort();
  };
  response.on('close', leave);
  try {
    return await work(gone.signal);
  } finally {
    response.off('close', leave);
  }
}
