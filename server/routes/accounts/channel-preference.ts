import { Router } from 'express';
import {
  type IntegrationPreferenceInput,
  integrationPreferenceSchema,
} from '../../../shared/accounts/account-inputs.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import type { PublishToOwner } from '../../../shared/realtime-event.ts';
import type { Repository } from '../../db/repository.ts';
import { ownerOf } from '../../http/owner.ts';
import { asyncRoute } from '../../http/route.ts';

export function channelPreferenceRoutes(needs: {
  repository: Repository;
  publishToOwner: PublishToOwner;
  /** Only Meta's own channel may be used. */
  officialOnly: boolean;
}): Router {
  const { repository, publishToOwner, officialOnly } = needs;
  const router = Router();
  router.get(
    '/integration/preference',
    asyncRoute(async (request, response) => {
      response.json(await repository.getIntegrationPreference(ownerOf(request)));
    }),
  );
  router.put(
    '/integration/preference',
    asyncRoute(async (request, response) => {
      const input = integrationPreferenceSchema.parse(request.body);
      if (officialOnly && prefersUnofficialChannel(input)) {
        const message =
          'This runtime accepts official WhatsApp channels only; use Meta as the default provider';
        throw new DomainError('UNOFFICIAL_PROVIDER_DISABLED', 403, message);
      }
      const owner = ownerOf(request);
      const preference = await repository.updateIntegrationPreference(input, owner);
      await repository.audit('integration.preference.updated', 'integration', 'default', 'success', {
        ...preference,
      });
      publishToOwner(owner, 'integration.preference.changed', preference);
      response.json(preference);
    }),
  );
  return router;
}

function prefersUnofficialChannel({ strategy, defaultProvider }: IntegrationPreferenceInput): boolean {
  return strategy === 'free_first' || defaultProvider === 'whatsapp_web';
}
