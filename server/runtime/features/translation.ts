import { translationRoutes } from '../../routes/translation.ts';
import type { Feature } from '../feature.ts';
import type { Foundation } from '../foundation.ts';

export function translationFeature(base: Foundation): Feature {
  return { name: 'translation', routes: { '/api/v1': translationRoutes(base) } };
}
