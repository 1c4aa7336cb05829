import { randomUUID } from 'node:crypto';
import type { IncomingMessage, Server } from 'node:http';
import cors from 'cors';
import express, { type Request, type RequestHandler } from 'express';
import helmet from 'helmet';
import type { Logger } from 'pino';
import { withoutWebBase } from '../../shared/web-paths.ts';

const JSON_LIMIT_BYTES = 2 * 1024 * 1024;

/** What every request passes first: an id, a line in the log, security headers and the cross-origin rule. */
export function requestFrame(needs: { logger: Logger; webOrigin: string }): RequestHandler[] {
  return [
    identifyRequest,
    logRequest(needs.logger),
    securityHeaders,
    cors({ origin: needs.webOrigin, credentials: true }),
  ];
}

const identifyRequest: RequestHandler = (request, response, next) => {
  const given = request.get('x-request-id')?.trim() ?? '';
  response.locals.requestId = /^[\w.:-]{1,100}$/.test(given) ? given : randomUUID();
  response.set('x-request-id', response.locals.requestId);
  next();
};

function logRequest(logger: Logger): RequestHandler {
  return (request, response, next) => {
    const arrivedAt = performance.now();
    response.once('finish', () => {
      logger.info(
        {
          requestId: response.locals.requestId,
          method: request.method,
          path: safeRequestPath(request),
          statusCode: response.statusCode,
          durationMs: Math.round((performance.now() - arrivedAt) * 10) / 10,
        },
        'request completed',
      );
    });
    next();
  };
}

/** The path for the log: the route's pattern, where one matched. The last part of a webhook's path is a secret. */
export function safeRequestPath(request: Request): string {
  const [path = ''] = request.originalUrl.split('?');
  if (path.toLowerCase().includes('/api/webhooks/meta/')) return '/api/webhooks/meta/:webhookKey';
  return request.route ? String(request.route.path) : path;
}

const securityHeaders = helmet({
  crossOriginResourcePolicy: false,
  contentSecurityPolicy: {
    directives: {
      // The composer shows chosen files before they are sent.
      imgSrc: ["'self'", 'data:', 'blob:'],
      mediaSrc: ["'self'", 'blob:'],
      // Over plain HTTP it would leave the page blank under any name but localhost.
      upgradeInsecureRequests: null,
    },
  },
});

const parseJson = express.json({ limit: JSON_LIMIT_BYTES });

/** Reads JSON bodies. An attachment may be a JSON file itself: its route takes the bytes. */
export const jsonBody: RequestHandler = (request, response, next) => {
  const isAttachment = /^\/api\/v1\/conversations\/[^/]+\/media\/?$/i.test(request.path);
  if (isAttachment) next();
  else parseJson(request, response, next);
};

/**
 * Makes the server know its paths with the page's base path too, as it must where no web host stands before it.
 * To be called when the real-time hub is attached, which takes over the listeners it finds.
 */
export function acceptWebBase(server: Server): void {
  const removeBase = (request: IncomingMessage) => {
    request.url = withoutWebBase(request.url ?? '/');
  };
  server.prependListener('request', removeBase);
  server.prependListener('upgrade', removeBase);
}
