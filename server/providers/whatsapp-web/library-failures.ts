import { captureRejectionSymbol, EventEmitter } from 'node:events';
import type { WASocket } from 'baileys';

/** More than one after the other means that the line is out of step. */
const UNREADABLE_FRAMES = 3;

/**
 * Catches what fails in the client library's own listeners. They are async functions for which nobody waits, and each
 * failure would end this process.
 */
export function withFailuresCaught(make: () => WASocket, report: (error: unknown) => void): WASocket {
  const socket = madeToCapture(make);
  const { ws, ev } = socket;
  let unreadable = 0;
  ws.on('frame', () => {
    unreadable = 0;
  });
  Object.assign(ws, {
    [captureRejectionSymbol](error: Error, event: string) {
      report(error);
      if (event !== 'message') return;
      // What can't be read comes again at each login. Those behind it wait until something arrives, be it nothing.
      if (++unreadable < UNREADABLE_FRAMES) ws.emit('message', Buffer.alloc(0));
      else void socket.end(error);
    },
  });

  // The library's events lie on an emitter that it keeps to itself, and forgets all who listen when the connection ends.
  const listen = () => (ev as unknown as EventEmitter).on('error', report);
  const { destroy } = ev;
  ev.destroy = () => {
    destroy();
    listen();
  };
  listen();

  // By listening to such answers and doing nothing, the library keeps them from ending the attempt.
  ws.on('unexpected-response', (_request, { statusCode }: { statusCode: number }) => {
    void socket.end(new RefusedConnection(statusCode));
  });
  return socket;
}

/** An emitter can be told to catch what its listeners reject only when it is made. */
function madeToCapture(make: () => WASocket): WASocket {
  const before = EventEmitter.captureRejections;
  EventEmitter.captureRejections = true;
  try {
    return make();
  } finally {
    EventEmitter.captureRejections = before;
  }
}

/** A proxy or WhatsApp has answered with an error page. Its status is none of the codes by which WhatsApp ends a connection. */
export class RefusedConnection extends Error {
  readonly httpStatus: number;

  constructor(httpStatus: number) {
    super(`The connection was refused (${httpStatus})`);
    this.httpStatus = httpStatus;
  }
}
