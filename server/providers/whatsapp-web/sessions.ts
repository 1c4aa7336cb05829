import type { WAMessage } from 'baileys';
import type { Logger } from 'pino';
import { Agent, type Dispatcher } from 'undici';
import type { HistoryPhoneRequest, HistorySyncSummary } from '../../../shared/history/history-records.ts';
import type { ConnectionInfo, Message } from '../../../shared/types.ts';
import { type Clock, systemClock } from '../../../tools/clock.ts';
import { TaskChains } from '../../../tools/task-chains.ts';
import type { NetworkProxyService } from '../../network/proxy-service.ts';
import type { EncryptionService } from '../../security/encryption.ts';
import type { ContactSync } from '../channel-provider.ts';
import type { ChannelServices } from '../channel-services.ts';
import type { Way } from './downloads.ts';
import type { KeptMessage } from './kept-copies.ts';
import type { WhatsAppSocket } from './library.ts';
import { LoginWrites, type WriteLogin } from './login-writes.ts';

export interface WhatsAppWebNeeds extends ChannelServices {
  encryption: Pick<EncryptionService, 'encrypt' | 'decrypt'>;
  network: Pick<NetworkProxyService, 'resolve' | 'forUrl'>;
  config: WhatsAppWebSettings;
  history: PhoneHistory;
  media: AttachmentFiles;
  avatars: ContactPictures;
  logger: Pick<Logger, 'info' | 'warn'>;
  clock?: Clock;
}

/** All in ms. */
interface WhatsAppWebSettings {
  waWebConnectTimeoutMs: number;
  waWebProxyConnectTimeoutMs: number;
  waWebDefaultQueryTimeoutMs: number;
  waWebKeepAliveIntervalMs: number;
  waWebRetryRequestDelayMs: number;
  waWebQrTimeoutMs: number;
}

/** The local copies of attachments. */
interface AttachmentFiles {
  /** Keeps a copy if `note` has stored its key, and says whether. */
  keep(bytes: Buffer, fileName: string, note: (storageKey: string) => Promise<boolean>): Promise<boolean>;
  remove(storageKey: string): Promise<void>;
}

export interface Picture {
  owner: string;
  accountId: string;
  /** The WhatsApp address that it shows. */
  jid: string;
  /** Whether the channel can be asked at all. */
  isOnline: () => boolean;
  /** Asks the channel where the picture lies; nothing or a failure when there is none to be had. */
  lookup: () => Promise<string | undefined>;
  dispatcher: Dispatcher;
  /** Looks again, however new the copy is. */
  changed: boolean;
  onUpdated: () => void;
}

/** The local copies of profile pictures. */
interface ContactPictures {
  schedule(picture: Picture): void;
  close(): Promise<void>;
}

/** The record of what the phones have handed over of their earlier chats. */
interface PhoneHistory {
  status(accountId: string): Promise<HistorySyncSummary | null>;
  isCancelled(accountId: string): Promise<boolean>;
  staleResponse(accountId: string, transportId: string | undefined): Promise<boolean>;
  start(accountId: string): Promise<void>;
  history(
    accountId: string,
    store: () => Promise<{
      conversations: string[];
      messages: string[];
      added: number;
      pendingMessages: number;
    }>,
    metadata: { syncType?: number | undefined; progress?: number | undefined },
  ): Promise<void>;
  pending(accountId: string, count: number): Promise<void>;
  recovered(accountId: string, conversationId: string, messageId: string): Promise<void>;
  request(accountId: string, request: HistoryPhoneRequest): Promise<void>;
  requestUpdate(accountId: string, id: string, patch: Partial<HistoryPhoneRequest>): Promise<void>;
  received(accountId: string, ids: string[]): Promise<void>;
  notification(accountId: string, syncType: number): Promise<void>;
  failure(accountId: string, message: string): Promise<void>;
  paused(accountId: string): Promise<void>;
  forgetAccount(accountId: string): Promise<void>;
  close(): Promise<void>;
}

/** What the accounts of the channel share. The rules stand in the files beside this one. */
export class Sessions {
  readonly needs: WhatsAppWebNeeds;
  readonly clock: Clock;
  readonly all = new Map<string, Session>();
  /** The work of each account, one chain for each kind. */
  readonly updates = new TaskChains();
  readonly statuses = new TaskChains();
  readonly contacts = new TaskChains();
  readonly inbound = new TaskChains();
  /** What has arrived, in its order: WhatsApp gives only the second in which a message was written. */
  readonly arrivals = new TaskChains();
  readonly history = new TaskChains();
  readonly logins = new LoginWrites();
  /** Work of which the whole channel does one piece at a time: `numbers` and `downloads`. */
  readonly singly = new TaskChains();
  /** The messages that are being downloaded or will be. */
  readonly downloads = new Set<string>();
  /** The sends under way, by account and client message id. */
  readonly sends = new Map<string, Promise<Message>>();
  /** For requests without a proxy, so that a stop can cut them. */
  readonly direct = new Agent();
  /** Aborted when the server stops. */
  readonly closing = new AbortController();

  constructor(needs: WhatsAppWebNeeds) {
    this.needs = needs;
    this.clock = needs.clock ?? systemClock;
  }

  get isClosing(): boolean {
    return this.closing.signal.aborted;
  }

  of(accountId: string): Session {
    const session = this.all.get(accountId) ?? new Session(accountId, this);
    this.all.set(accountId, session);
    return session;
  }
}

