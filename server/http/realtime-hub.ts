import { randomUUID } from 'node:crypto';
import { EventEmitter } from 'node:events';
import type { Server as HttpServer, IncomingHttpHeaders } from 'node:http';
import type { Socket } from 'node:net';
import { Server } from 'socket.io';
import {
  type RealtimeEvent,
  type RealtimeEventData,
  type RealtimeEventType,
  realtimeEventName,
  recentEventsName,
} from '../../shared/realtime-event.ts';
import { realtimePath } from '../../shared/web-paths.ts';
import { type AccessRule, identifyCaller, loginRefusal } from './auth.ts';
import { RecentEvents } from './recent-events.ts';

/** Carries every change to the pages of the account's owner and to the services of this process that listen. */
export class RealtimeHub {
  readonly events = new EventEmitter<Record<typeof realtimeEventName, [RealtimeEvent]>>();
  readonly #pages: Server;
  /** Never shortened: an account's owner also hears that it was removed. */
  readonly #owners = new Map<string, string>();
  readonly #recent = new RecentEvents();
  readonly #connections = new Set<Socket>();
  #isClosed = false;

  constructor(needs: { server: HttpServer; webOrigin: string; access: AccessRule }) {
    const { server, webOrigin, access } = needs;
    this.#pages = new Server(server, {
      path: realtimePath,
      serveClient: false,
      cors: { origin: webOrigin, credentials: true },
      allowRequest: (_request, decide) => decide(null, !this.#isClosed),
    });
    this.#pages.use((page, next) => {
      const { address, headers } = page.handshake;
      const identity = isForeignPage(headers, webOrigin) ? null : identifyCaller(access, headers, address);
      if (!identity) return next(new Error(loginRefusal(access)));
      page.data.owner = identity.userId;
      page.join(roomOf(identity.userId));
      next();
    });
    // In the same moment it begins to hear of new ones, so none is left out.
    this.#pages.on('connection', (page) => page.emit(recentEventsName, this.#recent.list(page.data.owner)));
    server.on('upgrade', ({ socket }) => {
      this.#connections.add(socket);
      socket.once('close', () => this.#connections.delete(socket));
    });
  }

  registerAccountOwner(ownerUserId: string | null, accountId: string): void {
    if (ownerUserId) this.#owners.set(accountId, ownerUserId);
  }

  /** Services are handed this function alone. The listeners have run when it returns. */
  readonly publish = <Type extends RealtimeEventType>(
    eventType: Type,
    accountId: string | null,
    data: RealtimeEventData[Type],
  ): RealtimeEvent => {
    const owner = accountId ? this.#owners.get(accountId) : undefined;
    return this.#tell(owner, eventType, accountId, data);
  };

  /** What belongs to no account, such as prices. */
  readonly publishToOwner = <Type extends RealtimeEventType>(
    owner: string,
    eventType: Type,
    data: RealtimeEventData[Type],
  ): RealtimeEvent => this.#tell(owner, eventType, null, data);

  #tell<Type extends RealtimeEventType>(
    owner: string | undefined,
    eventType: Type,
    accountId: string | null,
    data: RealtimeEventData[Type],
  ): RealtimeEvent {
    const occurredAt = new Date().toISOString();
    const event = { eventId: randomUUID(), eventType, accountId, occurredAt, data } as RealtimeEvent;
    if (owner) {
      this.#recent.add(owner, event);
      this.#pages.to(roomOf(owner)).emit(realtimeEventName, event);
    }
    this.events.emit(realtimeEventName, event);
    return event;
  }

  /**
   * Ends every connection. Pages take it for a lost one and come back when a server answers again, which they would
   * not do after an orderly "disconnect".
   */
  close(): void {
    this.#isClosed = true;
    this.#pages.engine.close();
    // A page that has gone to sleep would not answer the closing, and hold the process for half a minute.
    for (const connection of this.#connections) connection.destroy();
  }
}

function roomOf(userId: string): string {
  return `crm-owner:${userId}`;
}

/** Browsers let any page open a WebSocket anywhere and send the user's cookie along: only the server can refuse it. */
function isForeignPage({ origin, host }: IncomingHttpHeaders, webOrigin: string): boolean {
  return origin !== undefined && origin !== webOrigin && URL.parse(origin)?.host !== host;
}
