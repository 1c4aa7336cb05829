/*
 * Edits products and business settings in a browser and checks what is stored, what is refused and
 * what stays in the form. Tests that need products put them in place with requests sent from the
 * page, reload so that the page shows them, then work through fields and buttons and read the
 * result from the page or the products API. Changes made by such requests while a form is open
 * play the part of another window. Several tests rest on one rule: a refused save leaves what was
 * typed, so that the same form can be saved again once the cause is gone.
 */
import { appendFile, glob } from 'node:fs/promises';
import type { Page } from 'playwright';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { emptyProduct, type Product, type ProductInput } from '../../shared/products/product.ts';
import { accessibilityFaults } from '../builders/accessibility.ts';
import { api } from '../builders/page-steps.ts';
import { openWorkbench } from '../builders/workbench.ts';

const library = '?view=quotes&tab=products';
/**
 * Exact, since 数量 would otherwise match 第 1 档数量 as well, and an action on two fields is refused.
 */
const field = (page: Page, name: string) => page.getByRole('textbox', { name, exact: true });
const row = (page: Page, name: string) =>
  page.getByRole('region', { name: '产品库' }).getByRole('button', { name });
const save = (page: Page) => page.getByRole('button', { name: '保存产品' }).click();
const saved = (page: Page) => page.getByRole('status').filter({ hasText: '已保存' });

/** As the page itself would ask: with the rights of whoever looks at it. */
async function ask<Answer>(page: Page, method: string, path: string, body?: unknown): Promise<Answer> {
  // The function runs in the browser and cannot see variables of the test, so address and options
  // go in as its argument. The relative address and the cookies are those of the page. Without a
  // body, JSON.stringify gives undefined and fetch sends none.
  const answer: unknown = await page.evaluate(
    async ([url, init]) => {
      const response = await fetch(url, init);
      // A 204 has no body to parse. An error status does not throw here: its JSON comes back like
      // a normal answer.
      return response.status === 204 ? undefined : response.json();
    },
    [
      `/quendral/api/v1/workbench/products${path}`,
      { method, headers: { 'content-type': 'application/json' }, body: JSON.stringify(body) },
    ] as const,
  );
  return answer as Answer;
}

const addProduct = (page: Page, input: Partial<ProductInput>) =>
  ask<Product>(page, 'POST', '', { ...emptyProduct, name: '产品', ...input });

test('five fields make a product, and its picture is missed once its file was changed', async () => {
  const { open } = await openWorkbench();
  const page = await open('');
  await page.getByRole('button', { name: '报价' }).click();
  await page.getByRole('tab', { name: '产品库' }).click();
  await page.getByRole('button', { name: '新增产品' }).first().click();
  await save(page);
  await page.getByText('还差 3 项：型号、品名、含税成本').waitFor();

  // The cursor stands in the first of them.
  await page.keyboard.type('HX-7502');
  await field(page, '品名').fill('750 ml 双层保温瓶');
  await field(page, '含税成本').fill('26.50');
  await field(page, '计量单位').fill('只');
  await field(page, '出口退税率 %').fill('9');
  await save(page);
  await saved(page).waitFor();

  await page.getByText('附件', { exact: true }).click();
  const buffer = await sharp({ create: { width: 1000, height: 500, channels: 3, background: '#888' } })
    .png()
    .toBuffer();
  await page.getByLabel('报价单主图').setInputFiles({ name: '瓶.png', mimeType: 'image/png', buffer });
  await page.getByText('已压缩为 800×400').waitFor();
  expect(await accessibilityFaults(page)).toEqual([]);
  await save(page);
  await saved(page).waitFor();
  expect(await page.getByText('请保存产品').count()).toBe(0);

  await page.reload();
  await row(page, 'HX-7502').click();
  const [product] = await ask<Product[]>(page, 'GET', '');
  // emptyProduct comes first and is overridden by the typed values, so this also checks that no
  // other field of it was filled on the way. The typed 26.50 is stored as the number 26.5, and the
  // PNG as a .jpg.
  expect(product).toMatchObject({
    ...emptyProduct,
    model: 'HX-7502',
    name: '750 ml 双层保温瓶',
    exwPrice: 26.5,
    unit: '只',
    rebate_rate: 9,
    images: [expect.stringMatching(/product-images\/[0-9a-f]{64}\.jpg$/)],
  });
  expect(await page.getByText('主图已丢失').count()).toBe(0);

  const pictures = glob(`${process.env.VORN_DATA_ROOT}/.data/imports/**/*.jpg`);
  // The file stays where it is and just grows by one byte. That the picture then counts as lost
  // shows that its content matters, not merely its presence.
  for await (const picture of pictures) await appendFile(picture, 'x');
  const later = await open(library);
  await row(later, 'HX-7502').click();
  await later.getByText('附件', { exact: true }).click();
  await later.getByText('主图已丢失或无法读取，请重新上传').waitFor();
});

