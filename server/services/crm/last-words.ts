import type { TodayConversation } from '../../../shared/coach/today-board.ts';
import { readOnlyNote } from '../../../shared/conversations/read-only-chat.ts';
import type { CustomerWaiting } from '../../../shared/crm/crm-customer.ts';
import { compareCodeUnits } from '../../../shared/text.ts';
import type { CustomerRecords } from '../../db/crm/customer-records.ts';
import { stableId } from '../../db/crm/stable-id.ts';
import type { OverviewContext } from './crm-overview-context.ts';

// Who spoke last. It is asked of the chats themselves: who hides their number has no history as a customer.

type Contacts = Pick<OverviewContext, 'contacts'>;
interface OfContact {
  contactId: string;
}

/** The customer behind a contact, or the contact who is none. */
const personOf = ({ contacts }: Contacts, { contactId }: OfContact) =>
  contacts.get(contactId)?.customerId ?? contactId;

/** The chats in which somebody waits for an answer, the latest first. */
export function waitingChats(
  { accountNames, contacts }: Pick<OverviewContext, 'accountNames' | 'contacts'>,
  { conversations, today }: Pick<CustomerRecords, 'conversations' | 'today'>,
): CustomerWaiting[] {
  const closed = new Set(conversations.filter(readOnlyNote).map(({ id }) => id));
  const chatsOf = Map.groupBy(today.conversations, ({ contactId }) => contactId);
  const goesOnElsewhere = (contactId: string, at: string) =>
    chatsOf.get(contactId)?.some(({ lastMessage }) => lastMessage && lastMessage.at > at);
  return today.conversations
    .flatMap(({ id, accountId, contactId, lastMessage }) => {
      if (lastMessage?.direction !== 'inbound') return [];
      const { at } = lastMessage;
      // In a chat that can only be read nobody is answered.
      if (closed.has(id) && goesOnElsewhere(contactId, at)) return [];
      return {
        customerId: personOf({ contacts }, { contactId }),
        sourceEventId: stableId(`inbound:${lastMessage.id}`),
        accountId,
        accountName: accountNames.get(accountId) || '账号',
        conversationId: id,
        contactId,
        at,
      };
    })
    .sort((a, b) => compareCodeUnits(b.at, a.at) || compareCodeUnits(a.sourceEventId, b.sourceEventId));
}

/** When the person behind a contact wrote last, on whichever of the owner's accounts. */
export function lastWords(
  of: Contacts,
  chats: readonly TodayConversation[],
): (contact: OfContact) => string | null {
  const times = new Map<string, string>();
  for (const chat of chats) {
    const [person, at] = [personOf(of, chat), chat.lastInboundAt ?? ''];
    if (at > (times.get(person) ?? '')) times.set(person, at);
  }
  return (contact) => times.get(personOf(of, contact)) ?? null;
}
