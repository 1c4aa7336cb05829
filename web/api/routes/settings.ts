import type {
  appearanceInputSchema,
  businessPricingSchema,
  identitySchema,
  privacySchema,
  settingsInputSchema,
  ThemePreference,
  WorkbenchSettings,
} from '../../../shared/settings/workbench-settings.ts';
import type { Merged } from '../../editing/merge-changes.ts';
import { type InputOf, request, withJson } from '../request.ts';

const settings = '/v1/workbench/settings';

export const settingsRoutes = {
  workbenchSettings: () => request<WorkbenchSettings>(settings),
  saveIdentity: (identity: Merged<InputOf<typeof identitySchema>>) =>
    request<WorkbenchSettings>(`${settings}/identity`, withJson('PATCH', identity)),
  savePrivacy: (privacy: Merged<InputOf<typeof privacySchema>>) =>
    request<WorkbenchSettings>(`${settings}/privacy`, withJson('PATCH', privacy)),
  saveBusinessPricing: (business: Merged<InputOf<typeof businessPricingSchema>>) =>
    request<WorkbenchSettings>(`${settings}/business`, withJson('PATCH', business)),
  saveAppearance: (theme: ThemePreference) =>
    request<WorkbenchSettings>(
      `${settings}/appearance`,
      withJson<typeof appearanceInputSchema>('PATCH', { theme }),
    ),
  saveWorkbenchSettings: (input: Merged<InputOf<typeof settingsInputSchema>>) =>
    request<WorkbenchSettings>(settings, withJson('PUT', input)),
};
