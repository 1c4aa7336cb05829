import { type ContactOrder, contactMatches, orderContacts } from '../../shared/contacts/contact-list.ts';
import type { Account, Contact, ContactOrigin } from '../../shared/types.ts';

/** Whether new contacts can be added: WhatsApp Web has to look the number up first. */
export function accountCanCreate({ provider, status }: Pick<Account, 'provider' | 'status'>): boolean {
  return provider !== 'whatsapp_web' || status === 'connected';
}

/** What the contact calls itself: the page shows the owner's own name for it beside this one. */
export function shownName({ displayName, phone }: Pick<Contact, 'displayName' | 'phone'>): string {
  return displayName.trim() || phone;
}

const sourceLabels: Record<Exclude<ContactOrigin, 'manual'>, string> = {
  whatsapp_sync: 'WhatsApp 同步',
  inbound_message: '客户来信',
  crm_import: 'CRM 导入',
  history_import: '聊天导入',
  imported: '手机聊天导入',
};

export type ContactSource = 'whatsapp' | 'all' | 'imports' | ContactOrigin;

/** In the order of the list to choose from. */
export const contactSources = {
  whatsapp: 'WhatsApp 联系人',
  all: '全部联系人',
  manual: '手动添加',
  imports: '导入的联系人',
  ...sourceLabels,
} satisfies Record<ContactSource, string>;

function isFrom(source: ContactSource, origin: ContactOrigin): boolean {
  switch (source) {
    case 'all':
      return true;
    case 'whatsapp':
      return origin === 'whatsapp_sync' || origin === 'inbound_message';
    case 'imports':
      return origin === 'crm_import' || origin === 'history_import' || origin === 'imported';
    default:
      return origin === source;
  }
}

interface ContactFilter {
  search: string;
  source: ContactSource;
  order: ContactOrder;
}

export function filterContacts(
  contacts: readonly Contact[],
  { search, source, order }: ContactFilter,
): Contact[] {
  const found = contacts.filter(
    (contact) => isFrom(source, contact.origin) && contactMatches(contact, search),
  );
  return orderContacts(found, order, shownName);
}
