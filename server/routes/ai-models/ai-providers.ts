import { type Response, Router } from 'express';
import {
  defaultModelSchema,
  endpointAccessSchema,
  type ModelTestResult,
  modelCredentialsSchema,
  modelEditSchema,
  modelSetupSchema,
} from '../../../shared/ai-models/model-inputs.ts';
import { ownerOf } from '../../http/owner.ts';
import { asyncRoute, routeParam } from '../../http/route.ts';
import { aiEndpointAccess } from '../../security/ai-endpoint.ts';
import {
  type AiProviderNeeds,
  chooseDefaultProvider,
  editProvider,
  setUpProvider,
  testCredentials,
  testProvider,
} from '../../services/ai-models/ai-providers.ts';
import { ProviderTestReceipts } from '../../services/ai-models/provider-probe.ts';

/** How owners set up, test and choose their model services. */
export function aiProviderRoutes(needs: AiProviderNeeds & { now: () => number }): Router {
  const { config, repository } = needs;
  const receipts = new ProviderTestReceipts(needs.now);
  const router = Router();
  router.get(
    '/ai/endpoint-access',
    asyncRoute(async (request, response) => {
      response.json(await aiEndpointAccess(config, repository, ownerOf(request)));
    }),
  );
  router.put(
    '/ai/endpoint-access',
    asyncRoute(async (request, response) => {
      const owner = ownerOf(request);
      const { allowPrivateAiEndpoints } = endpointAccessSchema.parse(request.body);
      await repository.savePrivateAiEndpointsAllowed(owner, allowPrivateAiEndpoints);
      response.json(await aiEndpointAccess(config, repository, owner));
    }),
  );
  router.post(
    '/ai/providers/test',
    asyncRoute(async (request, response) => {
      const credentials = modelCredentialsSchema.parse(request.body);
      answerTest(response, await testCredentials(needs, receipts, ownerOf(request), credentials));
    }),
  );
  router.post(
    '/ai/setup',
    asyncRoute(async (request, response) => {
      const input = modelSetupSchema.parse(request.body);
      response.status(201).json(await setUpProvider(needs, receipts, ownerOf(request), input));
    }),
  );
  router.get(
    '/ai/default-provider',
    asyncRoute(async (request, response) => {
      response.json({ providerId: await repository.defaultAiProviderId(ownerOf(request)) });
    }),
  );
  router.put(
    '/ai/default-provider',
    asyncRoute(async (request, response) => {
      const { providerId } = defaultModelSchema.parse(request.body);
      await chooseDefaultProvider(needs, ownerOf(request), providerId);
      response.json({ providerId });
    }),
  );
  router.put(
    '/ai/providers/:id',
    asyncRoute(async (request, response) => {
      const input = modelEditSchema.parse(request.body);
      response.json(await editProvider(needs, ownerOf(request), routeParam(request.params.id), input));
    }),
  );
  router.post(
    '/ai/providers/:id/test',
    asyncRoute(async (request, response) => {
      answerTest(response, await testProvider(needs, ownerOf(request), routeParam(request.params.id)));
    }),
  );
  return router;
}

function answerTest(response: Response, result: ModelTestResult): void {
  response.status(result.ok ? 200 : 422).json(result);
}
