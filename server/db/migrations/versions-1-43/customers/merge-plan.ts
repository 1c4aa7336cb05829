export interface Contact {
  id: string;
  accountId: string;
  phone: string | null;
  name: string;
  alias: string;
  company: string;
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
  createdSource: string;
  contacts: { id: string; accountId: string }[];
}

/**
 * Gathers the contacts of all accounts into customers, one for each phone. The plan is stored under a digest of its
 * JSON.
 */
export function planCustomerMerges(contacts: readonly Contact[]) {
  const byPhone = Map.groupBy(contacts, (contact) => customerPhone(contact.phone));
  const groups = [...byPhone].flatMap(([phone, members]) => (phone ? [customerGroup(phone, members)] : []));
  const pending = (byPhone.get(null) ?? []).map(({ id, accountId, phone }) => ({
    contactId: id,
    accountId,
    phone,
    reason: phone ? '号码不能规范化为含国家码的 E.164 格式' : '号码缺失',
  }));
  const merged = groups.filter((group) => group.contacts.length > 1);
  return {
    groups: groups.sort((a, b) => compareText(a.phone, b.phone)),
    pending: pending.sort((a, b) => compareText(a.contactId, b.contactId)),
    mergedGroups: merged.length,
    mergedContacts: merged.reduce((count, group) => count + group.contacts.length, 0),
  };
}

/** Only signs that people put between digits are removed: a missing country code is never guessed. */
function customerPhone(raw: string | null): string | null {
  const phone = (raw ?? '').replace(/[\s()（）\p{Pd}]/gu, '');
  return /^\+[1-9][0-9]{7,14}$/.test(phone) ? phone : null;
}

export function customerGroup(phone: string, contacts: readonly Contact[]): CustomerGroup {
  const newestFirst = contacts.toSorted(
    (a, b) => Date.parse(b.lastSeenAt) - Date.parse(a.lastSeenAt) || compareText(b.id, a.id),
  );
  const oldest = contacts.reduce((a, b) => {
    const order = Date.parse(a.createdAt) - Date.parse(b.createdAt) || compareText(a.id, b.id);
    return order <= 0 ? a : b;
  });
  const names = newestFirst.flatMap(({ alias, name }) => [alias.trim(), name.trim()]).filter(Boolean);
  const [name = phone, ...otherNames] = new Set(names);
  return {
    phone,
    name,
    company: newestFirst.map((contact) => contact.company.trim()).find(Boolean) ?? '',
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

function customerSource(origin: string): string {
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

/** In a fixed locale, since the default one differs between machines. */
const compareText = new Intl.Collator('en').compare;
