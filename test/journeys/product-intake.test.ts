/*
 * Brings products into the library in a browser from three kinds of source: an uploaded price
 * list, a photographed page and a web address. Each source first becomes unconfirmed drafts, shown
 * as rows, and a row turns into a product once its form is confirmed. The helpers above the tests
 * carry that path; for a spreadsheet the mapping of columns has to be confirmed before there are
 * rows to review. The tests look at what a wrong mapping, a known model or a second window does to
 * a draft, reading the outcome from the page and, for costs, from the products API.
 */
import { createServer } from 'node:http';
import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import type { Product } from '../../shared/products/product.ts';
import { accessibilityFaults } from '../builders/accessibility.ts';
import { serve } from '../builders/loopback-server.ts';
import { addProduct, api, press } from '../builders/page-steps.ts';
import { photographed } from '../builders/product-sources.ts';
import { models, openTranslating } from '../builders/translating-workbench.ts';

const library = '?view=quotes&tab=products';
/** 型号,品名,EXW 基价 in the encoding of a Chinese spreadsheet, with two pumps. */
const priceList = Buffer.from(
  'd0cdbac52cc6b7c3fb2c45585720bbf9bcdb0a412d312ccbaeb1c32c31322e350a412d322ccbaeb1c32cd4bc20350a',
  'hex',
);

/**
 * Ends with the click and does not wait for the reading, so each caller waits for what its own
 * source brings. With an empty MIME type the page has just the name and the bytes to tell a
 * spreadsheet from a picture.
 */
async function upload(page: Page, name: string, buffer: Buffer) {
  await page.getByRole('button', { name: '上传文档' }).click();
  await page.getByLabel('产品资料').setInputFiles({ name, mimeType: '', buffer });
  await page.getByRole('button', { name: '读取并预览' }).click();
}
/**
 * A string name matches part of the row's accessible name, so the model is enough. It must fit one
 * row, though: Playwright refuses to click when a locator finds several.
 */
const review = (page: Page, model: string) =>
  page.getByRole('row', { name: model }).getByRole('button', { name: '核实并确认' }).click();
const confirm = (page: Page) => page.getByRole('button', { name: '确认此条入库' }).click();
/**
 * The region may be hidden from the accessibility tree by an open dialog, hence includeHidden, and
 * hence callers wait for attached and not for visible.
 */
const product = (page: Page, model: string) =>
  page.getByRole('region', { name: '产品库', includeHidden: true }).getByText(model, { exact: true });

test('the rows of a Chinese price list become products, one by one', async () => {
  const { open } = await openTranslating();
  const page = await open(library);
  await upload(page, '价目表.csv', Buffer.concat([priceList, Buffer.from('A-3,Pump,9\n')]));
  await page.getByRole('combobox', { name: 'EXW 基价映射到' }).waitFor();
  expect(await accessibilityFaults(page)).toEqual([]);
  const name = page.getByRole('combobox', { name: '品名映射到' });
  await name.selectOption('型号');
  await page.getByRole('button', { name: '确认映射' }).click();
  await page.getByText('同一列或字段不能重复映射').waitFor();
  await name.selectOption('品名');
  await page.getByRole('button', { name: '确认映射' }).click();

  await review(page, 'A-1');
  expect(await accessibilityFaults(page)).toEqual([]);
  await confirm(page);
  await product(page, 'A-1').waitFor({ state: 'attached' });
  // count() does not wait. It proves that A-2 stayed a draft because A-1 has already arrived at
  // this point.
  expect(await product(page, 'A-2').count()).toBe(0);
  await page.getByText('此条已确认').waitFor();
  await page.getByRole('row', { name: 'A-3' }).getByRole('button', { name: '放弃此条' }).click();
  await page.getByText('此条已确认').waitFor({ state: 'detached' });

  await review(page, 'A-2');
  await confirm(page);
  await page.getByText('EXW 基价：请填写数字，未知则留空').waitFor();
  // The cursor stands in the field that is wrong.
  await page.keyboard.press('ControlOrMeta+a');
  // Typed without a click on the field: were the focus elsewhere, the 5 would miss the price and
  // the draft could not be confirmed.
  await page.keyboard.type('5');
  await confirm(page);
  await page.getByText('没有待确认草稿').waitFor();
  await product(page, 'A-2').waitFor({ state: 'attached' });
});

