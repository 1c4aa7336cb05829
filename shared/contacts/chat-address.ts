import { normalizeCustomerPhone } from '../crm/customer-identity.ts';
import { type Contact, type Conversation, isE164PhoneNumber } from '../types.ts';
import { contactName } from './contact-list.ts';

// A chat goes to one address on its channel, which is made of a number. The contact may have got another number since.

/** The number that a chat with this address writes to; empty for one that goes nowhere, such as a chat from an export. */
export function phoneOfAddress(address: string): string {
  const phone = `+${/^\d+(?=$|@s\.whatsapp\.net$)/.exec(address)?.[0]}`;
  return isE164PhoneNumber(phone) ? phone : '';
}

/**
 * Whether a channel names somebody by it who hides their number: a linked phone as "123@lid", Meta as "US.123" or
 * "US.ENT.123". It can be written to.
 */
export function isHiddenAddress(address: string): boolean {
  return /^\d+@lid$|^[A-Z]{2}\.(?:ENT\.)?[A-Za-z0-9]+$/.test(address);
}

/** What the channel that gave the hidden address makes of a number. */
export function openAddress(hidden: string, phone: string): string {
  return phone.slice(1) + (hidden.endsWith('@lid') ? '@s.whatsapp.net' : '');
}

/** All that may stand for a number as an address: what the channels make of it, or itself while none was asked. */
export function addressesOf(phone: string): string[] {
  return phoneForms(phone).flatMap((form) => [form, form.slice(1), `${form.slice(1)}@s.whatsapp.net`]);
}

/** The address, and the one that the same channel may have for the same number. */
export function addressForms(address: string): string[] {
  const phone = phoneOfAddress(address);
  if (!phone) return [address];
  return phoneForms(phone).map((form) => address.replace(phone.slice(1), form.slice(1)));
}

/** Whether a chat with this address writes to the number. */
export function isAddressOf(address: string, phone: string): boolean {
  return phone !== '' && withoutExtraDigit(phoneOfAddress(address)) === withoutExtraDigit(phone);
}

/** The number that a chat writes to although its contact has another one since, and from which nobody ever wrote. */
export function correctedNumber(
  { providerConversationId, lastInboundAt }: Pick<Conversation, 'providerConversationId' | 'lastInboundAt'>,
  phone: string,
): string {
  const isPresent = !phone || lastInboundAt || isAddressOf(providerConversationId, phone);
  return isPresent ? '' : phoneOfAddress(providerConversationId);
}

/** In Brazil, Mexico and Argentina, WhatsApp knows many numbers with one digit more or less than people dial. */
function withoutExtraDigit(phone: string): string {
  return phone.replace(/^(\+55\d\d)9(?=[6-9]\d{7}$)|^(\+52)1(?=\d{10}$)|^(\+54)9(?=\d{10}$)/, '$1$2$3');
}

/**
 * The number as given, then the other way to write it where there is one. Whoever looks for a number in the database looks
 * for all of them: the indexes on phones and addresses then find it as it was stored.
 */
export function phoneForms(phone: string): string[] {
  const short = withoutExtraDigit(phone);
  const long = short.replace(
    /^(?:\+55\d\d(?=[6-9]\d{7}$)|\+5[24](?=\d{10}$))/,
    (start) => start + (start === '+52' ? '1' : '9'),
  );
  return [...new Set([phone, short, long])];
}

/**
 * One text for one person, wherever they are shown and however their number is written. Who has none goes by the address
 * on the channel.
 */
export function personKey(phoneOrAddress: string): string {
  return withoutExtraDigit(normalizeCustomerPhone(phoneOrAddress) ?? phoneOrAddress);
}

/** Never gave a name, and goes by the number; without one by the address. */
export function isNameless({ displayName, phone }: Pick<Contact, 'displayName' | 'phone'>): boolean {
  return displayName === phone || isHiddenAddress(displayName);
}

/** How a chat shows its contact: by name, and by the number that it writes to. */
export function chatParty(
  contact: Pick<Contact, 'alias' | 'displayName' | 'phone' | 'avatarUrl'>,
  address: string,
) {
  const { alias, phone, avatarUrl } = contact;
  const contactPhone = phoneOfAddress(address) || phone;
  const displayName = (isNameless(contact) && contactPhone) || contact.displayName;
  return {
    contactName: contactName({ alias, displayName, phone: contactPhone }),
    contactAlias: alias,
    contactDisplayName: displayName,
    contactPhone,
    contactAvatarUrl: avatarUrl,
  } satisfies Partial<Conversation>;
}
