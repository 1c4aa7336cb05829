import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Router } from 'express';
import { expect, test } from 'vitest';
import { type AccessRow, type AccessWorld, buildAccessWorld } from '../../test/builders/access-world.ts';
import { serveRoutes } from '../../test/builders/route-server.ts';
import { serverRoutes } from '../../test/builders/server-routes.ts';
import { testDatabase } from '../../test/engines/test-database.ts';

const database = await testDatabase();

/** Routes that are about nobody's records. */
const openToAll = [
  'GET /api/health',
  'GET /api/health/live',
  'GET /api/health/ready',
  // Meta proves itself by its signature.
  'GET /api/webhooks/meta/:webhookKey',
  'POST /api/webhooks/meta/:webhookKey',
  'GET /api/v1/capabilities',
  'POST /api/v1/workbench/open-logs',
];

const folder = join(import.meta.dirname, '../../test/route-access');
const tables = readdirSync(folder).map((file) => ({
  noun: file.replace('.ts', ''),
  rows: async (world: AccessWorld): Promise<AccessRow[]> => (await import(join(folder, file))).rows(world),
}));
const asked: string[] = [];

test.each(tables)(
  'routes of $noun serve their owner, tell others nothing and strangers less',
  async (table) => {
    const world = await buildAccessWorld(database);
    const { routes, owner, account, contact, conversation } = world;
    const rows = await table.rows(world);
    asked.push(...rows.map(([method, path]) => `${method} /api/v1${path.replace(/\?.*/, '')}`));
    const secrets = new RegExp([owner, account.id, contact.id, conversation.id].join('|'));
    const anna = await serveRoutes(routes, owner);
    const ben = await serveRoutes(routes, `not ${table.noun}`);
    const nobody = await serveRoutes(routes, '');
    // The other owner comes first, and must change nothing.
    for (const [method, path, given, toOwner, toOther] of rows) {
      const ask = async ({ url }: { url: string }) => {
        const body = typeof given === 'function' ? await given() : given;
        const response = await fetch(url + path, { method, ...requestBody(body) });
        return { status: response.status, text: await response.text() };
      };
      const [stranger, other, own] = [await ask(nobody), await ask(ben), await ask(anna)];
      const foreign = other.text === '[]' ? 'nothing' : other.status;
      expect([method, path, stranger.status, foreign, own.status]).toEqual([
        method,
        path,
        401,
        toOther,
        toOwner,
      ]);
      expect(stranger.text + other.text).not.toMatch(secrets);
    }
    expect(nobody.log.join()).not.toContain('unhandled');
  },
);

test('every route has its row in a table of test/route-access, and none hides behind another', async () => {
  const routes = allRoutes((await serverRoutes(database)).app.router);
  const answering = (request: string) => routes.findIndex((route) => matches(route, request));
  const checked = new Set([...openToAll, ...asked].map(answering));
  expect(routes.filter((_, index) => !checked.has(index))).toEqual([]);
  expect(routes.filter((route, index) => answering(route) !== index)).toEqual([]);
});

function requestBody(body: unknown): RequestInit {
  if (body === undefined) return {};
  if (!(body instanceof File)) {
    return { headers: { 'content-type': 'application/json' }, body: JSON.stringify(body) };
  }
  return { headers: { 'content-type': 'application/octet-stream', 'x-file-name': body.name }, body };
}

/** Every route of the server in the order in which they are asked, such as "GET /api/v1/contacts/:id". */
function allRoutes(router: Router, path = ''): string[] {
  return router.stack.flatMap((layer) => {
    const { route, handle, rawPath } = layer as typeof layer & { rawPath: string };
    const own = `${path}${route?.path ?? rawPath}`.replace(/\/$/, '');
    if (!route) return 'stack' in handle ? allRoutes(handle as Router, own) : [];
    const methods = new Set(route.stack.map(({ method }) => method.toUpperCase()));
    return Array.from(methods, (method) => `${method} ${own}`);
  });
}

function matches(route: string, request: string): boolean {
  const [parts, given] = [route.split('/'), request.split('/')];
  return (
    parts.length === given.length &&
    parts.every((part, index) => part.startsWith(':') || part === given[index])
  );
}
