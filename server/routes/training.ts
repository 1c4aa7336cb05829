import { Router } from 'express';
import { z } from 'zod';
import { requiredText, text } from '../../shared/field-schemas.ts';
import { idSchema } from '../../shared/ids.ts';
import {
  trainingLibraryInputSchema,
  trainingLibraryKindSchema,
} from '../../shared/training/training-library.ts';
import type { Repository } from '../db/repository.ts';
import { ownerOf } from '../http/owner.ts';
import { asyncRoute, routeParam } from '../http/route.ts';
import { trainingFormats } from '../services/training/training-export.ts';
import type { TrainingLibraryService } from '../services/training/training-library-service.ts';
import { trainingImportSchema } from '../services/training/training-push.ts';
import type { TrainingService } from '../services/training/training-service.ts';

const scope = {
  accountId: idSchema.optional(),
  conversationIds: z.array(idSchema).max(200).optional(),
  from: text(40).optional(),
  to: text(40).optional(),
};
const trainingExportSchema = z.object({ ...scope, format: z.enum(trainingFormats).default('jsonl') });
const trainingRunSchema = z.object({
  ...scope,
  name: requiredText(80),
  useAi: z.boolean().default(false),
  providerId: idSchema.optional(),
});
const profileSchema = z.object({ profileId: z.string().trim().min(1) });
const reviewSchema = z.object({
  ids: z.array(requiredText(191)).min(1).max(20),
  action: z.enum(['confirm', 'drop']),
});
const matchSchema = z.object({
  body: requiredText(10_000),
  accountId: z.string().trim().min(1).optional(),
});
const subscriptionsSchema = z.object({ kbIds: z.array(text(191)).max(500) });

interface TrainingNeeds {
  repository: Pick<Repository, 'audit'>;
  training: TrainingService;
  library: TrainingLibraryService;
  subscriptions: { replaceTrainingKbSubscriptions: (owner: string, kbIds: string[]) => Promise<string[]> };
}

/** Style profiles. The browser companion and the team's CRM ask for them; the program's own page doesn't. */
export function trainingRoutes(needs: TrainingNeeds): Router {
  const { repository, training, library } = needs;
  const router = Router();
  router.get(
    '/profiles',
    asyncRoute(async (request, response) => {
      response.json(await training.list(ownerOf(request)));
    }),
  );
  router.get(
    '/profiles/:id',
    asyncRoute(async (request, response) => {
      response.json(await training.get(ownerOf(request), routeParam(request.params.id)));
    }),
  );
  router.post(
    '/export',
    asyncRoute(async (request, response) => {
      const input = trainingExportSchema.parse(request.body ?? {});
      response.json(await training.exportForClient(ownerOf(request), input));
    }),
  );
  router.post(
    '/profiles',
    asyncRoute(async (request, response) => {
      const owner = ownerOf(request);
      const trained = await training.train(owner, trainingRunSchema.parse(request.body));
      const { id, conversationCount, messageCount, sampleCount, engine } = trained.profile;
      const read = { conversations: conversationCount, messages: messageCount, samples: sampleCount };
      const details = { ...read, engine, reused: trained.reused };
      await repository.audit('training.profile.created', 'training_profile', id, 'success', details);
      response.status(trained.reused ? 200 : 201).json(trained);
    }),
  );
  router.delete(
    '/profiles/:id',
    asyncRoute(async (request, response) => {
      const [owner, id] = [ownerOf(request), routeParam(request.params.id)];
      await training.remove(owner, id);
      await repository.audit('training.profile.deleted', 'training_profile', id, 'success');
      response.status(204).end();
    }),
  );
  router.post(
    '/profiles/import',
    asyncRoute(async (request, response) => {
      const owner = ownerOf(request);
      const { profile, updated } = await training.importFromClient(
        owner,
        trainingImportSchema.parse(request.body ?? {}),
      );
      if (!updated) {
        response.json({ profile, library: null, updated });
        return;
      }
      const imported = await library.importFromProfile(owner, profile.id);
      const { created: libraryCreated, skipped: librarySkipped } = imported;
      const details = { samples: profile.sampleCount, libraryCreated, librarySkipped };
      await repository.audit('training.profile.imported', 'training_profile', profile.id, 'success', details);
      response.status(201).json({ profile, library: imported, updated });
    }),
  );
  router.use('/library', libraryRoutes(needs));
  router.put(
    '/kb-subscriptions',
    asyncRoute(async (request, response) => {
      const owner = ownerOf(request);
      const { kbIds: pushed } = subscriptionsSchema.parse(request.body);
      const kbIds = await needs.subscriptions.replaceTrainingKbSubscriptions(owner, pushed);
      const target = ['training_kb_subscription', owner, 'success'] as const;
      await repository.audit('training.kb_subscriptions.updated', ...target, { enabled: kbIds.length });
      response.json({ kbIds });
    }),
  );
  return router;
}

