import type { ThemePreference, WorkbenchSettings } from '../../../shared/settings/workbench-settings.ts';
import type { TranslationPreferencePatch } from '../../../shared/translation/translation-preference.ts';
import type { TranslationPreference } from '../../../shared/types.ts';
import { request, withJson } from '../request.ts';

export const settingsRoutes = {
  workbenchSettings: () => request<WorkbenchSettings>('/v1/workbench/settings'),
  saveAppearance: (theme: ThemePreference) =>
    request<WorkbenchSettings>('/v1/workbench/settings/appearance', withJson('PATCH', { theme })),
  translationPreference: () => request<TranslationPreference>('/v1/translation/preferences'),
  updateTranslationPreference: (input: TranslationPreferencePatch) =>
    request<TranslationPreference>('/v1/translation/preferences', withJson('PUT', input)),
};
