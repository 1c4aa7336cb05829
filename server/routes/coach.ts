import { Router } from 'express';
import { overviewScopeSchema } from '../../shared/crm/customer-inputs.ts';
import { ownerOf } from '../http/owner.ts';
import { asyncRoute } from '../http/route.ts';
import { loadTodayBoard, type TodayNeeds } from '../services/coach/today-board.ts';

export function coachRoutes(needs: TodayNeeds): Router {
  const router = Router();
  router.get(
    '/today',
    asyncRoute(async (request, response) => {
      const { accountId } = overviewScopeSchema.parse({ accountId: request.query.accountId || undefined });
      response.json(await loadTodayBoard(needs, ownerOf(request), accountId));
    }),
  );
  return router;
}
