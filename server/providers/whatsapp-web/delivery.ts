import { isPnUser, jidNormalizedUser, type proto } from 'baileys';
import { dropCopy, keepCopy, readCopy } from './kept-copies.ts';
import { type Answer, type WhatsAppSocket, whatsAppLibrary } from './library.ts';
import type { Session } from './sessions.ts';

// WhatsApp moves one account after the other to people's hidden addresses. One that was moved must not write to a number:
// that is refused and counts like a first message to a stranger, of which a few get the account locked. One that was not
// moved is refused at hidden addresses, which harms nothing. So the hidden address comes first.

const WRONG_ADDRESS = '400';
const DAY_MS = 86_400_000;
/** Under which the account keeps when it was last found to write to numbers. */
const BY_NUMBER = ['written-by-number', 'main'] as const;

export const isWrongAddress = (code: string | null | undefined) => code === WRONG_ADDRESS;

/** Where a message to this address is tried, one after the other. */
export async function addressesOf(
  session: Session,
  { signalRepository }: WhatsAppSocket,
  address: string,
): Promise<[string, ...string[]]> {
  const lid = isPnUser(address) && (await signalRepository.lidMapping.getLIDForPN(address));
  if (!lid) return [address];
  return (await writesByNumber(session)) ? [address] : [jidNormalizedUser(lid), address];
}

/** Only after a refusal that says that the address is of the wrong kind does a message leave once more. */
export async function deliver(
  session: Session,
  socket: WhatsAppSocket,
  [address, ...others]: [string, ...string[]],
  { messageId, messageAt }: { messageId: string; messageAt: (address: string) => proto.IMessage },
): Promise<Answer> {
  const options = { messageId, clock: session.shared.clock };
  const answer = await whatsAppLibrary.send(socket, address, messageAt(address), options);
  const [other] = others;
  if (answer.kind !== 'refused') return answer;
  if (!other || !isWrongAddress(answer.code)) {
    // Perhaps the account has been moved since.
    await noteByNumber(session, false);
    return answer;
  }
  const second = await whatsAppLibrary.send(socket, other, messageAt(other), options);
  if (second.kind === 'taken') await noteByNumber(session, true);
  return second;
}

/** Asked anew each day: the account may have been moved. */
async function writesByNumber(session: Session): Promise<boolean> {
  const since = (await readCopy<number>(session, ...BY_NUMBER)) ?? 0;
  return Math.abs(session.shared.clock.now() - since) < DAY_MS;
}

/** What is not noted costs one more refusal, and no message. */
async function noteByNumber(session: Session, isByNumber: boolean): Promise<void> {
  const noted = isByNumber
    ? keepCopy(session, ...BY_NUMBER, session.shared.clock.now())
    : dropCopy(session, ...BY_NUMBER);
  await noted.catch(() => {});
}
