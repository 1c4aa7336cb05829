import { bindStores } from '../../db/bind-stores.ts';
import { documentRepository } from '../../db/documents/document-repository.ts';
import { laneRates } from '../../db/pricing/lane-rates.ts';
import { dataHealthRoutes } from '../../routes/data-health.ts';
import type { Feature } from '../feature.ts';
import type { Foundation } from '../foundation.ts';

export function dataHealthFeature(base: Foundation): Feature {
  const documents = documentRepository(base.database);
  const lanes = bindStores(base.database, laneRates);
  return {
    name: 'data-health',
    routes: { '/api/v1/workbench/data-health': dataHealthRoutes({ ...base, documents, lanes }) },
  };
}
