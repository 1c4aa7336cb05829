import { Router } from 'express';
import { z } from 'zod';
import { phoneSchema } from '../../shared/contacts/contact-inputs.ts';
import { idSchema } from '../../shared/ids.ts';
import { asyncRoute } from '../http/route.ts';
import type { DemoProvider } from '../providers/demo-provider.ts';
import { type AccountCheck, ownedAccount } from './accounts/owned-account.ts';

const inboundSchema = z.object({
  accountId: idSchema,
  displayName: z.string().trim().min(1).max(80),
  phone: phoneSchema,
  body: z.string().trim().min(1).max(10_000),
});

/** Lets the user play a customer. For a server with demo accounts only. */
export function demoRoutes(needs: AccountCheck & { demo: Pick<DemoProvider, 'simulateInbound'> }): Router {
  const router = Router();
  router.post(
    '/demo/inbound',
    asyncRoute(async (request, response) => {
      const input = inboundSchema.parse(request.body);
      await ownedAccount(needs, request, input.accountId);
      response.status(201).json(await needs.demo.simulateInbound(input));
    }),
  );
  return router;
}
