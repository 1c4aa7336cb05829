import { createServer } from 'node:http';
import express, { type Router } from 'express';
import { pino } from 'pino';
import { errorHandler, routeNotFound } from '../../server/http/errors.ts';
import { jsonBody, requestFrame } from '../../server/http/request-frame.ts';
import { serve } from './loopback-server.ts';

/** Serves routes as the whole server does, but to an owner who has logged in already; `log` is what it writes. */
export async function serveRoutes(routes: Router, userId = 'u_wang') {
  const log: string[] = [];
  const logger = pino({}, { write: (line: string) => log.push(line) });
  const app = express();
  app.use(requestFrame({ logger, webOrigin: 'https://quorvel.example' }), jsonBody);
  app.use((request, _response, next) => {
    request.crmIdentity = { userId, authVersion: 1 };
    next();
  });
  app.use(routes, routeNotFound, errorHandler(logger));
  const url = await serve(createServer(app));

  async function ask(method: string, path: string, body?: unknown) {
    const response = await fetch(url + path, {
      method,
      headers: { 'content-type': 'application/json' },
      ...(body !== undefined && { body: JSON.stringify(body) }),
    });
    const text = await response.text();
    return { status: response.status, body: text && JSON.parse(text) };
  }
  return { ask, log, url };
}
