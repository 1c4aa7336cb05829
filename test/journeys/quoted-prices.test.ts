import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import { insertIfAbsent } from '../../server/db/engine/conditional-writes.ts';
import { documentDay } from '../../shared/documents/validity.ts';
import type { Product } from '../../shared/products/product.ts';
import { addProduct, api, fillDocumentDefaults, press, setFees } from '../builders/page-steps.ts';
import { openWorkbench } from '../builders/workbench.ts';

const field = (page: Page, name: string) => page.getByRole('textbox', { name, exact: true });
const price = (page: Page) => field(page, '本次报价单价').inputValue();

/** 100 pieces that cost 26.5 yuan each, for delivery on board. */
async function startQuotation(page: Page, ...models: string[]) {
  for (const model of models) await addProduct(page, model);
  await press(page, '新建单据');
  await press(page, '报价单');
  await page.getByLabel('报价客户').selectOption({ index: 1 });
  for (const model of models) await page.getByLabel(`选择 ${model}`).check();
  await page.getByLabel('报价币种').selectOption('CNY');
}

const setRate = (page: Page, rate: number) =>
  api(page, 'PUT', '../exchange-rates/override', { base: 'USD', quote: 'CNY', rate });

test('a price that the program put there follows the freight that was missing in it, also in a saved draft', async () => {
  const { open } = await openWorkbench();
  const page = await open('?view=quotes&tab=documents');
  const known = { exportCustoms: 0, portCharges: 0, loadingCost: 0 };
  await setFees(page, known);
  await startQuotation(page, 'F-1');
  await page.getByText('请填写或配置内陆运费').waitFor();
  const withoutFreight = Number(await price(page));

  await page.getByText('内陆运费', { exact: true }).first().click();
  await press(page, '去配置运费');
  await press(page, '按票费用');
  await field(page, '内陆包干金额').fill('600');
  await press(page, '保存费用模板');
  await page.getByText('已保存提交时的费用模板').waitFor();
  await press(page, '返回报价并重新核算');
  await page.getByText('核算已完成，请确认本次价格').waitFor();
  expect(Number(await price(page))).toBeCloseTo(withoutFreight + 6 / 0.9, 3);

  // Elsewhere the freight changes once more, while the quotation rests.
  await press(page, '收起并继续聊天');
  await setFees(page, { ...known, inlandFreight: 300 });
  await page.reload();
  await press(page, '继续修改');
  await page.getByText('核算已完成，请确认本次价格').waitFor();
  expect(Number(await price(page))).toBeCloseTo(withoutFreight + 3 / 0.9, 3);
});

