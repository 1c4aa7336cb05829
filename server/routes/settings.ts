import { Router } from 'express';
import type { z } from 'zod';
import {
  appearanceInputSchema,
  businessPricingSchema,
  identitySchema,
  privacySchema,
  settingsInputSchema,
} from '../../shared/settings/workbench-settings.ts';
import type { WorkbenchRepository } from '../db/settings/workbench-repository.ts';
import { ownerOf } from '../http/owner.ts';
import { asyncRoute } from '../http/route.ts';
import type { EncryptionService } from '../security/encryption.ts';

export function settingsRoutes(needs: {
  workbench: WorkbenchRepository;
  encryption: EncryptionService;
}): Router {
  const { workbench, encryption } = needs;
  const router = Router();
  router.get(
    '/settings',
    asyncRoute(async (request, response) => {
      response.json(await workbench.getSettings(ownerOf(request)));
    }),
  );
  const section = <Input>(
    name: string,
    schema: z.ZodType<Input>,
    sectionsOf: (input: Input) => Parameters<WorkbenchRepository['saveSections']>[1],
  ) =>
    router.patch(
      `/settings/${name}`,
      asyncRoute(async (request, response) => {
        const sections = sectionsOf(schema.parse(request.body));
        response.json(await workbench.saveSections(ownerOf(request), sections));
      }),
    );
  section('identity', identitySchema, (identity) => ({ identity }));
  section('privacy', privacySchema, (privacy) => ({ privacy }));
  section('business', businessPricingSchema, (business) => ({ business }));
  section('appearance', appearanceInputSchema, ({ theme }) => ({ appearance: theme }));
  router.put(
    '/settings',
    asyncRoute(async (request, response) => {
      const { model, ...sections } = settingsInputSchema.parse(request.body);
      const { apiKey = '', clearApiKey, ...storedModel } = model;
      const key = apiKey.trim() ? encryption.encrypt(apiKey.trim()) : clearApiKey ? null : undefined;
      response.json(await workbench.saveSettings(ownerOf(request), { ...sections, model: storedModel }, key));
    }),
  );
  return router;
}
