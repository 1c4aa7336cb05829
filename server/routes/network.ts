import { Router } from 'express';
import { networkProxySchema, networkTestSchema } from '../../shared/network/network-inputs.ts';
import { ownerOf } from '../http/owner.ts';
import { asyncRoute } from '../http/route.ts';
import type { NetworkProxyService } from '../network/proxy-service.ts';

export function networkRoutes(needs: {
  network: NetworkProxyService;
  /** Lets the owner's connections take the new way. */
  onChange: (owner: string) => Promise<void>;
}): Router {
  const { network, onChange } = needs;
  const router = Router();
  router.get('/network', (request, response) => {
    response.json(network.status(ownerOf(request)));
  });
  router.put(
    '/network',
    asyncRoute(async (request, response) => {
      const owner = ownerOf(request);
      const { proxyUrl, mode } = networkProxySchema.parse(request.body);
      const status = await network.save(owner, proxyUrl, mode);
      await onChange(owner);
      response.json(status);
    }),
  );
  router.post(
    '/network/test',
    asyncRoute(async (request, response) => {
      response.json(await network.test(ownerOf(request), networkTestSchema.parse(request.body ?? {})));
    }),
  );
  return router;
}