test('a price that rests on old rates says so, and so does a refresh that brings no other', async () => {
  const { runtime, open } = await openWorkbench();
  const page = await open('?view=quotes&tab=documents');
  await setFees(page, { exportCustoms: 0, portCharges: 0, loadingCost: 0, inlandFreight: 300 });
  const weeksAgo = new Date(Date.now() - 1512.5 * 3_600_000);
  const rate = { owner_user_id: 'u_admin', base: 'USD', quote: 'CNY', rate: 7.2 };
  await insertIfAbsent(
    runtime.database,
    'exchange_rates',
    { ...rate, source: 'A', fetched_at: weeksAgo.toISOString() },
    ['owner_user_id', 'base', 'quote'],
  );
  await startQuotation(page, 'O-1');
  await page.getByLabel('报价币种').selectOption('USD');
  await page.getByText('汇率 1512 小时前，更新失败，沿用上次值').waitFor();
  await page.getByText(`as of ${documentDay(weeksAgo)}`).click();
  await press(page, '刷新汇率');
  await page.getByRole('alert').getByText('汇率更新失败，沿用上次值').waitFor();
  // One that the owner set counts for later quotations too, until they take it back.
  const exchange = page.locator('summary').filter({ hasText: '汇率' });
  await page.getByLabel('手动汇率').fill('7.5');
  await press(page, '应用汇率');
  await exchange.getByText('手动').waitFor();
  await press(page, '刷新汇率');
  await page.getByText(`正在使用 ${documentDay()} 设置的手动汇率`).waitFor();
  await press(page, '清除手动汇率');
  await exchange.getByText('接口').waitFor();
  // What euros rest on is named, and taken back for its pair alone.
  for (const quote of ['CNY', 'EUR']) {
    await api(page, 'PUT', '../exchange-rates/override', { base: 'USD', quote, rate: 7.5 });
  }
  await page.getByLabel('报价币种').selectOption('EUR');
  await press(page, '刷新汇率');
  await page.getByText('1 USD = 7.5000 EUR').waitFor();
  const dollar = page.getByText('1 USD = 7.5000 CNY');
  await page.getByRole('button', { name: '清除手动汇率' }).first().click();
  await dollar.waitFor({ state: 'detached' });
  await exchange.getByText('1 EUR = 0.9600 CNY').waitFor();

  const way = { originPort: 'Ningbo', destinationPort: 'Hamburg', containerType: '40HQ' };
  const dates = { validFrom: '2020-01-01', validUntil: '2020-02-01' };
  const { promise: asked, resolve: answer } = Promise.withResolvers<void>();
  await page.route('**/quote-calculation', (route) => asked.then(() => route.continue()));
  const refresh = page.getByRole('button', { name: '刷新汇率' });
  const place = await refresh.boundingBox();
  await api(page, 'POST', 'lane-rates', { ...way, ...dates, unit: 'container', rate: 300, currency: 'USD' });
  // What is worked out anew for that takes nothing away from under the hand.
  await page.getByRole('status').getByText('正在核算…').waitFor();
  expect([await refresh.isEnabled(), await refresh.boundingBox()]).toEqual([true, place]);
  answer();
  await page.getByLabel('送到哪里').selectOption('destinationPort');
  const sea = page.locator('summary').filter({ hasText: '海运航线' });
  await sea.click();
  await field(page, '起运港').fill('Ningbo');
  await field(page, '目的港').fill('Hamburg');
  await sea.getByText('运价已于 2020-02-01 过期 · 本票海运费 300.00 USD').waitFor();
});

test('an agreed price stays while its terms are written and other lines change', async () => {
  const { open } = await openWorkbench();
  const page = await open('?view=quotes&tab=documents');
  await setFees(page, { exportCustoms: 0, portCharges: 300, loadingCost: 0, inlandFreight: 300 });
  await startQuotation(page, 'A-1', 'A-2');
  const products = await api<Product[]>(page, 'GET', 'products');
  const id = products.find(({ model }) => model === 'A-1')?.id;
  const request = { qty: 100, currency: 'CNY', deliveryPlace: 'originPort' };
  const bands = [200, 500, 1000].map((qty) => ({ qty, marginPercent: 5 }));
  await api(page, 'POST', `products/${id}/quantity-tiers/save`, { request, bands });

  const line = page.getByRole('region', { name: '内部报价核算' }).first();
  const quoted = line.getByRole('textbox', { name: '本次报价单价' });
  const settled = () => line.getByText('核算已完成，请确认本次价格').waitFor();
  // The page has heard of the tiers, and asks for the price anew: until it has the answer, nothing can be taken over.
  await line.getByText('已保存的销售阶梯').waitFor({ state: 'attached' });
  await settled();
  await quoted.fill('45');
  await line.getByRole('textbox', { name: '客户要求降幅' }).fill('5');
  await line.getByText('客户要降价，怎么办').click();
  await line.getByRole('button', { name: '给我方案' }).click();
  await line.getByText('阶梯承诺').waitFor();
  await line.getByRole('button', { name: '采用', exact: true }).last().click();
  await line.getByText(/^返点用途/).click();
  await line.getByLabel('人工确认将返点作为对外报价条款').check();
  for (const name of ['返点累计期间', '返点返还基数', '返点结算方式']) {
    await line.getByRole('textbox', { name }).fill('As agreed');
  }
  await settled();
  expect(await quoted.inputValue()).toBe('45');
  await page.getByLabel('A-2 报价数量').fill('900');
  await line
    .getByText(/本票 1000 件分摊/)
    .first()
    .waitFor({ state: 'attached' });
  await settled();
  expect(await quoted.inputValue()).toBe('45');

  // Another quantity of its own is another offer.
  await page.getByLabel('A-1 报价数量').fill('300');
  await expect.poll(() => quoted.inputValue()).not.toBe('45');
});

