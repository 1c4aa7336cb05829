import { dataHealthRoutes } from '../../routes/data-health.ts';
import type { Feature } from '../feature.ts';
import type { Foundation } from '../foundation.ts';

export function dataHealthFeature(base: Foundation): Feature {
  return {
    name: 'data-health',
    routes: { '/api/v1/workbench/data-health': dataHealthRoutes(base) },
  };
}
