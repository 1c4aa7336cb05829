import { conversationInteraction } from '../../../shared/conversations/conversation-workflow.ts';
import { resolveSalesStage } from '../../../shared/conversations/sales-stage.ts';
import type { CrmWorkItem, CrmWorkList, StageCount } from '../../../shared/crm/crm-overview.ts';
import { compareCodeUnits } from '../../../shared/text.ts';
import type { ContactNotes } from '../../db/crm/customer-records.ts';
import type { OverviewContext } from './crm-overview-context.ts';
import type { CustomerWork, WorkChat } from './crm-work-list.ts';

/** How sure a stage is, by its source: what a person said of the contact comes first. */
const sourceOrder = ['contact_override', 'conversation_override', 'rules'];

/** What tells the stage of a customer: conversations with business in them, and what a person said of a contact without any. */
export function stagedRows(context: OverviewContext, chats: readonly WorkChat[]): CrmWorkItem[] {
  const withChat = new Set(chats.map(({ chat }) => chat.contactId));
  const staged = [...context.contacts.values()].filter(({ customerId, stage }) => customerId && stage);
  return [
    ...chats.filter(hasStage).map(({ base }) => base),
    ...staged.filter(({ id }) => !withChat.has(id)).map((contact) => contactRow(context, contact)),
  ];
}

/** Each customer once, under the stage that is known best, and the stage of each contact. */
export function groupByStage(
  staged: readonly CrmWorkItem[],
  chats: readonly WorkChat[],
): Pick<CrmWorkList, 'stages' | 'contactStages'> {
  const candidates = staged.toSorted(bySurety);
  const contactStages = new Map<string, CrmWorkList['contactStages'][number]>();
  for (const { contactId, salesProgress, interaction } of [...candidates, ...chats.map(({ base }) => base)]) {
    if (!contactStages.has(contactId))
      contactStages.set(contactId, { contactId, salesProgress, interaction });
  }
  const stages = Map.groupBy(placedRows(candidates), ({ stage }) => stage);
  return {
    contactStages: [...contactStages.values()],
    stages: Array.from(stages, ([stage, rows]) => ({
      stage,
      customers: rows.map((row) => ({ ...row, id: row.customerId ?? '' })),
    })),
  };
}

/** What messages tell of a stage counts where there is business, what a person has set in every chat with people. */
function hasStage({ kind, base }: WorkChat): boolean {
  const isSetByHand = ['contact_override', 'conversation_override'].includes(base.salesProgress.source);
  return kind === 'customer' || kind === 'opportunity' || (isSetByHand && kind !== 'system');
}

/** For each customer the first row. */
function placedRows(sorted: readonly CrmWorkItem[]): CrmWorkItem[] {
  const placed = new Map<string, CrmWorkItem>();
  for (const row of sorted)
    if (row.customerId && !placed.has(row.customerId)) placed.set(row.customerId, row);
  return [...placed.values()];
}

/** How many customers each stage has, in the same order. */
export function countStages(works: readonly CustomerWork[]): StageCount[] {
  const stages = new Map<string, { count: number; first: CrmWorkItem }>();
  for (const row of works.flatMap(({ staged }) => placedRows(staged.toSorted(bySurety)))) {
    const { count, first } = stages.get(row.stage) ?? { count: 0, first: row };
    stages.set(row.stage, { count: count + 1, first: bySurety(row, first) < 0 ? row : first });
  }
  return Array.from(stages, ([stage, { count, first }]) => ({ stage, count, first }))
    .sort((a, b) => bySurety(a.first, b.first))
    .map(({ stage, count }) => ({ stage, count }));
}

function bySurety(a: CrmWorkItem, b: CrmWorkItem): number {
  const rank = ({ salesProgress }: CrmWorkItem) => {
    const index = sourceOrder.indexOf(salesProgress.source);
    return index < 0 ? sourceOrder.length : index;
  };
  return (
    rank(a) - rank(b) || compareCodeUnits(b.lastAt ?? '', a.lastAt ?? '') || compareCodeUnits(a.id, b.id)
  );
}

/** A contact whose stage a person set without any conversation. */
function contactRow({ detail, accountNames }: OverviewContext, contact: ContactNotes): CrmWorkItem {
  const { id, accountId, customerId, stage, blocker } = contact;
  const { name, phone } = detail(customerId ?? '');
  const salesProgress = resolveSalesStage({ contactStageOverride: stage });
  return {
    id: `contact:${id}`,
    kind: 'unplanned',
    taskId: null,
    contactId: id,
    customerId,
    name,
    phone,
    accounts: accountNames.get(accountId) ?? '',
    accountId,
    conversationId: null,
    stage: shownStage(salesProgress),
    salesProgress,
    interaction: conversationInteraction(null),
    lastAt: null,
    blocker: blocker || '—',
    nextAction: '',
    dueAt: null,
    at: null,
    evidence: '',
  };
}

export function shownStage({ stage, rawValue }: CrmWorkItem['salesProgress']): string {
  return stage ?? rawValue ?? '未标注';
}
