import { aiProfileRoutes } from '../../routes/ai-models/ai-profiles.ts';
import { aiProviderRoutes } from '../../routes/ai-models/ai-providers.ts';
import type { Feature } from '../feature.ts';
import type { Foundation } from '../foundation.ts';

export function aiModelsFeature(base: Foundation): Feature {
  return { name: 'ai-models', routes: { '/api/v1': [aiProviderRoutes(base), aiProfileRoutes(base)] } };
}
