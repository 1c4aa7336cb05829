import type { TodayBoard } from '../../../shared/coach/today.ts';
import type { followupPatchSchema } from '../../../shared/conversations/conversation-inputs.ts';
import type { CustomerPage } from '../../../shared/crm/crm-customer.ts';
import type {
  CrmWorkList,
  OverviewActivity,
  OverviewCurrent,
  OverviewTrend,
} from '../../../shared/crm/crm-overview.ts';
import type {
  CrmReminder,
  ReminderRules,
  reminderRulesSchema,
  seenReminderSchema,
} from '../../../shared/crm/crm-reminder.ts';
import type {
  activityQuerySchema,
  contactPromotionSchema,
  currentQuerySchema,
  customerListSchema,
  manualFollowupSchema,
  newCustomerSchema,
  overviewRangeSchema,
} from '../../../shared/crm/customer-inputs.ts';
import type { CustomerProfile } from '../../../shared/crm/customer-profile.ts';
import type { TimelinePage } from '../../../shared/crm/customer-timeline.ts';
import type {
  ConversationFollowUp,
  FollowUpStatus,
} from '../../../shared/intelligence/conversation-analysis.ts';
import { type InputOf, request, withJson } from '../request.ts';

const customers = '/v1/crm/customers';
const overview = '/v1/crm/overview';

/** What is set of the options, as the end of an address. */
function queryText(options: Record<string, string | number | null | undefined>): string {
  const given = Object.entries(options).filter(
    ([, value]) => value !== undefined && value !== null && value !== '',
  );
  return given.length > 0
    ? `?${new URLSearchParams(given.map(([name, value]) => [name, String(value)]))}`
    : '';
}

export const customerRoutes = {
  crmCustomers: (options: InputOf<typeof customerListSchema>) =>
    request<CustomerPage>(customers + queryText({ page: 1, ...options })),
  crmCustomer: (id: string) => request<CustomerProfile>(`${customers}/${id}`),
  createCrmCustomer: (input: InputOf<typeof newCustomerSchema>) =>
    request<{ id: string }>(customers, withJson('POST', input)),
  promoteContact: (contactId: string) =>
    request<{ id: string; alreadyCustomer: boolean }>(
      `${customers}/from-contact`,
      withJson<typeof contactPromotionSchema>('POST', { contactId }),
    ),
  crmTimeline: (id: string, cursor?: string | null) =>
    request<TimelinePage>(`${customers}/${id}/timeline${queryText({ cursor })}`),
  addCustomerFact: (input: InputOf<typeof manualFollowupSchema>) =>
    request<{ id: string }>('/v1/crm/followup-events', withJson('POST', input)),

  crmReminders: (accountId?: string) =>
    request<CrmReminder[]>(`/v1/crm/reminders${queryText({ accountId })}`),
  seenReminder: (id: string, version: string) =>
    request('/v1/crm/reminders/seen', withJson<typeof seenReminderSchema>('POST', { id, version })),
  reminderRules: () => request<Partial<ReminderRules>>('/v1/crm/reminder-rules'),
  saveReminderRules: (input: InputOf<typeof reminderRulesSchema>) =>
    request<ReminderRules>('/v1/crm/reminder-rules', withJson('PUT', input)),
  updateFollowup: (id: string, status: FollowUpStatus) =>
    request<ConversationFollowUp>(
      `/v1/followups/${id}`,
      withJson<typeof followupPatchSchema>('PATCH', { status }),
    ),
  rescheduleFollowup: (id: string, dueAt: string) =>
    request<ConversationFollowUp>(
      `/v1/followups/${id}`,
      withJson<typeof followupPatchSchema>('PATCH', { status: 'pending', dueAt }),
    ),

  overviewActivity: (options: InputOf<typeof activityQuerySchema>) =>
    request<OverviewActivity>(`${overview}/activity${queryText(options)}`),
  overviewCurrent: (options: InputOf<typeof currentQuerySchema>) =>
    request<OverviewCurrent>(`${overview}/current${queryText(options)}`),
  overviewWork: (accountId?: string) => request<CrmWorkList>(`${overview}/work${queryText({ accountId })}`),
  overviewTrend: (accountId?: string) =>
    request<OverviewTrend>(`${overview}/trend${queryText({ accountId })}`),
  overviewSalesExport: (options: InputOf<typeof overviewRangeSchema>) =>
    request<{ csv: string }>(`${overview}/sales-export${queryText(options)}`),
  todayBoard: (accountId?: string) =>
    request<TodayBoard & { ownerScope: string }>(`/v1/workbench/coach/today${queryText({ accountId })}`),
};
