import { Router } from 'express';
import { z } from 'zod';
import { currencySchema } from '../../../shared/currencies.ts';
import { exchangeRateOverrideSchema } from '../../../shared/pricing/source-inputs.ts';
import { ownerOf } from '../../http/owner.ts';
import { asyncRoute } from '../../http/route.ts';
import type { ExchangeRateService } from '../../services/pricing/exchange-rate-service.ts';

const snapshotSchema = z.object({
  base: currencySchema.default('USD'),
  refresh: z.enum(['true', 'false']).default('false'),
});

export function exchangeRateRoutes({ exchange }: { exchange: ExchangeRateService }): Router {
  const router = Router();
  router.get(
    '/exchange-rates',
    asyncRoute(async (request, response) => {
      const { base, refresh } = snapshotSchema.parse(request.query);
      response.json(await exchange.snapshot(ownerOf(request), base, refresh === 'true'));
    }),
  );
  router.put(
    '/exchange-rates/override',
    asyncRoute(async (request, response) => {
      const owner = ownerOf(request);
      const { base, quote, rate } = exchangeRateOverrideSchema.parse(request.body);
      await exchange.override(owner, base, quote, rate);
      response.json({ saved: true });
    }),
  );
  return router;
}