test('a larger quantity is taken at its price, and its owner says whether the typed freight is right for it', async () => {
  const { open } = await openWorkbench();
  const page = await open('?view=quotes&tab=documents');
  await setFees(page, { exportCustoms: 0, portCharges: 0, loadingCost: 0 });
  await startQuotation(page, 'V-1');
  await field(page, '报价目的地').fill('Ningbo');
  await page.getByText('调整本单费用（不修改产品）').click();
  await field(page, '内陆运费 / 单').fill('500');
  const settled = page.getByText('核算已完成，请确认本次价格');
  await settled.waitFor();
  await field(page, '客户要求降幅').fill('3');
  await page.getByText('客户要降价，怎么办').click();
  await press(page, '给我方案');
  await page.getByRole('button', { name: '采用', exact: true }).first().click();
  await page.getByText('数量已变，原来填写的内陆运费（500）未计入').waitFor();
  const agreed = await price(page);
  await press(page, '仍按原值计入');
  await settled.waitFor();
  expect(await price(page)).toBe(agreed);
});

test('an open price follows what another window changes, and stays confirmed while it is the same', async () => {
  const { open } = await openWorkbench();
  const page = await open('?view=quotes&tab=documents');
  await setFees(page, { exportCustoms: 0, portCharges: 300, loadingCost: 0, inlandFreight: 300 });
  await setRate(page, 7.2);
  await startQuotation(page, 'R-1');
  await page.getByLabel('报价币种').selectOption('USD');
  await field(page, '报价目的地').fill('Ningbo');
  await page.getByText('核算已完成，请确认本次价格').waitFor();
  const former = Number(await price(page));
  await press(page, '确认此价格');
  const preview = page.getByRole('button', { name: '预览客户报价' });
  await expect.poll(() => preview.isEnabled()).toBe(true);

  // Prices are worked out anew for the change of any product.
  const other = await open('?view=quotes&tab=products');
  const answers: string[] = [];
  page.on('response', (response) => answers.push(response.url()));
  await addProduct(other, 'R-2');
  await expect.poll(() => answers.some((url) => url.endsWith('/quote-calculation'))).toBe(true);
  expect(await page.getByText('已确认 100 件 · USD').count()).toBe(1);

  await setRate(other, 6);
  await page.getByText('核算条件或单价已变更，请重新确认价格').waitFor();
  expect(Number(await price(page))).toBeCloseTo((former * 7.2) / 6, 2);
  expect(await preview.isDisabled()).toBe(true);

  // A price that the user agreed on stays while rates move by themselves, not when they ask for another rate.
  await field(page, '本次报价单价').fill('45');
  await setRate(other, 6.5);
  await page.getByText('1 USD = 6.5000 CNY').waitFor();
  expect(await price(page)).toBe('45');
  await page.getByText('汇率', { exact: true }).click();
  await field(page, '手动汇率（1 USD = CNY）').fill('6');
  await press(page, '应用汇率');
  await expect.poll(() => price(page)).not.toBe('45');

  // Opened afterwards, and opened long before: the same price.
  await other.getByRole('button', { name: 'R-1' }).click();
  await other.getByRole('tab', { name: '报价预览' }).click();
  await other.getByLabel('报价币种').selectOption('USD');
  await expect.poll(() => price(other)).toBe(await price(page));
  await setRate(page, 5);
  await expect.poll(async () => Number(await price(other))).toBeCloseTo((former * 7.2) / 5, 2);

  // What was confirmed rests in the draft, and says so once it costs something else.
  await expect.poll(async () => Number(await price(page))).toBeCloseTo((former * 7.2) / 5, 2);
  const confirmed = await price(page);
  await press(page, '确认此价格');
  await press(page, '收起并继续聊天');
  await page.getByRole('dialog', { name: '报价工作台' }).waitFor({ state: 'detached' });
  await setRate(other, 4.8);
  await page.reload();
  await page.getByRole('button', { name: '继续修改' }).first().click();
  await page.getByText('草稿中的价格确认时，保本价为').waitFor();
  expect(await price(page)).toBe(confirmed);
});

