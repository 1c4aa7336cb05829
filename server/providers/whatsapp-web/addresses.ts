import {
  areJidsSameUser,
  isJidBroadcast,
  isJidGroup,
  isJidNewsletter,
  isJidStatusBroadcast,
  isLidUser,
  isPnUser,
  jidNormalizedUser,
  USyncQuery,
  USyncUser,
} from 'baileys';
import { isE164PhoneNumber } from '../../../shared/types.ts';
import type { WhatsAppSocket } from './library.ts';
import type { Session } from './sessions.ts';

// WhatsApp names a person by phone number or by a hidden identity (LID). Who hides the number is known by the second alone.
// - Something comes from a hidden address: `resolvePhoneJid` finds the number.
// - A message tells both: `noteNumber`, before anything is stored under the number. It joins who was two contacts.
// - A contact or the phone's history tells both: `noteNumberOfHidden`, which writes only where the number was missing.
// - The user types a number: `askWhoHas`, since somebody else may have it by now.
// - Something goes to a chat: `addressesOf` says where it is tried.

type Address = string | null | undefined;

export function phoneFromJid(jid: Address): string | null {
  if (!jid || !isPnUser(jid)) return null;
  const [user = ''] = jid.split(/[@:]/);
  const phone = `+${user.replace(/\D/g, '')}`;
  return isE164PhoneNumber(phone) ? phone : null;
}

/** The first address that holds a phone number, without the device that it may name. */
export function phoneJidFromCandidates(...candidates: Address[]): string | null {
  const addresses = candidates.map((jid) => jidNormalizedUser(jid ?? undefined));
  return addresses.find((jid) => phoneFromJid(jid) !== null) ?? null;
}

/** Groups, status updates, broadcast lists and newsletters are no conversations with a customer. */
export function shouldIgnoreJid(jid: string): boolean {
  return [isJidGroup, isJidStatusBroadcast, isJidBroadcast, isJidNewsletter].some((isKind) => isKind(jid));
}

export function rememberPhoneMapping(session: Session, lid: Address, pn: Address): void {
  const phoneJid = phoneJidFromCandidates(pn);
  if (!lid || !isLidUser(lid) || !phoneJid) return;
  session.phones.set(jidNormalizedUser(lid), phoneJid);
}

/** To be called before anything is stored under a number that came with a hidden address. */
export async function noteNumber(
  { id, needs, hiddenPeople, phones }: Session,
  lid: Address,
  pn: Address,
): Promise<void> {
  const phoneJid = phoneJidFromCandidates(pn);
  const phone = phoneFromJid(phoneJid);
  if (!lid || !isLidUser(lid) || !phone) return;
  const hidden = jidNormalizedUser(lid);
  // Others may have had the number before.
  for (const [other, known] of phones) if (known === phoneJid && other !== hidden) phones.delete(other);
  if (await needs.repository.noteNumberBehind(id, hidden, phone)) {
    // Who was two contacts may be one now.
    needs.publish('contact.upserted', id, { imported: true });
  }
  hiddenPeople.delete(hidden);
}

/** The same for what is told of everybody whom the phone knows: only those whose number was not known matter. */
export async function noteNumberOfHidden(session: Session, lid: Address, pn: Address): Promise<void> {
  rememberPhoneMapping(session, lid, pn);
  if (lid && session.hiddenPeople.has(jidNormalizedUser(lid))) await noteNumber(session, lid, pn);
}

/**
 * The number may have gone to somebody else since its hidden address was told. The library keeps that for ever, and would go
 * on writing to the former owner.
 */
export async function askWhoHas(session: Session, socket: WhatsAppSocket, pn: string): Promise<void> {
  const query = new USyncQuery().withLIDProtocol().withUser(new USyncUser().withId(pn));
  const answer = await socket.executeUSyncQuery(query);
  const lid = answer?.list.find(({ id }) => id === pn)?.lid;
  if (typeof lid !== 'string') return;
  await socket.signalRepository.lidMapping.storeLIDPNMappings([{ lid, pn }]);
  await noteNumber(session, lid, pn);
}

export async function resolvePhoneJid(session: Session, ...candidates: Address[]): Promise<string | null> {
  const given = phoneJidFromCandidates(...candidates);
  if (given) return given;
  for (const candidate of candidates) {
    if (!candidate || !isLidUser(candidate)) continue;
    const lid = jidNormalizedUser(candidate);
    if (!session.phones.has(lid)) rememberPhoneMapping(session, lid, await findPhoneJid(session, lid));
    const known = session.phones.get(lid);
    if (known) return known;
  }
  return null;
}

/** A device that was linked anew has forgotten what the earlier one was told. */
async function findPhoneJid({ id, needs, lastSocket: socket }: Session, lid: string): Promise<string | null> {
  const mapping = socket?.signalRepository.lidMapping;
  const told = await mapping?.getPNForLID(lid);
  // Earlier versions have noted customers as the user who wrote to them on the phone.
  const isUser = areJidsSameUser(told ?? '', socket?.user?.id) && !areJidsSameUser(lid, socket?.user?.lid);
  if (told && !isUser) {
    const owner = await needs.repository.findHiddenAddress(id, phoneFromJid(told) ?? '');
    if (!owner || owner === lid) return told;
    // The library never forgets a former owner, and would write to them from now on.
    await mapping?.storeLIDPNMappings([{ lid: owner, pn: told }]);
    return null;
  }
  const pn = await needs.repository.findOpenAddress(id, lid);
  if (pn === lid) return null;
  // By the number, answers find the way back to the hidden address.
  await mapping?.storeLIDPNMappings([{ lid, pn }]);
  return pn;
}
