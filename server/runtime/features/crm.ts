import { customerRequirementsRoutes } from '../../routes/crm/customer-requirements.ts';
import type { Feature } from '../feature.ts';
import type { Foundation } from '../foundation.ts';

export function crmFeature(base: Foundation): Feature {
  return { name: 'crm', routes: { '/api/v1/crm': customerRequirementsRoutes(base) } };
}
