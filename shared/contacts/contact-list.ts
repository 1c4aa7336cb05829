import { compareCodeUnits } from '../text.ts';
import type { Contact } from '../types.ts';

type Named = Pick<Contact, 'alias' | 'displayName' | 'phone'>;

/** What the owner calls the contact, else what the contact calls itself. */
export function contactName({ alias, displayName, phone }: Named): string {
  return alias.trim() || displayName.trim() || phone;
}

/** In lists, where a number is expected. */
export function shownPhone(phone: string): string {
  return phone || '号码未知';
}

/** Whether only the owner calls the contact so: nobody outside may read that name. */
export function isPrivateName(
  { alias, displayName, company, typedName, profileName }: Contact,
  name: string,
  formerNames: readonly string[] = [],
): boolean {
  const isAmong = (...names: string[]) => names.some((known) => known.trim() === name.trim());
  const isOpen = isAmong(company, typedName, profileName);
  return name.trim() !== '' && !isOpen && isAmong(alias, displayName, ...formerNames);
}

export function contactMatches(contact: Named, query: string): boolean {
  const text = `${contactName(contact)} ${contact.displayName} ${contact.phone}`;
  return text.toLowerCase().includes(query.trim().toLowerCase());
}

export type ContactOrder = 'name' | 'recent';

type Orderable = Named & Pick<Contact, 'id' | 'createdAt'>;

/** The order of a Chinese directory. */
export const nameCollator = new Intl.Collator('zh-CN-u-co-pinyin', { sensitivity: 'base', numeric: true });

/** By name, which a list may take from elsewhere, or the newest first. */
export function orderContacts<Row extends Orderable>(
  contacts: readonly Row[],
  order: ContactOrder,
  nameOf: (contact: Row) => string = contactName,
): Row[] {
  const compare =
    order === 'recent'
      ? (left: Row, right: Row) => compareCodeUnits(right.createdAt, left.createdAt)
      : (left: Row, right: Row) => nameCollator.compare(nameOf(left), nameOf(right));
  return contacts.toSorted((left, right) => compare(left, right) || compareCodeUnits(left.id, right.id));
}
