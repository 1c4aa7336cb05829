import { coachRoutes } from '../../routes/coach.ts';
import { clientPanelRoutes } from '../../routes/crm/client-panel.ts';
import { crmRoutes } from '../../routes/crm/crm.ts';
import { customerRequirementsRoutes } from '../../routes/crm/customer-requirements.ts';
import { customerSalesRoutes } from '../../routes/crm/customer-sales.ts';
import { overviewRoutes } from '../../routes/crm/overview.ts';
import { reminderRoutes } from '../../routes/crm/reminders.ts';
import { TodayBoards } from '../../services/coach/today-board.ts';
import { CrmCustomerService } from '../../services/crm/crm-customer-service.ts';
import { CrmOverviewService } from '../../services/crm/crm-overview-service.ts';
import { CrmReminders } from '../../services/crm/crm-reminders.ts';
import type { QuoteLookups } from '../../services/pricing/quote-lookups.ts';
import type { Feature } from '../feature.ts';
import type { Foundation } from '../foundation.ts';

export function crmFeature(
  base: Foundation,
  { lookupsOf }: { lookupsOf: (owner: string) => QuoteLookups },
): Feature {
  const overview = new CrmOverviewService(base);
  const reminders = new CrmReminders({ ...base, overview });
  const customers = new CrmCustomerService({ ...base, overview });
  return {
    name: 'crm',
    routes: {
      '/api/v1': clientPanelRoutes({ ...base, lookupsOf }),
      '/api/v1/workbench/coach': coachRoutes({ boards: new TodayBoards({ ...base, overview }) }),
      '/api/v1/crm': [
        crmRoutes({ ...base, customers }),
        overviewRoutes({ ...base, overview }),
        reminderRoutes({ ...base, reminders }),
        customerSalesRoutes(base),
        customerRequirementsRoutes(base),
      ],
    },
  };
}