test('a found product whose model is known names the cost to change, and keeps its own price', async () => {
  const { open } = await openTranslating();
  const page = await open(library);
  const { id, createdAt: _, updatedAt: __, ...known } = await addProduct(page, 'TH-5-20');
  await api(page, 'PUT', `products/${id}`, { ...known, costCurrency: 'USD', exwPrice: 13 });
  await page.reload();
  // th5 20 is taken for the known TH-5-20, while TH520 is a model of its own: the note shows for
  // the first row and is gone once that row is settled.
  await upload(page, '价目表.csv', Buffer.from('型号,品名,EXW 基价\nth5 20,保温瓶,95\nTH520,水壶,8\n'));
  await press(page, '确认映射，生成待确认草稿');
  const row = page.getByRole('row', { name: 'th5 20' });
  await row.getByText('已有此型号，成本 USD 13/件').waitFor();
  await row.getByText('CNY 95').waitFor();
  await review(page, 'th5 20');
  await page.getByRole('textbox', { name: 'EXW 基价' }).press('Enter');

  // The model that counts is the one in the form.
  await page.getByText('共 1 条').waitFor();
  const note = page.getByText('已有此型号');
  expect(await note.count()).toBe(0);
  await review(page, 'TH520');
  // Full-width letters and long dashes still make TH-5-20, so the note comes up from what is
  // typed, before anything is confirmed.
  await page.getByRole('textbox', { name: '型号' }).fill('ＴＨ–5–20');
  await note.waitFor();
  await press(page, '核实并确认');
  await note.waitFor({ state: 'detached' });
  await press(page, '放弃此条');
  await page.getByText('没有待确认草稿').waitFor();
  const products = await api<Product[]>(page, 'GET', 'products');
  const costs = products.map(({ model, costCurrency, exwPrice }) => [model, costCurrency, exwPrice]);
  expect(costs).toEqual(
    expect.arrayContaining([
      ['th5 20', 'CNY', 95],
      ['TH-5-20', 'USD', 13],
    ]),
  );
});

test('a found product that another window has confirmed keeps what is corrected here, and says so', async () => {
  const { open } = await openTranslating();
  const [here, elsewhere] = [await open(library), await open(library)];
  await upload(here, '价目表.csv', priceList);
  await here.getByRole('button', { name: '确认映射' }).click();
  await review(here, 'A-2');
  await here.getByLabel('EXW 基价').fill('7');
  await review(here, 'A-1');
  // Two forms are open by now, for A-2 and A-1, so the field is looked up inside its own form.
  const cost = here.getByRole('form', { name: '核实 A-1' }).getByLabel('EXW 基价');
  await cost.fill('21.5');

  await elsewhere.reload();
  await elsewhere.getByRole('button', { name: '待确认 2' }).click();
  for (const model of ['A-1', 'A-2']) {
    await review(elsewhere, model);
    if (model === 'A-2') await elsewhere.getByLabel('EXW 基价').fill('5');
    await confirm(elsewhere);
    await elsewhere.getByLabel('EXW 基价').waitFor({ state: 'hidden' });
  }

  // What was typed here is given up.
  await here.getByRole('row', { name: 'A-2' }).getByRole('button', { name: '放弃此条' }).click();
  await here.getByRole('form', { name: '核实 A-2' }).waitFor({ state: 'detached' });
  await confirm(here);
  await here.getByRole('alert').getByText('已在另一处确认').waitFor();
  expect(await cost.inputValue()).toBe('21.5');
  expect(await here.getByText('此条已确认').count()).toBe(0);
  // Of the same content it is the same product, however often it is confirmed.
  await cost.fill('12.5');
  await confirm(here);
  await here.getByText('此条已确认').waitFor();
  await here.getByText('没有待确认草稿').waitFor();
});

test('a photographed page and a web page are read, and wait until they are confirmed', async () => {
  const { open } = await openTranslating();
  const page = await open(library);
  models.answer(
    { content: { products: [{ model: 'PUMP-200', name: '水泵' }] } },
    { textIncludes: 'PUMP-200' },
  );
  await upload(page, 'page.png', photographed('Model PUMP-200', 'EXW 128.50 USD'));
  await page.getByRole('row', { name: 'PUMP-200' }).waitFor();
  await page.getByRole('button', { name: '关闭弹窗' }).click();

  // The address typed in leads to a redirect, so the reader has to follow it to /valve. That page
  // gives a model and nothing else, which is why the row asks for the rest by hand.
  const site = await serve(
    createServer((request, response) => {
      if (request.url === '/') response.writeHead(302, { location: '/valve' }).end();
      else response.writeHead(200, { 'content-type': 'text/html' }).end('<h1 itemprop="sku">V-9</h1>');
    }),
  );
  await page.getByRole('button', { name: '官网地址' }).click();
  await page.getByLabel('粘贴具体产品页').fill(site);
  await page.keyboard.press('Enter');
  await page.getByRole('row', { name: 'V-9' }).getByText('需人工填写').waitFor();
  await page.getByRole('button', { name: '关闭弹窗' }).click();
  await page.getByRole('button', { name: '待确认 2' }).click();
  // Holds back requests for a single draft until answer() is called, so that the moment between
  // the click and the reply can be looked at.
  const { promise: asked, resolve: answer } = Promise.withResolvers<void>();
  await page.route('**/product-drafts/*', (route) => asked.then(() => route.continue()));
  const giveUp = (model: string) =>
    page.getByRole('row', { name: model }).getByRole('button', { name: '放弃此条' });
  await giveUp('PUMP-200').click();
  // The rows are about to move.
  await expect.poll(() => giveUp('V-9').isDisabled()).toBe(true);
  answer();
  await page.getByText('共 1 条').waitFor();
});
