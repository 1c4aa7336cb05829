import { randomUUID } from 'node:crypto';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { emptyProduct } from '../../../shared/products/product.ts';
import { serveRoutes } from '../../../test/builders/route-server.ts';
import { serverRoutes } from '../../../test/builders/server-routes.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';

const { routes, workbench } = await serverRoutes(await testDatabase());
interface Refusal {
  code?: string;
}

const upload = (url: string, path: string, type: string, body: Uint8Array<ArrayBuffer>, fileName?: string) =>
  fetch(`${url}/workbench/${path}`, {
    method: 'POST',
    headers: { 'content-type': type, ...(fileName !== undefined && { 'x-file-name': fileName }) },
    body,
  });

test('a product is made, changed and removed', async () => {
  const { ask } = await serveRoutes(routes);
  const pump = { ...emptyProduct, model: 'A-1', name: '水泵' };
  expect(await ask('POST', '/workbench/products', emptyProduct)).toMatchObject({ status: 400 });
  const requested = { ...pump, requestId: randomUUID() };
  const { status, body } = await ask('POST', '/workbench/products', requested);
  expect(status).toBe(201);
  expect(await ask('POST', '/workbench/products', requested)).toEqual({ status, body });
  const path = `/workbench/products/${body.id}`;
  expect((await ask('PUT', path, { ...pump, exwPrice: 5 })).body).toMatchObject({ exwPrice: 5 });
  expect((await ask('DELETE', path)).status).toBe(204);
  expect(await ask('PUT', path, pump)).toMatchObject({ status: 404, body: { code: 'PRODUCT_NOT_FOUND' } });
  expect(await ask('DELETE', '/workbench/products/1')).toMatchObject({ status: 400 });
});

test('what a product says of fees is in the template before somebody changes it', async () => {
  const { ask } = await serveRoutes(routes, 'u_li');
  const pump = { ...emptyProduct, model: 'A-1', name: '水泵' };
  const { id } = await workbench.createProduct('u_li', { ...pump, portCharges: 300 });
  await ask('PUT', `/workbench/products/${id}`, pump);
  const { body } = await ask('GET', '/workbench/fee-templates');
  expect(body.fees.portCharges).toEqual({ amount: 300, currency: 'CNY', basis: 'perUnit' });
});

test('a picture is sent and shown again, and one above the limit is told so', async () => {
  const { url } = await serveRoutes(routes);
  const red = await sharp({ create: { width: 9, height: 9, channels: 3, background: 'red' } })
    .png()
    .toBuffer();
  const sent = await upload(url, 'product-images', 'image/png', new Uint8Array(red));
  const { url: reference } = (await sent.json()) as { url: string };
  const shown = await fetch(url + reference.replace('/api/v1', ''));
  expect([shown.status, shown.headers.get('content-type')]).toEqual([200, 'image/jpeg']);
  const large = await upload(url, 'product-images', 'image/png', new Uint8Array(2_097_153));
  expect([large.status, ((await large.json()) as Refusal).code]).toEqual([413, 'PRODUCT_IMAGE_SIZE']);
});

test.each([
  ['价目表.XLSX', 201, undefined],
  ['.csv', 400, 'IMPORT_TYPE_INVALID'],
  ['a/b.csv', 400, 'IMPORT_FILENAME_INVALID'],
  ['a\n.csv', 400, 'IMPORT_FILENAME_INVALID'],
  ['%', 400, 'IMPORT_FILENAME_INVALID'],
])('a source named %j: %i', async (name, status, code) => {
  const { url } = await serveRoutes(routes);
  const header = name === '%' ? name : encodeURIComponent(name);
  const response = await upload(
    url,
    'product-imports/file',
    'application/octet-stream',
    new Uint8Array([1]),
    header,
  );
  expect([response.status, ((await response.json()) as Refusal).code]).toEqual([status, code]);
});