function libraryRoutes({ repository, library }: Pick<TrainingNeeds, 'repository' | 'library'>): Router {
  const router = Router();
  const note = (action: string, id: string, details: Record<string, unknown> = {}) =>
    repository.audit(`training.library.${action}`, 'training_library_entry', id, 'success', details);
  router.get(
    '/',
    asyncRoute(async (request, response) => {
      const { kind, status, enabled } = request.query;
      const kinds = String(kind ?? '')
        .split(',')
        .map((word) => word.trim())
        .filter((word) => trainingLibraryKindSchema.safeParse(word).success);
      const asked = String(status ?? '')
        .trim()
        .toLowerCase();
      const filter = {
        kinds,
        enabledOnly: enabled === 'true',
        status: ['all', 'candidate', 'archived'].find((known) => known === asked),
      };
      response.json(await library.list(ownerOf(request), filter));
    }),
  );
  router.post(
    '/',
    asyncRoute(async (request, response) => {
      const owner = ownerOf(request);
      const { entry, created } = await library.save(owner, trainingLibraryInputSchema.parse(request.body));
      if (created) await note('created', entry.id, { kind: entry.kind });
      response.status(created ? 201 : 200).json(entry);
    }),
  );
  router.get(
    '/export.md',
    asyncRoute(async (request, response) => {
      response.type('text/markdown; charset=utf-8').send(await library.exportMarkdown(ownerOf(request)));
    }),
  );
  router.post(
    '/import',
    asyncRoute(async (request, response) => {
      const owner = ownerOf(request);
      const { profileId } = profileSchema.parse(request.body);
      const { created, skipped, total } = await library.importFromProfile(owner, profileId);
      const counts = { created, skipped, total };
      await repository.audit('training.library.imported', 'training_profile', profileId, 'success', counts);
      response.json(counts);
    }),
  );
  router.post(
    '/confirm',
    asyncRoute(async (request, response) => {
      const owner = ownerOf(request);
      const { ids, action } = reviewSchema.parse(request.body);
      const result = await library.reviewCandidates(owner, ids, action);
      await note(action, ids[0] ?? '', { requested: ids.length, changed: result.changed });
      response.json(result);
    }),
  );
  router.post(
    '/match',
    asyncRoute(async (request, response) => {
      const { body, accountId = null } = matchSchema.parse(request.body);
      response.json(await library.resolve(ownerOf(request), body, accountId));
    }),
  );
  router.patch(
    '/:id',
    asyncRoute(async (request, response) => {
      const [owner, id] = [ownerOf(request), routeParam(request.params.id)];
      const { entry } = await library.save(owner, trainingLibraryInputSchema.parse(request.body), id);
      await note('updated', id);
      response.json(entry);
    }),
  );
  router.delete(
    '/:id',
    asyncRoute(async (request, response) => {
      const [owner, id] = [ownerOf(request), routeParam(request.params.id)];
      await library.remove(owner, id);
      await note('deleted', id);
      response.status(204).end();
    }),
  );
  return router;
}
