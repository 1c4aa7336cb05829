import { randomUUID } from 'node:crypto';
import { mkdtempSync, readdirSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import type { StagedProducts } from '../../../shared/products/product-import.ts';
import { serve } from '../../../test/builders/loopback-server.ts';
import { pdfOf } from '../../../test/builders/product-sources.ts';
import { serveRoutes } from '../../../test/builders/route-server.ts';
import { serverRoutes } from '../../../test/builders/server-routes.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { startModelServer } from '../../../test/stand-ins/model-server.ts';
import { holdTimeLimits } from '../../../test/stand-ins/time-limits.ts';
import { ProductModelExtractor } from '../../services/products/product-model-extractor.ts';

const importsFolder = mkdtempSync(join(tmpdir(), 'quorvel-imports-'));
const database = await testDatabase();
const core = await serverRoutes(database, {
  allowPrivateAiEndpoints: true,
  allowPrivateProductPages: true,
  importsFolder,
});
const { routes, repository, encryption } = core;
const models = await startModelServer();
afterAll(() => models.close());

/** A new owner, whose model has the owner's name as its key. */
async function openIntake() {
  const owner = randomUUID();
  await repository.createAiProfile({
    name: 'Ours',
    kind: 'openai',
    model: 'm-1',
    baseUrl: models.url,
    apiKeyCipher: encryption.encrypt(owner),
    ownerUserId: owner,
  });
  const { ask, url } = await serveRoutes(routes, owner);
  async function upload(name: string, content: string | Buffer) {
    const response = await fetch(`${url}/workbench/product-intakes/file`, {
      method: 'POST',
      headers: { 'content-type': 'application/octet-stream', 'x-file-name': encodeURIComponent(name) },
      body: new Uint8Array(Buffer.from(content)),
    });
    return { status: response.status, body: (await response.json()) as StagedProducts & { code?: string } };
  }
  return { owner, ask, upload };
}

const priceList = '型号,品名,单价（美元）\nA-1,水泵,12.5\nA-2,阀门,about 5\nA-3,管道,7\n';
const columns = (...fields: string[]) => ({ mapping: fields.map((field, column) => ({ column, field })) });
const usual = columns('model', 'name', 'exwPrice');

test('a price list becomes drafts once, and each draft one product', async () => {
  const { ask, upload } = await openIntake();
  const { status, body } = await upload('价目表.csv', priceList);
  expect([status, body.intake.status, body.drafts]).toEqual([201, 'mapping', []]);
  const map = (mapping: object) => ask('POST', `/workbench/product-intakes/${body.intake.id}/map`, mapping);
  expect(await map(columns('model', 'name', 'unit', 'moq'))).toMatchObject({
    body: { code: 'IMPORT_MAPPING' },
  });
  expect(await map(columns('model', 'model'))).toMatchObject({ status: 400 });
  // Its answer was lost, and then the columns were corrected.
  expect((await map(columns('name', 'model'))).body.drafts).toMatchObject([
    { data: { name: 'A-1' } },
    {},
    {},
  ]);
  const staged = await Promise.all([map(usual), map(usual)] as const);
  expect(staged[1]).toEqual(staged[0]);
  const { intake, drafts }: StagedProducts = staged[0].body;
  expect(intake.status).toBe('review');
  expect(drafts.map(({ data, issues }) => [data.model, data.exwPrice, issues.length])).toEqual([
    ['A-1', 12.5, 0],
    ['A-2', 'about 5', 1],
    ['A-3', 7, 0],
  ]);
  expect(drafts[0]?.data.costCurrency).toBe('USD');

  // Some versions stored only what the source said.
  await database.query('UPDATE workbench_product_drafts SET data_json = $1 WHERE id = $2', [
    JSON.stringify({ model: 'A-1', name: '水泵', exwPrice: 12.5, costCurrency: 'USD' }),
    drafts[0]?.id,
  ]);
  expect((await ask('GET', '/workbench/product-drafts')).body).toEqual(drafts);

  const [pump, valve, pipe] = drafts.map(({ id }) => `/workbench/product-drafts/${id}`);
  const reviewed = { ...drafts[0]?.data, status: 'active' };
  const confirmed = await Promise.all([1, 2].map(() => ask('POST', `${pump}/confirm`, reviewed)));
  expect(confirmed[1]).toEqual(confirmed[0]);
  expect(await ask('POST', `${pump}/confirm`, { ...reviewed, exwPrice: 21.5 })).toMatchObject({
    body: { code: 'DRAFT_ALREADY_CONFIRMED' },
  });
  expect(await ask('POST', `${valve}/confirm`, drafts[1]?.data)).toMatchObject({ status: 400 });
  expect((await ask('DELETE', `${pipe}`)).status).toBe(204);
  // By now somebody has dealt with them.
  expect((await map(columns('name', 'model'))).body.drafts).toMatchObject([{ id: drafts[1]?.id }]);
  expect(await ask('POST', `${pipe}/confirm`, drafts[2]?.data)).toMatchObject({
    body: { code: 'DRAFT_NOT_PENDING' },
  });
  expect(await ask('DELETE', `${pump}`)).toMatchObject({ body: { code: 'DRAFT_ALREADY_CONFIRMED' } });
  expect((await ask('GET', '/workbench/products')).body).toMatchObject([
    { id: confirmed[0]?.body.productId, model: 'A-1', status: 'draft' },
  ]);
  expect((await ask('GET', '/workbench/product-drafts')).body).toHaveLength(1);
});

const brochure = await pdfOf(['型号 P-200，请联系 wang@example.com，售价 99']);

test('a model finds the products of a document, and is believed only what it was asked for', async () => {
  const { owner, upload } = await openIntake();
  const found = {
    model: 'P-200',
    exwPrice: '1,250',
    profitRate: 30,
    status: 'active',
    id: 'x',
    specs: { a: 1 },
  };
  models.answer({ content: `\`\`\`json\n${JSON.stringify({ products: [found] })}\n\`\`\`` }, { key: owner });
  const { status, body } = await upload('brochure.pdf', brochure);
  expect([status, body.intake.sourceType, body.intake.status]).toEqual([201, 'document', 'review']);
  expect(body.drafts[0]?.data).toMatchObject({ model: 'P-200', exwPrice: 1250, profitRate: null, specs: {} });
  const [call] = models.calls({ key: owner });
  expect(call?.userText).toContain('请联系 [联系方式已省略]，');
});

test.each([
  [{ status: 401 }, 502, 'IMPORT_MODEL_AUTH'],
  [{ status: 429 }, 429, 'IMPORT_MODEL_LIMIT'],
  [{ status: 500 }, 502, 'IMPORT_MODEL_FAILED'],
  [{ redirect: '/elsewhere' }, 502, 'IMPORT_MODEL_FORMAT'],
  [{ content: 'I found nothing' }, 502, 'IMPORT_MODEL_FORMAT'],
  [{ content: { products: Array(101).fill({}) } }, 502, 'IMPORT_MODEL_FORMAT'],
  [{ content: { products: [] } }, 422, 'IMPORT_NO_PRODUCT'],
])('%o of a model is refused: %i %s', async (reply, httpStatus, code) => {
  const { owner } = await openIntake();
  models.answer(reply, { key: owner });
  const extractor = new ProductModelExtractor(core);
  await expect(extractor.extract(owner, 'P-200')).rejects.toMatchObject({ code, httpStatus });
});

test('a list of selling prices says nothing of the cost, and one that is too long for an answer is named as such', async () => {
  const { owner } = await openIntake();
  const extractor = new ProductModelExtractor(core);
  const found = { model: 'P-200', fobPrice: 'USD 3.55', exwPrice: null, costCurrency: 'USD' };
  models.answer({ content: { products: [found] } }, { key: owner });
  expect(await extractor.extract(owner, 'P-200')).toMatchObject([{ exwPrice: null, costCurrency: 'CNY' }]);
  models.answer({ content: '{"products":[{', finish: 'length' }, { key: owner });
  await expect(extractor.extract(owner, 'P-200')).rejects.toThrow('请分成几份');
});

test('after a failure neither file nor draft is kept', async () => {
  const { owner, ask, upload } = await openIntake();
  const files = () =>
    readdirSync(importsFolder, { recursive: true }).filter((path) => /\.pdf$/.test(`${path}`));
  const before = files();
  const fields = ['specifications', 'packaging', 'certifications', 'leadTime', 'moq', 'unit'];
  const tooLong = Object.fromEntries(fields.map((field) => [field, '长'.repeat(5000)]));
  models.answer({ content: { products: [tooLong] } }, { key: owner });
  expect(await upload('brochure.pdf', brochure)).toMatchObject({ body: { code: 'DRAFT_TOO_LARGE' } });

  const endLimits = holdTimeLimits();
  models.answer({ hang: true }, { key: owner });
  const answer = upload('brochure.pdf', brochure);
  await models.nextCall({ key: owner });
  await models.nextCall({ key: owner });
  endLimits();
  expect(await answer).toMatchObject({ status: 504, body: { code: 'IMPORT_MODEL_TIMEOUT' } });
  expect(files()).toEqual(before);
  expect((await ask('GET', '/workbench/product-drafts')).body).toEqual([]);
});

test('a web page gives one draft, without a price', async () => {
  const page = '<h1>水泵</h1><table><tr><th>功率</th><td>1.5 kW</td></tr></table>';
  const site = await serve(
    createServer((request, response) => {
      if (request.url === '/') response.writeHead(302, { location: '/pump' }).end();
      else response.writeHead(200, { 'content-type': 'text/html' }).end(page);
    }),
  );
  const { ask } = await openIntake();
  const { status, body } = await ask('POST', '/workbench/product-intakes/website', { url: site });
  expect(status).toBe(201);
  expect(body).toMatchObject({
    intake: { sourceName: `${site}/pump`, status: 'review' },
    drafts: [{ data: { name: '水泵', specs: { 功率: '1.5 kW' }, exwPrice: null } }],
  });
  expect(await ask('POST', `/workbench/product-intakes/${body.intake.id}/map`, usual)).toMatchObject({
    status: 409,
    body: { code: 'INTAKE_NOT_TABLE' },
  });
});

test.each([
  ['a.csv', '', 'IMPORT_EMPTY'],
  ['../a.csv', 'a', 'IMPORT_FILENAME'],
  ['a.docx', 'a', 'IMPORT_TYPE'],
])('%j with %j is refused: %s', async (name, content, code) => {
  expect(await (await openIntake()).upload(name, content)).toMatchObject({ status: 400, body: { code } });
});
