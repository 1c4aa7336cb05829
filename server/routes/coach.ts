/*
 * Answers with the owner's board for today, for one account or, without one, with `null` as the
 * account. A request that names `first` gets the board with the fields of partOfBoard laid over
 * it.
 */
import { Router } from 'express';
import { partOfBoard } from '../../shared/coach/today.ts';
import { todayQuerySchema } from '../../shared/crm/customer-inputs.ts';
import { ownerOf } from '../http/owner.ts';
import { asyncRoute } from '../http/route.ts';
import type { TodayBoards } from '../services/coach/today-board.ts';

export function coachRoutes({ boards }: { boards: TodayBoards }): Router {
  const router = Router();
  router.get(
    '/today',
    asyncRoute(async (request, response) => {
      const { accountId, first, day = '', dismissed = '' } = todayQuerySchema.parse(request.query);
      const board = await boards.load(ownerOf(request), accountId || null);
      // Compared with `undefined`, because a `first` of 0 is also a request for a part.
      response.json(
        first === undefined
          ? board
          : { ...board, ...partOfBoard(board, first, { day, ids: dismissed.split(',') }) },
      );
    }),
  );
  return router;
}
