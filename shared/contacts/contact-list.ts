import type { Contact } from '../types.ts';

type Named = Pick<Contact, 'alias' | 'displayName' | 'phone'>;

/** What the owner calls the contact, else what the contact calls itself. */
export function contactName({ alias, displayName, phone }: Named): string {
  return alias.trim() || displayName.trim() || phone;
}

export function contactMatches(contact: Named, query: string): boolean {
  const text = `${contactName(contact)} ${contact.displayName} ${contact.phone}`;
  return text.toLowerCase().includes(query.trim().toLowerCase());
}

export type ContactOrder = 'name' | 'recent';

type Orderable = Named & Pick<Contact, 'id' | 'createdAt'>;

const pinyin = new Intl.Collator('zh-CN-u-co-pinyin', { sensitivity: 'base', numeric: true });

/** By name as a Chinese directory has them, or the newest first. */
export function orderContacts<Row extends Orderable>(contacts: readonly Row[], order: ContactOrder): Row[] {
  const compare =
    order === 'recent'
      ? (left: Row, right: Row) => compareText(right.createdAt, left.createdAt)
      : (left: Row, right: Row) => pinyin.compare(contactName(left), contactName(right));
  return contacts.toSorted((left, right) => compare(left, right) || compareText(left.id, right.id));
}

function compareText(left: string, right: string): number {
  if (left === right) return 0;
  return left < right ? -1 : 1;
}
