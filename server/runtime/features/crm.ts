import { crmRoutes } from '../../routes/crm/crm.ts';
import { customerRequirementsRoutes } from '../../routes/crm/customer-requirements.ts';
import { customerSalesRoutes } from '../../routes/crm/customer-sales.ts';
import type { Feature } from '../feature.ts';
import type { Foundation } from '../foundation.ts';

export function crmFeature(base: Foundation): Feature {
  return {
    name: 'crm',
    routes: { '/api/v1/crm': [crmRoutes(base), customerSalesRoutes(base), customerRequirementsRoutes(base)] },
  };
}
