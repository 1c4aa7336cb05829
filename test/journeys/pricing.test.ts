import type { Page } from 'playwright';
import { expect, test } from 'vitest';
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

test('a fee that is not known stays apart from one that is not charged, and half a truck is no rate', async () => {
  const { open } = await openWorkbench();
  const page = await open('?view=profile#fees');
  await field(page, '出口报关金额').fill('300');
  await field(page, '装船费金额').fill('0');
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
  await expect.poll(() => field(later, '出口报关金额').inputValue()).toBe('300');
  expect(await field(later, '装船费金额').inputValue()).toBe('0');
  expect(await field(later, '起运港杂费金额').inputValue()).toBe('');
  await expect.poll(() => later.getByLabel(/^车型，/).count()).toBe(1);
});
