import type { z } from 'zod';
import type {
  BusinessPricing,
  settingsInputSchema,
  ThemePreference,
  WorkbenchSettings,
} from '../../../shared/settings/workbench-settings.ts';
import { request, withJson } from '../request.ts';

const saveSection = (section: string, value: unknown) =>
  request<WorkbenchSettings>(`/v1/workbench/settings/${section}`, withJson('PATCH', value));

export const settingsRoutes = {
  workbenchSettings: () => request<WorkbenchSettings>('/v1/workbench/settings'),
  saveIdentity: (identity: WorkbenchSettings['identity']) => saveSection('identity', identity),
  savePrivacy: (privacy: WorkbenchSettings['privacy']) => saveSection('privacy', privacy),
  saveBusinessPricing: (business: BusinessPricing) => saveSection('business', business),
  saveAppearance: (theme: ThemePreference) => saveSection('appearance', { theme }),
  saveWorkbenchSettings: (settings: z.input<typeof settingsInputSchema>) =>
    request<WorkbenchSettings>('/v1/workbench/settings', withJson('PUT', settings)),
};
