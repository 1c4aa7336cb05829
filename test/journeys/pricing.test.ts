import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import { dateAfter } from '../../shared/calendar-day.ts';
import { emptyProduct } from '../../shared/products/product.ts';
import { accessibilityFaults } from '../builders/accessibility.ts';
import { openWorkbench } from '../builders/workbench.ts';

const field = (page: Page, name: string) => page.getByRole('textbox', { name, exact: true });
const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click();

test('a forwarder’s list is looked at before it is kept, and a rate without a price is refused', async () => {
  const { open } = await openWorkbench();
  const page = await open('?view=profile#ocean');
  const list = field(page, '货代运价表');
  await page.getByText('粘贴货代运价表').click();
  await list.fill('航线\t柜型\t价格\n深圳 → Hamburg\t40HQ\tUSD 3,000\n宁波 → 汉堡\tLCL\t45,50');
  await press(page, '解析预览');
  await page.getByText('第 3 行：价格无法识别').waitFor();
  expect(await page.getByRole('button', { name: '确认导入 1 条' }).isDisabled()).toBe(true);
  await list.fill('深圳 → Hamburg\t40HQ\tUSD 3,000');
  await press(page, '解析预览');
  await press(page, '确认导入 1 条');
  const row = page.getByRole('row', { name: '深圳 → Hamburg' });
  await row.getByText('3,000.00 USD/柜').waitFor();
  expect(await list.inputValue()).toBe('');

  await row.getByRole('button', { name: '编辑' }).click();
  await field(page, '价格').fill('');
  await press(page, '保存航线');
  await page.getByRole('alert').filter({ hasText: '请填写价格' }).waitFor();
  await page.getByLabel('柜型').selectOption('LCL');
  await field(page, '价格').fill('0');
  await press(page, '保存航线');
  await row.getByText('0.00 USD/RT').waitFor();

  await row.getByRole('button', { name: '删除' }).click();
  await row.getByRole('button', { name: '确认删除' }).click();
  await page.getByText('尚无海运运价').waitFor();
});

test('a list that is taken over a week after the settings were opened is valid from that day on', async () => {
  const { open } = await openWorkbench();
  const page = await open('?view=profile#ocean', (fresh) => fresh.clock.install());
  await page.getByText('粘贴货代运价表').click();
  const day = page.getByLabel('生效日期').last();
  const opened = await day.inputValue();
  await field(page, '货代运价表').fill('深圳 → Hamburg\t40HQ\tUSD 3,000');
  await press(page, '解析预览');
  await page.getByText(`${opened} 至`).waitFor();
  await press(page, '新增航线');
  await page.clock.fastForward(8 * 86_400_000);
  await page.getByText(`${dateAfter(opened, 8)} 至 ${dateAfter(opened, 15)}`).waitFor();
  for (const field of [day, page.getByLabel('生效日期').first()]) {
    expect(await field.inputValue()).toBe(dateAfter(opened, 8));
  }
});

test('a fee that is not known stays apart from one that is not charged, and half a truck is no rate', async () => {
  const { open } = await openWorkbench();
  const page = await open('?view=profile#fees');
  const rule = page.getByText('留空为未配置，填 0 表示明确不收取');
  await expect.poll(() => rule.evaluate((text) => text.getBoundingClientRect().top)).toBeGreaterThan(0);
  await field(page, '目的港费用金额').fill('300');
  await field(page, '末端配送金额').fill('0');
  await press(page, '保存费用模板');
  await page.getByText('已保存提交时的费用模板').waitFor();

  const save = page.getByRole('button', { name: '保存运费配置' });
  const fill = async (amounts: Record<string, string>) => {
    for (const [name, amount] of Object.entries(amounts)) await field(page, name).fill(amount);
  };
  await fill({ '4.2m 起步价 / 元': '300', '4.2m 元 / 公里': '4.5', '4.2m 载重 / kg': '2000' });
  for (const band of ['≤300km', '≤800km', '>800km']) {
    await fill({ [`${band} 元 / CBM`]: '90', [`${band} 元 / kg`]: '0.5', [`${band} 最低一票 / 元`]: '80' });
  }
  await page.getByText('尚未填写：4.2m 的容积').waitFor();
  expect(await save.isDisabled()).toBe(true);
  await fill({ '4.2m 容积 / CBM': '14' });
  await save.click();
  await page.getByText('已保存提交时的运费配置').waitFor();

  const later = await open('?view=profile#fees');
  await expect.poll(() => field(later, '目的港费用金额').inputValue()).toBe('300');
  expect(await field(later, '末端配送金额').inputValue()).toBe('0');
  expect(await field(later, '起运港杂费金额').inputValue()).toBe('');
  await expect.poll(() => later.getByLabel(/^车型，/).count()).toBe(1);
});