test('what the panels of a line say is what its price bears', async () => {
  const { open } = await openWorkbench();
  const page = await open('?view=quotes&tab=documents');
  await setFees(page, { exportCustoms: 0, portCharges: 0, loadingCost: 0, inlandFreight: 300 });
  await startQuotation(page, 'W-1', 'W-2');
  const found = (await api<Product[]>(page, 'GET', 'products')).find(({ model }) => model === 'W-1');
  const { id, createdAt, updatedAt, ...product } = found as Product;
  await api(page, 'PUT', `products/${id}`, { ...product, rebate_rate: 0, commissionRate: 20 });
  await field(page, '报价目的地').fill('Ningbo');
  const line = page.getByRole('region', { name: '内部报价核算' }).first();
  await line.getByText('调整本单费用（不修改产品）').click();
  await line.getByRole('textbox', { name: '内陆运费 / 单' }).fill('700');
  // Two hundred pieces share it, and a fifth of the price goes to the agent.
  await line.getByText('已计入 CNY 700.00').waitFor();
  await line.getByText(/^37[.]50?$/).waitFor();
  await line.getByRole('textbox', { name: '本次报价单价' }).fill('37.4');
  await line.getByText('当前价格低于保本价，将产生亏损。').waitFor();
  const confirm = page.getByRole('button', { name: '确认此价格' }).first();
  await confirm.click();
  await confirm.click();
  await page.getByText('填写的内陆运费不一致').waitFor();

  const way = { originPort: 'Ningbo', destinationPort: 'Hamburg', containerType: '40HQ' };
  const lane = { ...way, validFrom: '2020-01-01', validUntil: '2099-01-01', unit: 'container', rate: 300 };
  await api(page, 'POST', 'lane-rates', { ...lane, currency: 'CNY' });
  await page.getByLabel('送到哪里').selectOption('destinationPort');
  await field(page, '报价目的地').fill('Hamburg');
  await page.getByLabel('W-2 报价数量').fill('40000');
  await line.getByText('海运航线', { exact: true }).click();
  await line.getByRole('textbox', { name: '起运港' }).fill('Ningbo');
  await line.getByText('1 柜装不下，按 2 柜计').waitFor();
  await line.getByText('本票海运费 600.00 CNY').first().waitFor();
});

test('a customer takes a larger quantity at the price that the quotation tells for it', async () => {
  const { open } = await openWorkbench();
  const page = await open('?view=quotes&tab=documents');
  await setFees(page, { exportCustoms: 0, portCharges: 300, loadingCost: 0, inlandFreight: 300 });
  await fillDocumentDefaults(page);
  await startQuotation(page, 'L-1');
  await field(page, '报价目的地').fill('Ningbo');
  await page.getByText('核算已完成，请确认本次价格').waitFor();
  await page.getByText('按数量生成阶梯').click();
  await press(page, '生成预览');
  await press(page, '保存到产品阶梯价');
  await page.getByText('已保存 3 档销售阶梯').waitFor();
  await field(page, '本次报价单价').fill('45');
  await press(page, '确认此价格');
  await press(page, '预览客户报价');
  const tiers = page.getByRole('region', { name: '数量阶梯价 · L-1' });
  const told = await tiers.getByRole('row', { name: '500+ 件' }).getByRole('cell').nth(1).textContent();

  // What it costs on another term is another matter.
  await page.getByLabel('术语').selectOption('FCA');
  await tiers.waitFor({ state: 'detached' });
  await page.getByLabel('术语').selectOption('FOB');
  await tiers.waitFor();
  await page.getByLabel('数量', { exact: true }).fill('600');
  await press(page, '保存修改');
  await press(page, '回工作台重算');
  await page.getByText('核算已完成，请确认本次价格').waitFor();
  expect(`CNY ${await price(page)}`).toBe(told);
});
