import { intelligenceRoutes } from '../../routes/intelligence.ts';
import type { Feature } from '../feature.ts';
import type { Foundation } from '../foundation.ts';

export function intelligenceFeature(base: Foundation): Feature {
  return { name: 'intelligence', routes: { '/api/v1': intelligenceRoutes(base) } };
}