test('what was typed outlives a removal and a refusal elsewhere, and is not left unasked', async () => {
  const { open } = await openWorkbench();
  const page = await open(library);
  const { id } = await addProduct(page, { model: 'A-1', exwPrice: 1 });
  const other = await addProduct(page, { model: 'A-2', exwPrice: 1 });
  await page.reload();
  await row(page, 'A-1').click();
  await field(page, '品名').fill('新品名');

  const questions: string[] = [];
  // Once a listener is there, Playwright leaves the answer to it, and an unanswered dialog blocks
  // the page. Dismissing means no: A-1 stays open with its typed name.
  page.on('dialog', (dialog) => {
    questions.push(dialog.message());
    return dialog.dismiss();
  });
  await row(page, 'A-2').click();
  expect(questions).toEqual(['产品资料有未保存修改。请先保存，或确定放弃修改后继续。']);

  await ask(page, 'DELETE', `/${id}`);
  await save(page);
  await page.getByText('产品不存在').waitFor();
  expect(await field(page, '品名').inputValue()).toBe('新品名');
  await row(page, 'A-1').waitFor({ state: 'detached' });

  // An open product that nobody typed into follows what another window saves.
  const second = await open(library, (fresh) => fresh.clock.install());
  await row(second, 'A-2').click();
  await ask(page, 'PUT', `/${other.id}`, { ...emptyProduct, model: 'A-2', name: '别处改过', exwPrice: 2 });
  await second.getByRole('button', { name: '会话', exact: true }).click();
  // The installed clock skips one minute while another view is shown. Coming back to 报价 then
  // brings in the name saved meanwhile, as the form holds nothing typed.
  await second.clock.fastForward('01:00');
  await second.getByRole('button', { name: '报价', exact: true }).click();
  await expect.poll(() => field(second, '品名').inputValue()).toBe('别处改过');

  // One that somebody types into keeps that, and takes the rest from there.
  await field(second, '品名').fill('这里改过');
  await ask(page, 'PUT', `/${other.id}`, { ...emptyProduct, model: 'A-2', name: '别处改过', exwPrice: 3 });
  // The first save is refused, since the product changed underneath. The form then keeps the typed
  // name and takes over the cost of 3, and the second save stores both.
  await save(second);
  await second.getByText('产品已在另一处修改，本次填写尚未保存；请核对后再保存').waitFor();
  await expect.poll(() => field(second, '含税成本').inputValue()).toBe('3');
  await save(second);
  await saved(second).waitFor();
  expect(await ask<Product[]>(second, 'GET', '')).toContainEqual(
    expect.objectContaining({ id: other.id, name: '这里改过', exwPrice: 3 }),
  );

  // A cost that was typed in yuan takes no steps with it that are in dollars by now.
  await field(second, '含税成本').fill('21');
  // Cost, currency and tiers hang together. With 21 typed in yuan and the other window on USD 3
  // with a tier of USD 2, mixing would give a yuan cost with dollar tiers; so the form keeps CNY
  // 21 and ends without tiers.
  const inDollars = {
    costCurrency: 'USD',
    exwPrice: 3,
    qtyTiers: [{ minQty: 500, maxQty: null, basePrice: 2 }],
  };
  await ask(page, 'PUT', `/${other.id}`, { ...emptyProduct, model: 'A-2', name: '这里改过', ...inDollars });
  await save(second);
  await second.getByText('产品已在另一处修改').waitFor();
  await save(second);
  await saved(second).waitFor();
  expect(await ask<Product[]>(second, 'GET', '')).toContainEqual(
    expect.objectContaining({ id: other.id, costCurrency: 'CNY', exwPrice: 21, qtyTiers: [] }),
  );

  const refused: string[] = [];
  // Listens from here on, so the refused saves above are not counted. Asking for the product again
  // after its removal, for instance, would leave an address in the list.
  second.on('response', (response) => void (response.status() >= 400 && refused.push(response.url())));
  await second.getByRole('button', { name: '删除产品' }).click();
  await second.getByRole('dialog').getByRole('button', { name: '删除产品' }).click();
  await row(second, 'A-2').waitFor({ state: 'detached' });
  expect(refused).toEqual([]);
});

