import { addressesOf, chatParty } from '../../shared/contacts/chat-address.ts';
import type { Contact, Conversation, Message, Translation } from '../../shared/types.ts';

// Lists as they were read, with a record in them that the server has told since.

/** In the place of its older version, or in front of the others. */
export function withRecord<Row extends { id: string }>(rows: readonly Row[], record: Row): Row[] {
  const place = rows.findIndex(({ id }) => id === record.id);
  return place === -1 ? [record, ...rows] : rows.with(place, record);
}

export function withoutRecord<Row extends { id: string }>(rows: readonly Row[], recordId: string): Row[] {
  return rows.filter(({ id }) => id !== recordId);
}

/** By time, the oldest first. What changes mostly stands at the end. */
export function withMessage(messages: readonly Message[], told: Message): Message[] {
  const known = messages.findLast(({ id }) => id === told.id);
  const message = known ? laterOf(known, told) : told;
  const others = known ? messages.filter((other) => other !== known) : messages;
  const place = others.findLastIndex((other) => isBefore(other, message)) + 1;
  return others.toSpliced(place, 0, message);
}

function isBefore(one: Message, other: Message): boolean {
  const field = (['occurredAt', 'createdAt', 'id'] as const).find((name) => one[name] !== other[name]);
  return field !== undefined && one[field] < other[field];
}

const receipts = ['delivered', 'read'];

/** Whoever tells of a message may have read it before its translation or its receipt came, or before it was revoked. */
function laterOf(known: Message, told: Message): Message {
  if (known.revokedAt && !told.revokedAt) return known;
  const isReceiptMissing = receipts.indexOf(known.status) > receipts.indexOf(told.status);
  return {
    ...told,
    status: isReceiptMissing ? known.status : told.status,
    translations: known.translations.reduce(withLaterTranslation, told.translations),
  };
}

export function withTranslation(messages: Message[], told: Translation): Message[] {
  const place = messages.findLastIndex(({ id }) => id === told.messageId);
  const message = messages[place];
  if (!message) return messages;
  return messages.with(place, { ...message, translations: withLaterTranslation(message.translations, told) });
}

function withLaterTranslation(translations: Translation[], told: Translation): Translation[] {
  const known = translations.find(({ id }) => id === told.id);
  if (!known) return [...translations, told];
  if (known.updatedAt > told.updatedAt) return translations;
  return translations.map((translation) => (translation === known ? told : translation));
}

/**
 * Each conversation shows its contact's name and picture. Nothing if another contact had a chat with the number: the server has
 * closed it, and says what became of it.
 */
export function withContact<
  Row extends Pick<Conversation, 'accountId' | 'contactId' | 'providerConversationId'>,
>(conversations: readonly Row[], contact: Contact): Row[] | undefined {
  const addresses = addressesOf(contact.phone);
  const isTaken = ({ accountId, contactId, providerConversationId }: Row) =>
    contactId !== contact.id && accountId === contact.accountId && addresses.includes(providerConversationId);
  if (conversations.some(isTaken)) return undefined;
  return conversations.map((row) =>
    row.contactId === contact.id ? { ...row, ...chatParty(contact, row.providerConversationId) } : row,
  );
}
