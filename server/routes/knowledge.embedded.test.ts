import { expect, test } from 'vitest';
import { serveRoutes } from '../../test/builders/route-server.ts';
import { serverRoutes } from '../../test/builders/server-routes.ts';
import { testDatabase } from '../../test/engines/test-database.ts';

const { routes } = await serverRoutes(await testDatabase());
const ask = async (method: string, path: string, body?: unknown) =>
  (await serveRoutes(routes)).ask(method, path, body);

test('what is exported can be imported again, and adds nothing', async () => {
  const { url } = await serveRoutes(routes);
  const { headers } = await fetch(`${url}/knowledge/export`);
  expect(headers.get('content-disposition')).toBe('attachment; filename="vorn-knowledge.json"');
  const { body } = await ask('GET', '/knowledge/export');
  expect(body).toMatchObject({ version: 1, entries: expect.arrayContaining([expect.anything()]) });
  const preview = await ask('POST', '/knowledge/import/preview', { rows: body.entries });
  expect([preview.status, preview.body.valid]).toEqual([200, body.entries.length]);
  const rows = preview.body.rows.map(({ input }: { input: unknown }) => input);
  expect(await ask('POST', '/knowledge/import/confirm', { rows })).toEqual({ status: 201, body: [] });
});

test.each([
  ['tags', { tags: ['a', '成本价'] }, '条目.tags[1]'],
  ['a field that no entry has', { data: { deep: [{ profitRate: 1 }] } }, '条目.data.deep[0].profitRate'],
])('internal costs in %s are refused by the name of their field', async (_name, input, path) => {
  const refused = await ask('POST', '/knowledge', input);
  expect([refused.status, refused.body.code]).toEqual([422, 'KNOWLEDGE_PRIVATE']);
  expect(refused.body.error).toContain(`${path} `);
});

test.each([
  ['GET', '/knowledge/1', undefined],
  ['GET', '/knowledge?activeOnly=yes', undefined],
  ['POST', '/knowledge/search', { query: 'FOB', limit: 6 }],
  ['POST', '/knowledge/import/preview', { rows: [] }],
  ['POST', '/knowledge/batch', { ids: [], action: 'merge' }],
])('%s %s with wrong input is refused', async (method, path, body) => {
  expect((await ask(method, path, body)).status).toBe(400);
});
