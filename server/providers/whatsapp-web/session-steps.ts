import { AsyncLocalStorage } from 'node:async_hooks';
import type {
  SignalRepositoryWithLIDStore as Encryption,
  SignalKeyStore,
  SignalKeyStoreWithTransaction,
} from 'baileys';

// Each customer has sessions: keys that change with every message, in step with those on their phone. What one message
// loses of them makes those after it unreadable.

type RunStep = <Result>(step: () => Promise<Result>) => Promise<Result>;

/**
 * Lets the steps of the encryption follow one another, each written before the next begins. By itself the library sends
 * within one long transaction, and at its end puts back what a message opened meanwhile has changed.
 */
export function stepByStep(keys: SignalKeyStoreWithTransaction): RunStep {
  const outsideOfTransactions = AsyncLocalStorage.snapshot();
  return (step) => outsideOfTransactions(() => keys.transaction(step, 'sessions'));
}

/** A customer's sessions as the library stores them, which its types don't tell. */
interface StoredSessions {
  _sessions: Record<string, { indexInfo: { used: number } }>;
}

/**
 * Opens a message and leaves the sessions that did not fit as they were. The library tries one after another, changes
 * each before it knows whether it fits, and stores them all: an old message would spoil the session that a reply has
 * begun meanwhile.
 */
export async function openMessage(
  encryption: Encryption,
  keys: SignalKeyStore,
  sealed: Parameters<Encryption['decryptMessage']>[0],
): Promise<Uint8Array> {
  // One that begins a session is tried with no other.
  if (sealed.type === 'pkmsg') return encryption.decryptMessage(sealed);
  // Once the hidden address of a number is known, its sessions are stored under that one.
  const jid = (await encryption.lidMapping.getLIDForPN(sealed.jid)) ?? sealed.jid;
  const address = encryption.jidToSignalProtocolAddress(jid);
  const read = async () => (await keys.get('session', [address]))[address] as StoredSessions | undefined;
  const before = await read();
  const opened = await encryption.decryptMessage(sealed);
  const after = await read();
  if (before && after) {
    const stored = { ...after, _sessions: withoutTrials(before._sessions, after._sessions) };
    await keys.set({ session: { [address]: stored as unknown as Uint8Array } });
  }
  return opened;
}

/** Only the session that fitted has a new time of use. */
function withoutTrials(before: StoredSessions['_sessions'], after: StoredSessions['_sessions']) {
  return Object.fromEntries(
    Object.entries(after).map(([id, session]) => {
      const earlier = before[id];
      return [id, earlier?.indexInfo.used === session.indexInfo.used ? earlier : session];
    }),
  );
}
