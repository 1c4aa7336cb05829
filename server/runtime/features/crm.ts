import { bindStores } from '../../db/bind-stores.ts';
import { clientPanelRows } from '../../db/crm/client-panel-rows.ts';
import { clientTasks } from '../../db/crm/client-tasks.ts';
import { customerReads } from '../../db/crm/customer-repository.ts';
import { customerRequirements } from '../../db/crm/customer-requirements-repository.ts';
import { customerSales } from '../../db/crm/customer-sales-repository.ts';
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
  const store = bindStores(
    base.database,
    clientPanelRows,
    clientTasks,
    customerReads,
    customerRequirements,
    customerSales,
  );
  const overview = new CrmOverviewService(base);
  const reminders = new CrmReminders({ ...base, overview });
  const customers = new CrmCustomerService({ ...base, overview });
  return {
    name: 'crm',
    routes: {
      '/api/v1': clientPanelRoutes({ ...base, store, lookupsOf }),
      '/api/v1/workbench/coach': coachRoutes({ boards: new TodayBoards({ ...base, overview }) }),
      '/api/v1/crm': [
        crmRoutes({ ...base, store, customers }),
        overviewRoutes({ ...base, overview }),
        reminderRoutes({ ...base, reminders }),
        customerSalesRoutes(store),
        customerRequirementsRoutes(store),
      ],
    },
  };
}
