import type { requirementActionSchema } from '../../../shared/crm/customer-requirements.ts';
import type { salesCreateSchema, salesRevisionSchema } from '../../../shared/crm/customer-sales.ts';
import type { RequirementEvidence, RequirementRecord } from '../../../shared/crm/requirement-state.ts';
import type { CustomerSalesRecord, SalesSum } from '../../../shared/crm/sales-records.ts';
import { type InputOf, request, withJson } from '../request.ts';

interface RecordPage<Item> {
  items: Item[];
  nextCursor: string | null;
}

const customer = (id: string) => `/v1/crm/customers/${id}`;

const cursorQuery = (cursor?: string) => (cursor ? `?cursor=${cursor}` : '');

/** What is written down of customers: each change is a revision of its own, and nothing is overwritten. */
export const customerRecordRoutes = {
  /** The newest first, with the sums of all that was won. */
  customerSales: (customerId: string, cursor?: string) =>
    request<RecordPage<CustomerSalesRecord> & { summary: SalesSum[] }>(
      `${customer(customerId)}/sales${cursorQuery(cursor)}`,
    ),
  createCustomerSale: (customerId: string, input: InputOf<typeof salesCreateSchema>) =>
    request<CustomerSalesRecord>(`${customer(customerId)}/sales`, withJson('POST', input)),
  reviseCustomerSale: (customerId: string, id: string, input: InputOf<typeof salesRevisionSchema>) =>
    request<CustomerSalesRecord>(`${customer(customerId)}/sales/${id}/revisions`, withJson('POST', input)),

  customerRequirements: (customerId: string, cursor?: string) =>
    request<RecordPage<RequirementRecord>>(`${customer(customerId)}/requirements${cursorQuery(cursor)}`),
  customerRequirementAction: (customerId: string, action: InputOf<typeof requirementActionSchema>) =>
    request<RequirementRecord>(`${customer(customerId)}/requirements`, withJson('POST', action)),
  /** Messages that a value may be taken from, the newest first. */
  customerRequirementMessages: (
    customerId: string,
    place: { accountId: string; conversationId: string },
    cursor?: string,
  ) =>
    request<RecordPage<RequirementEvidence>>(
      `${customer(customerId)}/requirements/messages?${new URLSearchParams({ ...place, ...(cursor && { cursor }) })}`,
    ),
};
