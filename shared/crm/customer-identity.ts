import { isE164PhoneNumber } from '../types.ts';

/** How a customer came into the workbench. */
export const customerSources = ['chat', 'import', 'manual', 'history_sync'] as const;

type CustomerSource = (typeof customerSources)[number];

/** What the identity rules read of a contact. */
export interface IdentityContact {
  id: string;
  accountId: string;
  phone: string | null;
  name: string;
  alias: string | null;
  company: string | null;
  createdAt: string;
  lastSeenAt: string;
  origin: string;
}

export interface CustomerGroup {
  phone: string;
  name: string;
  company: string;
  aliases: string[];
  firstSeenAt: string;
  lastSeenAt: string;
  createdSource: CustomerSource;
  contacts: { id: string; accountId: string }[];
}

export interface PendingIdentity {
  contactId: string;
  accountId: string;
  phone: string | null;
  reason: string;
}

export interface CustomerMergePlan {
  groups: CustomerGroup[];
  pending: PendingIdentity[];
  mergedGroups: number;
  mergedContacts: number;
}

/**
 * The phone that says who a customer is, or null. Only signs that people put between digits are removed: a missing
 * country code is never guessed, since a wrong guess would join two customers.
 */
export function normalizeCustomerPhone(raw: unknown): string | null {
  if (typeof raw !== 'string') return null;
  const phone = raw.replace(/[\s()（）\p{Pd}]/gu, '');
  return isE164PhoneNumber(phone) ? phone : null;
}

/**
 * The same for a number as somebody types it off a card into a page. "+49 (0)171 …" tells what is dialled at home; only Italy
 * dials its 0 from abroad, too. A stroke may follow the area code; behind a whole number begins another: "1234567/8". Address books
 * put invisible signs around a number that is copied.
 */
export function typedPhone(text: string): string | null {
  const phone = text.replace(/[.·\p{Cf}]/gu, '').trim();
  const dialled = phone.startsWith('+39') ? phone : phone.replace(/[(（]0[)）]/, '');
  return normalizeCustomerPhone(dialled.replace(/(?<!(?:\d\D*){8})\/(?=(?:\D*\d){5})/g, ''));
}

export function customerSource(origin: string): CustomerSource {
  switch (origin) {
    case 'imported':
    case 'history_import':
    case 'crm_import':
      return 'import';
    case 'whatsapp_sync':
      return 'history_sync';
    case 'inbound_message':
      return 'chat';
    default:
      return 'manual';
  }
}

/**
 * Gathers the contacts of all accounts into customers: one for each phone, never by equal names. The plan is stored
 * under a digest of its JSON, so the order of its fields and lists must stay.
 */
export function planCustomerMerges(contacts: readonly IdentityContact[]): CustomerMergePlan {
  const byPhone = Map.groupBy(contacts, (contact) => normalizeCustomerPhone(contact.phone));
  const groups = [...byPhone].flatMap(([phone, members]) => (phone ? [customerGroup(phone, members)] : []));
  const pending = (byPhone.get(null) ?? []).map(pendingIdentity);
  const merged = groups.filter((group) => group.contacts.length > 1);
  return {
    groups: groups.sort((a, b) => compareText(a.phone, b.phone)),
    pending: pending.sort((a, b) => compareText(a.contactId, b.contactId)),
    mergedGroups: merged.length,
    mergedContacts: merged.reduce((count, group) => count + group.contacts.length, 0),
  };
}

function customerGroup(phone: string, contacts: IdentityContact[]): CustomerGroup {
  const newestFirst = contacts.toSorted(
    (a, b) => Date.parse(b.lastSeenAt) - Date.parse(a.lastSeenAt) || compareText(b.id, a.id),
  );
  const oldest = contacts.reduce((a, b) => {
    const order = Date.parse(a.createdAt) - Date.parse(b.createdAt) || compareText(a.id, b.id);
    return order <= 0 ? a : b;
  });
  const names = newestFirst
    .flatMap((contact) => [contact.alias?.trim() ?? '', contact.name.trim()])
    .filter(Boolean);
  const [name = phone, ...otherNames] = new Set(names);
  return {
    phone,
    name,
    company: newestFirst.map((contact) => contact.company?.trim() ?? '').find(Boolean) ?? '',
    aliases: otherNames.sort(),
    firstSeenAt: new Date(oldest.createdAt).toISOString(),
    lastSeenAt: new Date(
      Math.max(...contacts.map((contact) => Date.parse(contact.lastSeenAt))),
    ).toISOString(),
    createdSource: customerSource(oldest.origin),
    contacts: contacts
      .map(({ id, accountId }) => ({ id, accountId }))
      .sort((a, b) => compareText(a.id, b.id)),
  };
}

function pendingIdentity({ id, accountId, phone }: IdentityContact): PendingIdentity {
  const reason = phone ? '号码不能规范化为含国家码的 E.164 格式' : '号码缺失';
  return { contactId: id, accountId, phone, reason };
}

/** In a fixed locale, since the default one differs between machines. */
const compareText = new Intl.Collator('en').compare;
