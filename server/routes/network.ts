import { Router } from 'express';
import { z } from 'zod';
import { networkModes } from '../../shared/network/network-status.ts';
import { ownerOf } from '../http/owner.ts';
import { asyncRoute } from '../http/route.ts';
import type { NetworkProxyService } from '../network/proxy-service.ts';

const proxyUrlSchema = z.string().max(2048);
const saveSchema = z.strictObject({ proxyUrl: proxyUrlSchema, mode: z.enum(networkModes).optional() });
const testSchema = z.strictObject({
  proxyUrl: proxyUrlSchema.optional(),
  mode: z.enum(networkModes).optional(),
  target: z.enum(['whatsapp', 'all']).optional(),
});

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
      const { proxyUrl, mode } = saveSchema.parse(request.body);
      const status = await network.save(owner, proxyUrl, mode);
      await onChange(owner);
      response.json(status);
    }),
  );
  router.post(
    '/network/test',
    asyncRoute(async (request, response) => {
      response.json(await network.test(ownerOf(request), testSchema.parse(request.body ?? {})));
    }),
  );
  return router;
}
