import { randomUUID } from 'node:crypto';
import type { Database } from '../../server/db/engine/database.ts';
import { buildAccount } from './accounts.ts';
import { buildContact } from './contacts.ts';
import { buildConversation } from './conversations.ts';
import { buildMessage } from './messages.ts';
import { serveRoutes } from './route-server.ts';
import { serverRoutes } from './server-routes.ts';

/**
 * One request, with the status that the owner of its records gets and the one that another owner gets, who may also get
 * an empty list: "nothing". A function makes the body anew for each of them.
 */
export type AccessRow = [
  method: string,
  path: string,
  body: unknown,
  owner: number,
  other: number | 'nothing',
];

export type AccessWorld = Awaited<ReturnType<typeof buildAccessWorld>>;

/** The server with an owner's records of every common kind. `ask` asks as that owner. */
export async function buildAccessWorld(database: Database) {
  const owner = randomUUID();
  const account = await buildAccount(database, { ownerUserId: owner, provider: 'demo' });
  const newChat = async () => {
    const contact = await buildContact(database, { accountId: account.id, source: 'demo' });
    return { contact, conversation: await buildConversation(database, contact) };
  };
  const { contact, conversation } = await newChat();
  const message = await buildMessage(database, conversation);
  // The queue holds it from its start.
  const clientMessageId = randomUUID();
  const unsettled = await buildMessage(database, (await newChat()).conversation, {
    clientMessageId,
    providerMessageId: null,
    direction: 'outbound',
    status: 'unknown',
  });
  const server = await serverRoutes(database);
  await server.channels.connect(account.id);
  const { ask } = await serveRoutes(server.routes, owner);
  return { ...server, owner, account, contact, conversation, message, unsettled, ask };
}
