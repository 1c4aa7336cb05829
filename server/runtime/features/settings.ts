import { settingsRoutes } from '../../routes/settings.ts';
import type { Feature } from '../feature.ts';
import type { Foundation } from '../foundation.ts';

export function settingsFeature(base: Foundation): Feature {
  return { name: 'settings', routes: { '/api/v1/workbench': settingsRoutes(base) } };
}