test('an address from the health check shows the products that it counted', async () => {
  const { open } = await openWorkbench();
  const page = await open(library);
  // Each product lacks one thing: H-1 the customs code, H-2 the volume, where 0 counts as missing,
  // and H-3 the cost. So each filter has exactly one to find.
  const complete = { hsCode: '9617', cartonQty: 1, cartonWeight: 1, cbm: 1, exwPrice: 1 };
  await addProduct(page, { ...complete, model: 'H-1', hsCode: '', category: '杯' });
  await addProduct(page, { ...complete, model: 'H-2', cbm: 0 });
  await addProduct(page, { ...complete, model: 'H-3', exwPrice: null });
  const shown = page.getByRole('region', { name: '产品库' }).getByText(/^H-\d$/);

  for (const [filter, model] of Object.entries({ hs: 'H-1', dimensions: 'H-2', cost: 'H-3' })) {
    // Everything from the question mark on is replaced, so the filter of the round before is gone.
    // The search for h- fits all three models when case is ignored, which leaves the narrowing to
    // the health filter.
    await page.goto(page.url().replace(/\?.*/, `${library}&health=${filter}`));
    await page.getByRole('textbox', { name: '搜索产品' }).fill('h-');
    await expect.poll(() => shown.allTextContents()).toEqual([model]);
    await page.getByText('1 款').waitFor();
  }
  await page.getByRole('button', { name: '清除筛选' }).click();
  await expect.poll(() => shown.count()).toBe(3);
  expect(page.url()).not.toContain('health');
  await page.getByRole('combobox', { name: '分类' }).selectOption('杯');
  await expect.poll(() => shown.allTextContents()).toEqual(['H-1']);
});

test('each section of the business settings is checked and saved on its own', async () => {
  const { open } = await openWorkbench();
  const page = await open('?view=profile#business-pricing');
  // 12 is above the target in force, so the floor breaks the order of the three. It stays typed in
  // this page to the end, while the identity is saved without it.
  await field(page, '底线').fill('12');
  await page.getByRole('button', { name: '保存业务报价参数' }).click();
  await page.getByText('请检查当前分区：利润档位须满足：底线 ≤ 目标 ≤ 挂牌').waitFor();
  // Together with :focus the locator matches only while the field has the cursor, so waiting for
  // it checks where the page leads the user.
  await field(page, '底线').and(page.locator(':focus')).waitFor();
  await field(page, '禁答项（每行一条）').fill(`保证最低价\n${'长'.repeat(501)}`);
  await page.getByRole('button', { name: '保存红线与隐私' }).click();
  await field(page, '禁答项（每行一条）').and(page.locator(':focus')).waitFor();

  await field(page, '公司名').fill('宁波衡屿');
  await field(page, '产品官网').fill('hengyu.example');
  await page.getByRole('button', { name: '保存身份' }).click();
  await field(page, '产品官网').and(page.locator(':focus')).waitFor();
  await field(page, '产品官网').fill('https://hengyu.example');
  await page.getByRole('button', { name: '保存身份' }).click();
  await page.getByText('已保存提交时的身份资料').waitFor();
  expect(await field(page, '底线').inputValue()).toBe('12');

  const later = await open('?view=profile');
  await expect.poll(() => field(later, '公司名').inputValue()).toBe('宁波衡屿');
  // A fresh page reads what is stored: the company name got there with its section, the refused
  // floor of 12 did not, and 4 is still in force.
  expect(await field(later, '底线').inputValue()).toBe('4');
});

