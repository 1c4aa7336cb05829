import type { ClientPanelSnapshot } from '../../../shared/crm/client-panel.ts';
import { classifyCustomer } from '../../../shared/crm/crm-workflow.ts';
import { groupCustomerQuoteAmounts } from '../../../shared/crm/customer-profile.ts';
import { summarizeCustomerSales } from '../../../shared/crm/sales-records.ts';
import type { Conversation } from '../../../shared/types.ts';
import type { BoundStore } from '../../db/bind-stores.ts';
import type { clientPanelRows } from '../../db/crm/client-panel-rows.ts';
import type { clientTasks } from '../../db/crm/client-tasks.ts';
import type { customerSales } from '../../db/crm/customer-sales-repository.ts';
import type { CrmWorkflowStore } from './crm-workflow-store.ts';

interface PanelNeeds {
  store: BoundStore<typeof clientPanelRows> &
    BoundStore<typeof clientTasks> &
    BoundStore<typeof customerSales>;
  workflow: CrmWorkflowStore;
}

/** All that the panel beside a chat shows. It is read again every few seconds. */
export async function loadClientPanel(
  { store, workflow }: PanelNeeds,
  owner: string,
  { id, contactId, stageOverride: chatStage }: Conversation,
): Promise<ClientPanelSnapshot> {
  const notes = await store.readClientNotes(owner, contactId);
  const { customerId = null, stageOverride = null, blocker } = notes ?? {};
  const tasks = await store.listConversationTasks(owner, id);
  const ledger = await store.readLedger(owner, contactId);
  const sales = customerId ? await store.latestSales(owner, { customerIds: [customerId] }) : [];
  const salesSummary = summarizeCustomerSales(sales);
  const workflowOf = await workflow.ofOwner(owner);

  const manual = workflowOf(id).kind;
  const stage = stageOverride || chatStage;
  const businessFacts =
    salesSummary.length > 0 || ledger.some(({ type, status }) => type === 'QUOTATION' && status === 'sent');
  // What a person has said or done decides; only without it the whole chat has to be read.
  const isKnown = Boolean(manual || stage || businessFacts);
  const messages = isKnown ? [] : await store.readChatTexts(owner, id);
  return {
    classification: classifyCustomer({ manual, stage, businessFacts, messages }),
    tasks: tasks.map((task) => {
      const { task: metadata } = workflowOf(task.id);
      return metadata ? { ...task, metadata } : task;
    }),
    contactId,
    customerId,
    stageOverride,
    blocker: blocker ?? '',
    ledger,
    totals: groupCustomerQuoteAmounts(ledger.map((document) => ({ ...document, amount: document.total }))),
    salesSummary,
    documentCount: ledger.length,
    dealCount: null,
    dealAmount: null,
  };
}