test('a price is confirmed once its costs are known, and any change of an input withdraws it', async () => {
  const { open } = await openWorkbench();
  const page = await open('?view=quotes&tab=products');
  const product = { ...emptyProduct, model: 'P-1', name: '保温瓶', exwPrice: 26.5 };
  const packing = { cartonQty: 24, cbm: 0.05, cartonWeight: 12 };
  await page.evaluate(
    async (body) => {
      const headers = { 'content-type': 'application/json' };
      await fetch('/quendral/api/v1/workbench/products', { method: 'POST', headers, body });
    },
    JSON.stringify({ ...product, ...packing }),
  );
  await page.clock.install();
  await page.reload();
  await page.getByRole('button', { name: 'P-1' }).click();
  await page.getByRole('tab', { name: '报价预览' }).click();

  // Each cost that nobody has given leads to its field. Nothing is charged only where somebody said so.
  const confirm = page.getByRole('button', { name: '确认此价格' });
  const links = page.getByRole('button', { name: '去填写' });
  for (const [label, amount] of [
    ['报关 / 单', '0'],
    ['港杂 / 单', '300'],
    ['内陆运费 / 单', '500'],
  ] as const) {
    await links.first().click();
    await expect.poll(() => field(page, label).and(page.locator(':focus')).count()).toBe(1);
    expect(await confirm.isDisabled()).toBe(true);
    await page.keyboard.insertText(amount);
    await expect.poll(() => page.getByText('正在核算…').count()).toBe(0);
  }
  expect(await accessibilityFaults(page, 'main')).toEqual([]);
  await confirm.click();
  await page.getByText('已确认 100 件 · CNY').waitFor();

  // However many keys are pressed, the server is asked once they rest; the price is withdrawn with the first.
  const asked: string[] = [];
  page.on('request', (request) => {
    if (request.url().endsWith('/quote-preview')) asked.push(request.postData() ?? '');
  });
  await page.clock.pauseAt(Date.now() + 300_000);
  await field(page, '数量').focus();
  await page.keyboard.type('0');
  expect(await page.getByText('已确认').count()).toBe(0);
  await page.keyboard.type('55');
  expect(asked).toEqual([]);
  await page.clock.resume();
  // 500 yuan brought 100 pieces to the port.
  await page.getByText('数量已变，原来填写的内陆运费（500）未计入本次核算').waitFor();
  await page.getByRole('button', { name: '仍按原值计入' }).click();
  await page.getByText('核算条件或单价已变更，请重新确认价格').waitFor();
  const requests = asked.map((body) => JSON.parse(body).request);
  expect(requests.every(({ qty }) => qty === 100_055)).toBe(true);
  expect(requests.at(-1)).toMatchObject({ inlandPerOrder: 500 });
  // Nobody tells an open page that a night has passed, and with it the day of an exchange rate.
  await page.clock.fastForward('12:00:00');
  await expect.poll(() => asked.length).toBeGreaterThan(requests.length);

  await field(page, '本次报价单价').fill('1');
  await page.getByText('当前价格低于保本价，将产生亏损。').waitFor();
  // A figure of one currency is no price in another, least of all while nobody knows the rate between them.
  await page.getByLabel('报价币种').selectOption('USD');
  await page.getByText('核算未完成，下方为上次结果').waitFor();
  expect(await field(page, '本次报价单价').inputValue()).toBe('');
  await page.getByText('请填写有效的本次报价单价').waitFor();
  await field(page, '自定义毛利率').fill('120');
  await page.getByText('自定义毛利率：不能大于 99.99').waitFor();
  // The server has nothing to work out before that is put right.
  expect(await page.getByRole('button', { name: '重试核算' }).count()).toBe(0);
  expect(await confirm.isDisabled()).toBe(true);
});
