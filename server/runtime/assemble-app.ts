import { join } from 'node:path';
import express, { type Express } from 'express';
import { applicationRoot } from '../../tools/runtime/roots.ts';
import { requireCrmAuth } from '../http/auth.ts';
import { errorHandler, routeNotFound } from '../http/errors.ts';
import { jsonBody, requestFrame } from '../http/request-frame.ts';
import type { Feature } from './feature.ts';
import type { Foundation } from './foundation.ts';

/** Mounts everything that the server answers. The order counts: whoever stands first answers, or reads the body. */
export function assembleApp({ app, config, logger, access }: Foundation, features: Feature[]): void {
  const mounts = features.flatMap(({ routes = {} }) => Object.entries(routes));
  const isGuarded = ([path]: [string, unknown]) => /^\/api\/v1(\/|$)/.test(path);

  app.use(requestFrame({ logger, webOrigin: config.webOrigin }));
  for (const [path, routers] of mounts.filter((mount) => !isGuarded(mount))) app.use(path, routers);
  app.use(jsonBody);
  app.use('/api/v1', requireCrmAuth(access));
  for (const [path, routers] of mounts.filter(isGuarded)) app.use(path, routers);

  if (config.nodeEnv === 'production') serveClient(app);
  app.use(routeNotFound);
  app.use(errorHandler(logger));
}

/** Where no web host stands before the server, it serves the built client itself. Its page knows its own addresses. */
function serveClient(app: Express): void {
  const root = join(applicationRoot, 'dist/web');
  app.use(express.static(root, { redirect: false }));
  app.get(/^(?!\/api\/)/, (_request, response) => response.sendFile('index.html', { root }));
}
