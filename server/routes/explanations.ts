/*
 * Serves one POST route that checks the message id in the path and the wish in the body together,
 * then lets the service explain that message for the request's owner.
 */
import { Router } from 'express';
import { DomainError } from '../../shared/domain-error.ts';
import { explainMessageSchema } from '../../shared/explanations/message-explanation.ts';
import { idSchema } from '../../shared/ids.ts';
import { ownerOf } from '../http/owner.ts';
import { asyncRoute } from '../http/route.ts';
import type { MessageExplanationService } from '../services/explanations/message-explanation-service.ts';

export function explanationRoutes(service: MessageExplanationService): Router {
  const router = Router();
  router.post(
    '/messages/:id/explain',
    asyncRoute(async (request, response) => {
      const id = idSchema.safeParse(request.params.id);
      // A request without a body counts as an empty object, so the schema alone decides which
      // fields may be left out.
      const wish = explainMessageSchema.safeParse(request.body ?? {});
      if (!id.success || !wish.success) {
        throw new DomainError('EXPLANATION_INPUT_INVALID', 400, '消息编号或模型编号无效');
      }
      response.json(await service.explain(ownerOf(request), id.data, wish.data));
    }),
  );
  return router;
}
