import { Router } from 'express';
import { demoMessageSchema } from '../../shared/messages/message-inputs.ts';
import { asyncRoute } from '../http/route.ts';
import type { DemoProvider } from '../providers/demo-provider.ts';
import { type AccountCheck, ownedAccount } from './accounts/owned-account.ts';

/** Lets the user play a customer. For a server with demo accounts only. */
export function demoRoutes(needs: AccountCheck & { demo: Pick<DemoProvider, 'simulateInbound'> }): Router {
  const router = Router();
  router.post(
    '/demo/inbound',
    asyncRoute(async (request, response) => {
      const input = demoMessageSchema.parse(request.body);
      await ownedAccount(needs, request, input.accountId);
      response.status(201).json(await needs.demo.simulateInbound(input));
    }),
  );
  return router;
}
