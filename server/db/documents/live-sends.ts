import { randomUUID } from 'node:crypto';
import { DomainError } from '../../../shared/domain-error.ts';
import type { Database } from '../engine/database.ts';

interface LiveSend {
  requestId: string;
  /** Throws once the document counts no more: it may have waited in the queue for days. */
  assertCurrent: () => void;
}

/**
 * The requests that are sending a document right now, by document: a job in the queue is no permission to send without
 * one. All stores over a database share them, and none survives the process.
 */
const liveSends = new WeakMap<Database, Map<string, LiveSend>>();

export const documentSendRequests = { beginSend, endSend };

/** The request that is sending the document. */
export function liveSend(database: Database, id: string): LiveSend | undefined {
  return liveSends.get(database)?.get(id);
}

export const isLive = (database: Database, id: string) => liveSend(database, id) !== undefined;

/** Checks and registers in one step, so that of two clicks only one goes on. */
function beginSend(database: Database, id: string, assertCurrent = () => {}): void {
  const requests = liveSends.get(database) ?? new Map<string, LiveSend>();
  if (requests.has(id)) throw alreadySending();
  liveSends.set(database, requests.set(id, { requestId: randomUUID(), assertCurrent }));
}

function endSend(database: Database, id: string): void {
  liveSends.get(database)?.delete(id);
}

export const alreadySending = () => new DomainError('DOCUMENT_SENDING', 409, '正在发送，请勿重复点击');
