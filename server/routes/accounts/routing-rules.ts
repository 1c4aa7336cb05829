import { type Request, Router } from 'express';
import { leadSchema, routingRuleSchema } from '../../../shared/accounts/account-inputs.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import type { RoutingRuleInput } from '../../db/accounts/routing-rules.ts';
import type { Repository } from '../../db/repository.ts';
import { ownerOf } from '../../http/owner.ts';
import { asyncRoute, routeParam } from '../../http/route.ts';

/** The rules that say which account takes a new lead. */
export function routingRuleRoutes({ repository }: { repository: Repository }): Router {
  async function checkedRule(request: Request): Promise<RoutingRuleInput> {
    const rule = routingRuleSchema.parse(request.body);
    const accounts = [
      ['Preferred', rule.preferredAccountId],
      ['Fallback', rule.fallbackAccountId],
    ] as const;
    for (const [name, id] of accounts) {
      if (id === null || (await repository.getAccount(ownerOf(request), id))) continue;
      throw new DomainError('ROUTING_ACCOUNT_NOT_FOUND', 404, `${name} routing account not found`);
    }
    return rule;
  }

  const router = Router();
  router.get(
    '/routing/rules',
    asyncRoute(async (request, response) => {
      response.json(await repository.listRoutingRules(ownerOf(request)));
    }),
  );
  router.post(
    '/routing/rules',
    asyncRoute(async (request, response) => {
      const input = await checkedRule(request);
      const rule = await repository.createRoutingRule({ ...input, ownerUserId: ownerOf(request) });
      await repository.audit('routing.rule.created', 'routing_rule', rule.id, 'success');
      response.status(201).json(rule);
    }),
  );
  router.put(
    '/routing/rules/:id',
    asyncRoute(async (request, response) => {
      const input = await checkedRule(request);
      const id = routeParam(request.params.id);
      const rule = await repository.updateRoutingRule(ownerOf(request), id, input);
      if (!rule) throw ruleNotFound();
      const { preferredAccountId, fallbackAccountId } = rule;
      const details = { preferredAccountId, fallbackAccountId };
      await repository.audit('routing.rule.updated', 'routing_rule', id, 'success', details);
      response.json(rule);
    }),
  );
  router.delete(
    '/routing/rules/:id',
    asyncRoute(async (request, response) => {
      const id = routeParam(request.params.id);
      if (!(await repository.deleteRoutingRule(ownerOf(request), id))) throw ruleNotFound();
      await repository.audit('routing.rule.deleted', 'routing_rule', id, 'success');
      response.status(204).end();
    }),
  );
  router.post(
    '/routing/resolve',
    asyncRoute(async (request, response) => {
      const { leadType, region } = leadSchema.parse(request.body);
      response.json(await repository.resolveRouting(ownerOf(request), leadType, region));
    }),
  );
  return router;
}

function ruleNotFound(): DomainError {
  return new DomainError('ROUTING_RULE_NOT_FOUND', 404, 'Routing rule not found');
}