/** What WhatsApp tells of a contact, perhaps in several steps. */
export interface KnownContact {
  id: string;
  lid?: string | undefined;
  phoneNumber?: string | undefined;
  /** From the phone's address book. */
  name?: string | undefined;
  /** What the contact calls itself. */
  notify?: string | undefined;
  verifiedName?: string | undefined;
  /** What the phone shows above the chat, which may be the name from its address book. */
  chatName?: string | undefined;
  /** "changed" for a new picture. */
  imgUrl?: string | null | undefined;
}

type TimerName = 'retry' | 'login' | 'replay' | 'historyCheck' | 'historyFiles' | 'newChats';

/** One account as the channel knows it while the server runs. */
export class Session {
  readonly id: string;
  readonly shared: Sessions;
  readonly needs: WhatsAppWebNeeds;
  /** What the page shows of the login. */
  info: ConnectionInfo = {};

  /** The only connection whose updates count. */
  socket: WhatsAppSocket | undefined;
  /** The same when it is gone, too: it knows whose the addresses are, while what it brought is being stored. */
  lastSocket: WhatsAppSocket | undefined;
  isConnected = false;
  /** Whether the phone has accepted this device. */
  isLinked = false;
  /** Whether the login runs by pairing code. */
  isByCode = false;
  /** The connection attempt that is running. */
  attempt: Promise<void> | undefined;
  /** Aborted when the account is to stay offline; every attempt begins a new one. */
  life = new AbortController();
  /** The way that its requests take besides the connection itself. */
  dispatcher: Dispatcher;
  writeLogin: WriteLogin;
  /** Reconnections since the account was last online. */
  retries = 0;
  /** When another connection with the same login took the place of this one, each time in a row, in ms. */
  replacements: number[] = [];

  /** The phone address of each hidden one that is known. */
  readonly phones = new Map<string, string>();
  /** Contacts of which only the hidden address is known, by that address. */
  readonly hiddenContacts = new Map<string, KnownContact>();
  /** The hidden addresses of those who have a chat, and whose number nobody has told. */
  hiddenPeople = new Set<string>();
  contactRefresh: Promise<ContactSync> | undefined;
  /** What the refresh under way has found. */
  contactSync: { ids: Set<string>; error?: unknown } | undefined;
  /** Sent messages whose attachment the phone was asked for, by the channel's id. */
  readonly recovering = new Set<string>();
  /** Sent messages for which others than the customer's phone have asked again, by the channel's id. */
  readonly askedAgain = new Set<string>();
  /** When each conversation last asked for earlier messages, in ms. */
  readonly historyRequests = new Map<string, number>();

  /** Whether the phone is still handing over earlier chats, and may tell whose numbers are behind hidden addresses. */
  isHistoryComing = false;
  /** Earlier messages that wait for it: the ids of their copies, with the hidden address. */
  readonly waitingMessages = new Map<string, string>();
  readonly failedMessages = new Set<string>();
  /** Ids of copies that were stored before the client library had handed the message over. */
  readonly keptMessages = new Set<string>();
  /** Those of which not even a copy could be stored. */
  readonly unkeptMessages = new Set<KeptMessage>();
  /** Messages whose content only the phone has, by the channel's id. */
  readonly absentMessages = new Map<string, WAMessage>();
  readonly failedHistory = new Set<string>();
  /** Answers to requests that were called off. They are not looked at until there is a new request. */
  readonly staleHistory = new Set<string>();
  /** Timed repeats since nothing had failed. */
  repeats = 0;
  nextRepeat: Promise<void> | undefined;
  repeatingHistory: Promise<void> | undefined;

  readonly #timers = new Map<TimerName, () => void>();
  readonly #running = new Set<Promise<void>>();

  constructor(id: string, shared: Sessions) {
    this.id = id;
    this.shared = shared;
    this.needs = shared.needs;
    this.dispatcher = shared.direct;
    this.writeLogin = shared.logins.writer(id);
  }

  get isOffline(): boolean {
    return this.life.signal.aborted || this.shared.isClosing;
  }

  get way(): Way {
    return { dispatcher: this.dispatcher, clock: this.shared.clock };
  }

  /** The connection while WhatsApp can be asked through it. */
  get onlineSocket(): WhatsAppSocket | undefined {
    return this.isConnected && this.socket?.ws.isOpen ? this.socket : undefined;
  }

  /** Takes the place of a running timer of that name. */
  startTimer(name: TimerName, ms: number, task: () => void): void {
    this.stopTimer(name);
    const callOff = this.shared.clock.after(ms, () => {
      this.#timers.delete(name);
      task();
    });
    this.#timers.set(name, callOff);
  }

  hasTimer(name: TimerName): boolean {
    return this.#timers.has(name);
  }

  stopTimer(...names: TimerName[]): void {
    for (const name of names) {
      this.#timers.get(name)?.();
      this.#timers.delete(name);
    }
  }

  /** Handles an event for which nobody waits. */
  run(event: string, handle: () => Promise<unknown>): void {
    const task = handle()
      .catch((error) => this.report(event, error))
      .then(() => {
        this.#running.delete(task);
      });
    this.#running.add(task);
  }

  /** Waits until all events are handled. */
  async settled(): Promise<void> {
    while (this.#running.size > 0) await Promise.all(this.#running);
  }

  /** Shows the owner a failure outside a request. */
  report(event: string, error: unknown): void {
    const text = error instanceof Error ? error.message : 'Unknown provider event error';
    this.needs.publish('provider.event.failed', this.id, { provider: 'whatsapp_web', event, error: text });
  }
}
