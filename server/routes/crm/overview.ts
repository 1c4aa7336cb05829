import { type Request, Router } from 'express';
import { checkedRange, shanghaiPeriod, type TimeRange } from '../../../shared/crm/analytics.ts';
import {
  activityQuerySchema,
  currentQuerySchema,
  type OverviewRangeQuery,
  overviewRangeSchema,
  stagesQuerySchema,
  trendQuerySchema,
  workQuerySchema,
} from '../../../shared/crm/customer-inputs.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import { ownerOf } from '../../http/owner.ts';
import { asyncRoute } from '../../http/route.ts';
import type { CrmOverviewService } from '../../services/crm/crm-overview-service.ts';

/** The records of one account, or of all that the caller has. */
export const scopeOf = (request: Request, accountId: string | undefined) => ({
  owner: ownerOf(request),
  accountId: accountId ?? null,
});

export function overviewRoutes({
  overview,
  now,
}: {
  overview: CrmOverviewService;
  now: () => number;
}): Router {
  const router = Router();
  router.get(
    '/overview/activity',
    asyncRoute(async (request, response) => {
      const query = activityQuerySchema.parse(request.query);
      const { metric, period, accountId, part } = query;
      const [scope, wanted] = [scopeOf(request, accountId), { metric, range: rangeOf(query, now()), period }];
      response.json(
        await (part === 'figures'
          ? overview.activityFigures(scope, wanted)
          : overview.activity(scope, wanted)),
      );
    }),
  );
  router.get(
    '/overview/sales-export',
    asyncRoute(async (request, response) => {
      const query = overviewRangeSchema.parse(request.query);
      const csv = await overview.salesCsv(scopeOf(request, query.accountId), rangeOf(query, now()));
      response.json({ csv });
    }),
  );
  router.get(
    '/overview/current',
    asyncRoute(async (request, response) => {
      const { accountId, metric, part } = currentQuerySchema.parse(request.query);
      const { details, ...figure } = await overview.current(scopeOf(request, accountId), metric);
      response.json(part === 'figures' ? figure : { ...figure, details });
    }),
  );
  router.get(
    '/overview/work',
    asyncRoute(async (request, response) => {
      const { accountId, tab, first } = workQuerySchema.parse(request.query);
      const scope = scopeOf(request, accountId);
      response.json(await (tab ? overview.workPage(scope, tab, first) : overview.work(scope)));
    }),
  );
  router.get(
    '/overview/stages',
    asyncRoute(async (request, response) => {
      const { accountId, stage } = stagesQuerySchema.parse(request.query);
      const scope = scopeOf(request, accountId);
      response.json(
        await (stage === undefined ? overview.stages(scope) : overview.customersIn(scope, stage)),
      );
    }),
  );
  router.get(
    '/overview/trend',
    asyncRoute(async (request, response) => {
      const { accountId, part } = trendQuerySchema.parse(request.query);
      const scope = scopeOf(request, accountId);
      response.json(await (part === 'figures' ? overview.trendFigures(scope) : overview.trend(scope)));
    }),
  );
  return router;
}

function rangeOf({ period, start, end }: OverviewRangeQuery, now: number): TimeRange {
  if (!start !== !end || (period === 'custom' && !start)) {
    throw new DomainError('ANALYTICS_RANGE', 400, '请同时提供开始和结束时间');
  }
  if (start && end) return checkedRange({ start, end });
  return shanghaiPeriod(period === 'month' ? 'month' : 'week', now);
}