test('a new product earns as the defaults say, and is priced in the currency of its costs', async () => {
  const { open } = await openWorkbench();
  const page = await open(library);
  const questions: string[] = [];
  page.on('dialog', (dialog) => {
    questions.push(dialog.message());
    return dialog.dismiss();
  });
  await page.getByRole('button', { name: '报价默认' }).click();
  await page.getByLabel('默认利润模式').selectOption('售价毛利');
  await page.keyboard.press('Escape');
  await expect.poll(() => questions.length).toBe(1);
  await page.getByRole('button', { name: '保存默认设置' }).click();
  await page.getByText('已保存提交时的默认设置').waitFor();
  await page.keyboard.press('Escape');

  await page.getByRole('button', { name: '手动填写' }).click();
  for (const [name, value] of Object.entries({ 型号: 'D-1', 品名: '杯', 含税成本: '3' })) {
    await field(page, name).fill(value);
  }
  const tab = (name: string) => page.getByRole('tab', { name }).click();
  await tab('报价预览');
  await field(page, '数量').fill('50');
  await page.getByText('按数量生成阶梯').click();
  // 60 is typed over the tier's own quantity. Emptying 数量 makes the calculation fail, yet must not
  // make the tiers anew.
  await field(page, '第 1 档数量').fill('60');
  // What was typed for the tiers outlives a quantity that is being typed anew.
  await field(page, '数量').fill('');
  await page.getByText('核算失败：数量').waitFor();
  expect(await field(page, '第 1 档数量').inputValue()).toBe('60');

  await tab('基础资料');
  await page.getByText('高级核算参数').click();
  await expect.poll(() => page.getByLabel('历史产品利润模式').inputValue()).toBe('margin');
  await page.getByLabel('成本币种').selectOption('USD');
  await tab('报价预览');
  expect(await page.getByLabel('报价币种').inputValue()).toBe('USD');
});

test('a cost or fee on the product that no price rests on is marked as such', async () => {
  const { open } = await openWorkbench();
  const page = await open(library);
  await api(page, 'GET', 'fee-templates');
  const qtyTiers = [{ minQty: 1, maxQty: 500, basePrice: 20 }];
  // At quantities of 1 to 500 the tier's 20 is the cost, so the 60 on the product is without
  // effect there, as the cost sheet below shows. The freight of 300 is not part of the price
  // either, and each gets its note.
  await addProduct(page, { model: 'T-1', exwPrice: 60, qtyTiers, inlandFreight: 300 });
  await page.reload();
  await row(page, 'T-1').click();
  await page.getByText('1 档成本阶梯生效').waitFor();
  await page.getByText('产品上的按票费用不计入报价').waitFor();
  await page.getByRole('tab', { name: '成本核算' }).click();
  await page.getByRole('row', { name: '含税出厂价 20.0000 成本阶梯' }).waitFor();
  await page.getByRole('tab', { name: '基础资料' }).click();
  await page.getByRole('button', { name: '知道了' }).click();
  await expect.poll(() => page.getByText('产品上的按票费用不计入报价').count()).toBe(0);
});

test('a product with sale tiers changes its currency once these are deleted', async () => {
  const { open } = await openWorkbench();
  const page = await open(library);
  const qtyTiers = [{ minQty: 1, maxQty: null, basePrice: 26 }];
  const packing = { cartonQty: 24, cbm: 0.05, cartonWeight: 12 };
  const { id } = await addProduct(page, { ...packing, model: 'S-1', exwPrice: 26.5, qtyTiers });
  const request = { qty: 100, currency: 'CNY', deliveryPlace: 'factory' };
  const bands = [200, 500, 1000].map((qty) => ({ qty, marginPercent: 20 }));
  await ask(page, 'POST', `/${id}/quantity-tiers/save`, { request, bands });
  await page.reload();
  await row(page, 'S-1').click();
  await page.getByText('1 档成本阶梯生效：阶梯内的数量不按此成本报价；删除销售阶梯后可修改').waitFor();
  await page.getByText('高级核算参数').click();
  await page.getByLabel('成本币种').selectOption('USD');
  // The change of currency is refused as long as sale tiers exist. USD stays chosen in the form,
  // so after their deletion the same save goes through; the cost tiers are kept as they were.
  await save(page);
  const refusal = page.getByText('请先在“阶梯价”中删除销售阶梯');
  await refusal.waitFor();
  await page.getByText('阶梯价', { exact: true }).click();
  await page.getByRole('button', { name: '删除销售阶梯' }).click();
  await page.getByRole('dialog').getByRole('button', { name: '删除销售阶梯' }).click();
  await refusal.waitFor({ state: 'detached' });
  await save(page);
  await saved(page).waitFor();
  expect(await ask<Product[]>(page, 'GET', '')).toContainEqual(
    expect.objectContaining({ id, costCurrency: 'USD', qtyTiers }),
  );
});
