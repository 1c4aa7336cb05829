import { type Request, Router } from 'express';
import { idSchema } from '../../../shared/ids.ts';
import { freightConfigSchema } from '../../../shared/pricing/freight-config.ts';
import { freightInputSchema } from '../../../shared/pricing/freight-input.ts';
import { sourceKeysSchema } from '../../../shared/pricing/freight-settings.ts';
import { shipmentFeesInputSchema } from '../../../shared/pricing/shipment-fees.ts';
import {
  freightCalibrationSchema,
  hsSearchSchema,
  hsVerificationSchema,
  rebateLookupSchema,
  routeQuestionSchema,
  savedRouteSchema,
  sourceTestSchema,
} from '../../../shared/pricing/source-inputs.ts';
import { ownerOf } from '../../http/owner.ts';
import { asyncRoute } from '../../http/route.ts';
import type { FreightSettingsService } from '../../services/pricing/freight-settings-service.ts';
import {
  findRebate,
  type RebateNeeds,
  searchHsCodes,
  verifyHsCode,
} from '../../services/pricing/hs-lookup.ts';

export function pricingSourceRoutes(needs: RebateNeeds & { freight: FreightSettingsService }): Router {
  const { freight } = needs;
  const router = Router();
  type Method = 'get' | 'post' | 'put';
  const on = (method: Method, path: string, answer: (owner: string, request: Request) => unknown) =>
    router[method](
      path,
      asyncRoute(async (request, response) => {
        response.json(await answer(ownerOf(request), request));
      }),
    );

  on('get', '/fee-templates', (owner) => freight.templates(owner));
  on('put', '/fee-templates', (owner, { body }) =>
    freight.saveTemplates(owner, shipmentFeesInputSchema.parse(body).fees),
  );
  on('post', '/fee-templates/migration/:id/ack', (owner, { params }) =>
    freight.acknowledgeMigration(owner, idSchema.parse(params.id)),
  );

  on('get', '/freight', (owner) => freight.settings(owner));
  on('put', '/freight', (owner, { body }) => freight.save(owner, freightConfigSchema.parse(body)));
  on('post', '/freight/estimate', (owner, { body }) =>
    freight.estimate(owner, freightInputSchema.parse(body)),
  );
  on('post', '/freight/calibrate', (owner, { body }) => {
    const { freight: input, actual } = freightCalibrationSchema.parse(body);
    return freight.calibrate(owner, input, actual);
  });

  on('post', '/pricing/route', (owner, { body }) => {
    const { origin, destination, refresh } = routeQuestionSchema.parse(body);
    return freight.route(owner, origin, destination, refresh);
  });
  on('put', '/pricing/route', (owner, { body }) => {
    const { origin, destination, distanceKm } = savedRouteSchema.parse(body);
    return freight.saveRoute(owner, origin, destination, distanceKm);
  });

  on('get', '/data-sources', (owner) => freight.sourceStatus(owner));
  on('put', '/data-sources', (owner, { body }) => freight.saveKeys(owner, sourceKeysSchema.parse(body)));
  on('post', '/data-sources/test', (owner, { body }) => {
    const { kind, keys } = sourceTestSchema.parse(body);
    return freight.testSource(owner, kind, keys);
  });

  on('post', '/pricing/hs/search', (owner, { body }) =>
    searchHsCodes(freight.sources(owner), hsSearchSchema.parse(body).query),
  );
  on('post', '/pricing/hs/verify', (owner, { body }) => {
    const { code, candidateRate } = hsVerificationSchema.parse(body);
    return verifyHsCode(freight.sources(owner), code, candidateRate);
  });
  on('post', '/pricing/rebate', (owner, { body }) =>
    findRebate(needs, freight.sources(owner), owner, rebateLookupSchema.parse(body)),
  );
  return router;
}
