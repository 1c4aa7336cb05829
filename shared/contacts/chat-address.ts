import { normalizeCustomerPhone } from '../crm/customer-identity.ts';
import { type Contact, type Conversation, isE164PhoneNumber } from '../types.ts';
import { contactName } from './contact-list.ts';

// A chat goes to one address on its channel, which is made of a number. The contact may have got another number since.

/** The number that a chat with this address writes to; empty for one that goes nowhere, such as a chat from an export. */
export function phoneOfAddress(address: string): string {
  const phone = `+${/^\d+(?=$|@s\.whatsapp\.net$)/.exec(address)?.[0]}`;
  return isE164PhoneNumber(phone) ? phone : '';
}

/** How the channels write a number as an address. */
export function addressesOf(phone: string): string[] {
  return [phone.slice(1), `${phone.slice(1)}@s.whatsapp.net`];
}

/** Whether a chat with this address writes to the number. */
export function isAddressOf(address: string, phone: string): boolean {
  return phone !== '' && withoutExtraDigit(phoneOfAddress(address)) === withoutExtraDigit(phone);
}

/** In Brazil, Mexico and Argentina, WhatsApp knows many numbers with one digit more or less than people dial. */
function withoutExtraDigit(phone: string): string {
  return phone.replace(/^(\+55\d\d)9(?=[6-9]\d{7}$)|^(\+52)1(?=\d{10}$)|^(\+54)9(?=\d{10}$)/, '$1$2$3');
}

/**
 * One text for one person, wherever they are shown and however their number is written. Who has none goes by the address
 * on the channel.
 */
export function personKey(phoneOrAddress: string): string {
  return withoutExtraDigit(normalizeCustomerPhone(phoneOrAddress) ?? phoneOrAddress);
}

/** How a chat shows its contact: by name, and by the number that it writes to. */
export function chatParty(
  contact: Pick<Contact, 'alias' | 'displayName' | 'phone' | 'avatarUrl'>,
  address: string,
) {
  const { alias, phone, avatarUrl } = contact;
  const contactPhone = phoneOfAddress(address) || phone;
  // Who never gave a name goes by the number.
  const displayName = contact.displayName === phone ? contactPhone : contact.displayName;
  return {
    contactName: contactName({ alias, displayName, phone: contactPhone }),
    contactAlias: alias,
    contactDisplayName: displayName,
    contactPhone,
    contactAvatarUrl: avatarUrl,
  } satisfies Partial<Conversation>;
}
