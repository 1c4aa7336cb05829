import type { Dismissals, TodayBoardPart } from '../../../shared/coach/today.ts';
import type { followupPatchSchema } from '../../../shared/conversations/conversation-inputs.ts';
import type { CustomerPage } from '../../../shared/crm/crm-customer.ts';
import type {
  ActivityFigures,
  CrmWorkPage,
  CurrentFigure,
  CurrentMetric,
  OverviewActivity,
  OverviewCurrent,
  OverviewDetail,
  OverviewPeriod,
  OverviewTrend,
  StageCount,
  StagedCustomer,
  TrendFigures,
  WorkTab,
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
  workQuerySchema,
} from '../../../shared/crm/customer-inputs.ts';
import type { CustomerProfile } from '../../../shared/crm/customer-profile.ts';
import type { TimelinePage } from '../../../shared/crm/customer-timeline.ts';
import type {
  ConversationFollowUp,
  FollowUpStatus,
} from '../../../shared/intelligence/conversation-analysis.ts';
import { type FreshInputOf, type InputOf, request, withJson } from '../request.ts';

const customers = '/v1/crm/customers';
const overview = '/v1/crm/overview';
const figures = { part: 'figures' } as const;

/** More than are shown: another one stands there at once when the user puts one away. */
const HINTS_READ = 10;
/** An address has no room for more. */
const MOST_DISMISSED = 100;

type ActivityQuery = InputOf<typeof activityQuerySchema>;

/** A figure of the overview whose customers somebody wants to see. */
export type Figure = { accountId?: string | undefined } & (
  | (ActivityQuery & {
      period: OverviewPeriod;
      isPrevious?: boolean | undefined;
      /** Only those who came from there. */
      sources?: readonly (string | null)[] | undefined;
    })
  | { metric: CurrentMetric }
  | { stage: string }
  /** By its start. */
  | { week: string }
);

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
  saveReminderRules: (input: FreshInputOf<typeof reminderRulesSchema>) =>
    request<ReminderRules>('/v1/crm/reminder-rules', withJson<typeof reminderRulesSchema>('PUT', input)),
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

  /** How many they are; `customersBehind` says who. */
  overviewActivity: (options: InputOf<typeof activityQuerySchema>) =>
    request<ActivityFigures>(`${overview}/activity${queryText({ ...options, ...figures })}`),
  overviewCurrent: (options: InputOf<typeof currentQuerySchema>) =>
    request<CurrentFigure>(`${overview}/current${queryText({ ...options, ...figures })}`),
  overviewTrend: (accountId?: string) =>
    request<TrendFigures>(`${overview}/trend${queryText({ accountId, ...figures })}`),
  overviewStages: (accountId?: string) =>
    request<StageCount[]>(`${overview}/stages${queryText({ accountId })}`),
  /** The first rows of a tab. */
  overviewWork: (options: InputOf<typeof workQuerySchema> & { tab: WorkTab }) =>
    request<CrmWorkPage>(`${overview}/work${queryText(options)}`),
  async customersBehind(figure: Figure): Promise<(OverviewDetail | StagedCustomer)[]> {
    if ('stage' in figure) return request(`${overview}/stages${queryText(figure)}`);
    if ('week' in figure) {
      const { accountId, week } = figure;
      const { weeks } = await request<OverviewTrend>(`${overview}/trend${queryText({ accountId })}`);
      return weeks.find(({ range }) => range.start === week)?.followed ?? [];
    }
    if ('period' in figure) {
      const { isPrevious, sources, ...options } = figure;
      const activity = await request<OverviewActivity>(`${overview}/activity${queryText(options)}`);
      const details = isPrevious ? activity.previousDetails : activity.details;
      return sources ? details.filter(({ source }) => sources.includes(source)) : details;
    }
    return (await request<OverviewCurrent>(`${overview}/current${queryText(figure)}`)).details;
  },
  overviewSalesExport: (options: InputOf<typeof overviewRangeSchema>) =>
    request<{ csv: string }>(`${overview}/sales-export${queryText(options)}`),
  todayBoard: ({ accountId, dismissed }: { accountId?: string | undefined; dismissed: Dismissals | null }) =>
    request<TodayBoardPart & { ownerScope: string }>(
      `/v1/workbench/coach/today${queryText({
        accountId,
        first: HINTS_READ,
        day: dismissed?.day,
        dismissed: dismissed?.ids.slice(-MOST_DISMISSED).join(),
      })}`,
    ),
};
