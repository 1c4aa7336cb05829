import { conversationInteraction } from '../../../shared/conversations/conversation-workflow.ts';
import { resolveSalesStage } from '../../../shared/conversations/sales-stage.ts';
import type { CrmWorkItem, CrmWorkList, StagedCustomer } from '../../../shared/crm/crm-overview.ts';
import { compareCodeUnits } from '../../../shared/text.ts';
import type { ContactNotes } from '../../db/crm/overview-rows.ts';
import type { OverviewContext } from './crm-overview-context.ts';
import type { WorkChat } from './crm-work-list.ts';

/** How sure a stage is, by its source: what a person said of the contact comes first. */
const sourceOrder = ['contact_override', 'conversation_override', 'rules'];

/** Each customer once, under the stage that is known best, and the stage of each contact. */
export function groupByStage(
  context: OverviewContext,
  chats: readonly WorkChat[],
): Pick<CrmWorkList, 'stages' | 'contactStages'> {
  const withChat = new Set(chats.map(({ chat }) => chat.contactId));
  const staged = [...context.contacts.values()].filter(({ customerId, stage }) => customerId && stage);
  const candidates = [
    ...chats.filter(hasStage).map(({ base }) => base),
    ...staged.filter(({ id }) => !withChat.has(id)).map((contact) => contactRow(context, contact)),
  ].sort(bySurety);

  const placed = new Map<string, { stage: string; customer: StagedCustomer }>();
  for (const row of candidates) {
    const id = row.customerId;
    if (id && !placed.has(id)) placed.set(id, { stage: row.stage, customer: { ...row, id } });
  }
  const contactStages = new Map<string, CrmWorkList['contactStages'][number]>();
  for (const { contactId, salesProgress, interaction } of [...candidates, ...chats.map(({ base }) => base)]) {
    if (!contactStages.has(contactId))
      contactStages.set(contactId, { contactId, salesProgress, interaction });
  }
  const stages = Map.groupBy(placed.values(), ({ stage }) => stage);
  return {
    contactStages: [...contactStages.values()],
    stages: Array.from(stages, ([stage, entries]) => ({
      stage,
      customers: entries.map(({ customer }) => customer),
    })),
  };
}

/** What messages tell of a stage counts where there is business, what a person has set in every chat with people. */
function hasStage({ kind, base }: WorkChat): boolean {
  const isSetByHand = ['contact_override', 'conversation_override'].includes(base.salesProgress.source);
  return kind === 'customer' || kind === 'opportunity' || (isSetByHand && kind !== 'system');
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
    ...{ id: `contact:${id}`, kind: 'unplanned', taskId: null, contactId: id, customerId, name, phone },
    ...{ accounts: accountNames.get(accountId) ?? '', accountId, conversationId: null },
    ...{ stage: shownStage(salesProgress), salesProgress, interaction: conversationInteraction(null) },
    ...{ lastAt: null, blocker: blocker || '—', nextAction: '', dueAt: null, at: null, evidence: '' },
  };
}

export function shownStage({ stage, rawValue }: CrmWorkItem['salesProgress']): string {
  return stage ?? rawValue ?? '未标注';
}
