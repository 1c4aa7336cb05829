import {
  isJidBroadcast,
  isJidGroup,
  isJidNewsletter,
  isJidStatusBroadcast,
  isLidUser,
  isPnUser,
  jidNormalizedUser,
} from 'baileys';
import { isE164PhoneNumber } from '../../../shared/types.ts';
import type { Session } from './sessions.ts';

// WhatsApp names a person by phone number or by a hidden identity (LID). Only the first tells who it is.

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

export async function resolvePhoneJid(session: Session, ...candidates: Address[]): Promise<string | null> {
  const given = phoneJidFromCandidates(...candidates);
  if (given) return given;
  for (const candidate of candidates) {
    if (!candidate || !isLidUser(candidate)) continue;
    const lid = jidNormalizedUser(candidate);
    if (!session.phones.has(lid)) {
      rememberPhoneMapping(session, lid, await session.socket?.signalRepository.lidMapping.getPNForLID(lid));
    }
    const known = session.phones.get(lid);
    if (known) return known;
  }
  return null;
}
