import { isPnUser, jidNormalizedUser, type proto } from 'baileys';
import { phoneFromJid } from './addresses.ts';
import { type Answer, type WhatsAppSocket, whatsAppLibrary } from './library.ts';
import type { Session } from './sessions.ts';

// WhatsApp moves one account after the other to people's hidden addresses. One that was moved must not write to a number:
// that is refused and counts like a first message to a stranger, of which a few get the account locked. One that was not
// moved is refused at hidden addresses, which harms nothing. So the hidden address comes first.

const WRONG_ADDRESS = '400';

export const isWrongAddress = (code: string | null | undefined) => code === WRONG_ADDRESS;

/** Where a message to this address is tried, one after the other. Fails when WhatsApp refuses to tell the hidden one. */
export async function addressesOf(
  { id, needs }: Session,
  { signalRepository }: WhatsAppSocket,
  address: string,
): Promise<[string, ...string[]]> {
  if (!isPnUser(address)) return [address];
  // A device that was linked anew would be told who has the number now, be it somebody else.
  const known = await needs.repository.findHiddenAddress(id, phoneFromJid(address) ?? '');
  const lid = known ?? (await signalRepository.lidMapping.getLIDsForPNs([address]))?.[0]?.lid;
  return lid ? [jidNormalizedUser(lid), address] : [address];
}

/** Only after a refusal that says that the address is of the wrong kind does a message leave once more. */
export async function deliver(
  { shared }: Session,
  socket: WhatsAppSocket,
  [address, other]: [string, ...string[]],
  { messageId, messageAt }: { messageId: string; messageAt: (address: string) => proto.IMessage },
): Promise<Answer> {
  const send = (to: string) =>
    whatsAppLibrary.send(socket, to, messageAt(to), { messageId, clock: shared.clock });
  const answer = await send(address);
  return other && answer.kind === 'refused' && isWrongAddress(answer.code) ? send(other) : answer;
}
