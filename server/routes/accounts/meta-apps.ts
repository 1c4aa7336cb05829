import { Router } from 'express';
import { metaAppSchema, metaConfigurationSchema } from '../../../shared/accounts/account-inputs.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import { ownerOf } from '../../http/owner.ts';
import { asyncRoute, routeParam } from '../../http/route.ts';
import {
  createMetaApp,
  type MetaAccessNeeds,
  saveMetaConfiguration,
} from '../../services/accounts/meta-access.ts';
import { type AccountCheck, ownedAccount } from './owned-account.ts';

export function metaAppRoutes(needs: MetaAccessNeeds & AccountCheck): Router {
  const { repository } = needs;
  const router = Router();
  router.get(
    '/meta/apps',
    asyncRoute(async (request, response) => {
      response.json(await repository.listMetaApps(ownerOf(request)));
    }),
  );
  router.post(
    '/meta/apps',
    asyncRoute(async (request, response) => {
      const input = metaAppSchema.parse(request.body);
      response.status(201).json(await createMetaApp(needs, ownerOf(request), input));
    }),
  );
  router.get(
    '/meta/configurations',
    asyncRoute(async (request, response) => {
      response.json(await repository.listMetaConfigurations(ownerOf(request)));
    }),
  );
  router.get(
    '/accounts/:id/meta',
    asyncRoute(async (request, response) => {
      const { id } = await ownedAccount(needs, request, routeParam(request.params.id));
      const configuration = await repository.getMetaConfiguration(ownerOf(request), id);
      if (configuration) response.json(configuration);
      else response.status(404).json({ error: 'Meta configuration not found' });
    }),
  );
  router.put(
    '/accounts/:id/meta',
    asyncRoute(async (request, response) => {
      const account = await ownedAccount(needs, request, routeParam(request.params.id));
      if (account.provider !== 'meta') {
        const message = 'Only Meta accounts can store Meta configuration';
        throw new DomainError('ACCOUNT_PROVIDER_MISMATCH', 409, message);
      }
      const input = metaConfigurationSchema.parse(request.body);
      response.json(await saveMetaConfiguration(needs, ownerOf(request), account, input));
    }),
  );
  return router;
}
