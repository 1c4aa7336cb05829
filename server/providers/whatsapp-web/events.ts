import type { BaileysEventMap, BinaryNode, ConnectionState } from 'baileys';
import { tellChatTime } from '../../db/chat-time.ts';
import { askForAbsent } from './absent-messages.ts';
import { noteNumberOfHidden } from './addresses.ts';
import { storeContacts, writeContacts } from './contacts.ts';
import { noteHistoryAnswer } from './history-requests.ts';
import { receiveHistory } from './history-sets.ts';
import { receiveMessages } from './inbound.ts';
import { watchDeliveries } from './incoming-stanzas.ts';
import type { WhatsAppSocket } from './library.ts';
import { watchNewChatLock } from './new-chat-lock.ts';
import { rememberStanzas } from './opened-messages.ts';
import { noteDelivery } from './outgoing.ts';
import { followUp } from './repeats.ts';
import type { KnownContact, Session } from './sessions.ts';

type HandleUpdate = (update: Partial<ConnectionState>) => Promise<void>;

/** Leads everything that WhatsApp tells a connection to those who handle it. No failure stops the next event. */
export function subscribe(
  session: Session,
  socket: WhatsAppSocket,
  { saveCreds, handleUpdate }: { saveCreds: () => Promise<void>; handleUpdate: HandleUpdate },
): void {
  const { ev } = socket;
  const { shared, needs, id } = session;
  const run = (event: string, handle: () => Promise<unknown>) =>
    session.run(event, () => handle().finally(() => followUp(session)));
  const takeContacts = (contacts: Partial<KnownContact>[]) => {
    run('contacts.persist', async () => {
      // With a message comes its sender's name. The message tells better where the contact is from.
      await shared.arrivals.settled(id);
      // A failure has been shown by then.
      await writeContacts(session, () => storeContacts(session, contacts)).catch(() => {});
    });
  };

  watchDeliveries(session, socket);
  rememberStanzas(socket);
  watchNewChatLock(session, socket);
  for (const answer of ['CB:success', 'CB:ack,class:message']) {
    socket.ws.on(answer, ({ attrs }: BinaryNode) => tellChatTime(Number(attrs.t) * 1000));
  }
  ev.on('creds.update', () => session.run('creds.update', saveCreds));
  ev.on('connection.update', (update) => {
    shared.updates
      .run(id, () => handleUpdate(update))
      .catch((error) => session.report('connection.update', error));
  });
  ev.on('connection.update', ({ connection }) => {
    if (connection === 'open') run('messages.upsert', () => askForAbsent(session, socket));
  });
  ev.on('contacts.upsert', takeContacts);
  ev.on('contacts.update', takeContacts);
  ev.on('lid-mapping.update', ({ lid, pn }) => {
    run('lid-mapping.update', () => noteNumberOfHidden(session, lid, pn));
  });
  const takeHistory = (history: BaileysEventMap['messaging-history.set']) => {
    run('messaging-history.set', () => receiveHistory(session, history));
  };
  ev.on('messaging-history.set', takeHistory);
  const takeMessages = ({ messages, type }: BaileysEventMap['messages.upsert']) => {
    run('messages.upsert', async () => {
      const received = receiveMessages(session, messages, type === 'append');
      for (const message of messages) await noteHistoryAnswer(session, message);
      await received;
    });
  };
  ev.on('messages.upsert', takeMessages);
  // Both come once, and may still be under way when the connection ends, with which the library forgets all who listen. Of
  // a phone that has been unlinked since, no history is taken.
  const { writeLogin } = session;
  void socket.ended.then(() => {
    ev.process(({ 'messaging-history.set': history, 'messages.upsert': messages }) => {
      if (history) void writeLogin(async () => takeHistory(history));
      if (messages) takeMessages(messages);
    });
  });
  ev.on('messaging-history.status', ({ status }) => {
    if (status !== 'paused') return;
    run('messaging-history.status', async () => {
      await shared.history.settled(id);
      session.isHistoryComing = false;
      await needs.history.paused(id);
    });
  });
  ev.on('messages.update', (updates) => {
    run('messages.update', () =>
      Promise.all(
        updates.map(async ({ key, update }) => {
          if (key.id && typeof update.status === 'number') await noteDelivery(session, key.id, update);
        }),
      ),
    );
  });
}
