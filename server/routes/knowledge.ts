import { Router } from 'express';
import { z } from 'zod';
import { idSchema } from '../../shared/ids.ts';
import { knowledgeKinds } from '../../shared/knowledge/knowledge.ts';
import { knowledgeExportDocument } from '../../shared/knowledge/knowledge-import.ts';
import {
  knowledgeBatchSchema,
  knowledgeImportSchema,
  knowledgePatchSchema,
  knowledgeSearchSchema,
} from '../../shared/knowledge/knowledge-schema.ts';
import type { KnowledgeRepository } from '../db/knowledge/knowledge-repository.ts';
import { ownerOf } from '../http/owner.ts';
import { asyncRoute } from '../http/route.ts';

const filterSchema = z.object({
  kind: z.enum(knowledgeKinds).optional(),
  query: z.string().max(2000).optional(),
  activeOnly: z
    .enum(['true', 'false'])
    .default('false')
    .transform((value) => value === 'true'),
});

interface KnowledgeNeeds {
  knowledge: KnowledgeRepository;
  now: () => number;
}

/** The store checks what is written: private content first, then the fields. */
export function knowledgeRoutes({ knowledge, now }: KnowledgeNeeds): Router {
  const router = Router();
  router.get(
    '/knowledge',
    asyncRoute(async (request, response) => {
      response.json(await knowledge.list(ownerOf(request), filterSchema.parse(request.query)));
    }),
  );
  router.get(
    '/knowledge/export',
    asyncRoute(async (request, response) => {
      const entries = await knowledge.list(ownerOf(request));
      response.setHeader('content-disposition', 'attachment; filename="vorn-knowledge.json"');
      response.json(knowledgeExportDocument(entries, new Date(now()).toISOString()));
    }),
  );
  router.get(
    '/knowledge/captures/:id',
    asyncRoute(async (request, response) => {
      response.json(await knowledge.captureSource(ownerOf(request), idSchema.parse(request.params.id)));
    }),
  );
  router.post(
    '/knowledge/captures/:id/undo',
    asyncRoute(async (request, response) => {
      await knowledge.undoCapture(ownerOf(request), idSchema.parse(request.params.id));
      response.json({ ok: true });
    }),
  );
  router.post(
    '/knowledge/batch',
    asyncRoute(async (request, response) => {
      const sorted = await knowledge.batch(ownerOf(request), knowledgeBatchSchema.parse(request.body));
      response.json({ ok: true, ...sorted });
    }),
  );
  router.post(
    '/knowledge/search',
    asyncRoute(async (request, response) => {
      const { query, limit } = knowledgeSearchSchema.parse(request.body);
      response.json({ items: await knowledge.search(ownerOf(request), query, limit) });
    }),
  );
  router.post(
    '/knowledge/import/preview',
    asyncRoute(async (request, response) => {
      response.json(
        await knowledge.previewImport(ownerOf(request), knowledgeImportSchema.parse(request.body).rows),
      );
    }),
  );
  router.post(
    '/knowledge/import/confirm',
    asyncRoute(async (request, response) => {
      const { rows } = knowledgeImportSchema.parse(request.body);
      response.status(201).json(await knowledge.importRows(ownerOf(request), rows));
    }),
  );
  router.post(
    '/knowledge',
    asyncRoute(async (request, response) => {
      response.status(201).json(await knowledge.create(ownerOf(request), request.body));
    }),
  );
  router
    .route('/knowledge/:id')
    .get(
      asyncRoute(async (request, response) => {
        response.json(await knowledge.get(ownerOf(request), idSchema.parse(request.params.id)));
      }),
    )
    .put(
      asyncRoute(async (request, response) => {
        const id = idSchema.parse(request.params.id);
        response.json(await knowledge.update(ownerOf(request), id, request.body));
      }),
    )
    .patch(
      asyncRoute(async (request, response) => {
        const id = idSchema.parse(request.params.id);
        response.json(await knowledge.patch(ownerOf(request), id, knowledgePatchSchema.parse(request.body)));
      }),
    );
  return router;
}
