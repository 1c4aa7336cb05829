import type { ThemePreference, WorkbenchSettings } from '../../../shared/settings/workbench-settings.ts';
import { request, withJson } from '../request.ts';

export const settingsRoutes = {
  workbenchSettings: () => request<WorkbenchSettings>('/v1/workbench/settings'),
  saveAppearance: (theme: ThemePreference) =>
    request<WorkbenchSettings>('/v1/workbench/settings/appearance', withJson('PATCH', { theme })),
};
