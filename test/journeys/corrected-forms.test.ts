import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import type { Product } from '../../shared/products/product.ts';
import { api, ask, loseAnswer, press } from '../builders/page-steps.ts';
import { openWorkbench } from '../builders/workbench.ts';

// A form is saved, its answer gets lost on the way back, and the user corrects something before they save again.

const lostWords = /未能确认操作结果/;

async function saveCorrected(page: Page, button: string, address: string, correct: () => Promise<unknown>) {
  await loseAnswer(page, address);
  await press(page, button);
  await page.getByText(lostWords).last().waitFor();
  await correct();
  await press(page, button);
}

test('a product, an entry and sea rates are there once, as they were corrected', async () => {
  const { open } = await openWorkbench();
  const page = await open('?view=quotes&tab=products');
  await press(page, '手动填写');
  await page.getByLabel('型号').fill('HT-90');
  await page.getByLabel('品名').fill('保温瓶');
  await page.getByLabel('含税成本').fill('265');
  await saveCorrected(page, '保存产品', '**/products', async () => {
    await page.getByLabel('含税成本').fill('26.5');
    // Another window has found it by then, and filled in something else.
    const [{ id, createdAt, updatedAt, ...made } = {} as Product] = await api<Product[]>(
      page,
      'GET',
      'products',
    );
    await api(page, 'PUT', `products/${id}`, { ...made, moq: '500' });
  });
  await page.getByText('已保存').waitFor();
  expect(await api(page, 'GET', 'products')).toMatchObject([{ model: 'HT-90', exwPrice: 26.5, moq: '500' }]);

  await page.goto(page.url().replace(/\?.*/, '?view=knowledge'));
  await press(page, '新增词条');
  const entry = page.getByRole('dialog', { name: '新增词条' });
  for (const field of ['中文名', '一句话', '详细说明']) await entry.getByLabel(field).fill('说明');
  const term = entry.getByLabel('英文 / 缩写');
  await term.fill('ZQX');
  await saveCorrected(page, '保存', '**/knowledge', () => term.fill('ZQY'));
  await entry.waitFor({ state: 'detached' });
  const entries = await ask<{ data: object }[]>(page, 'GET', 'knowledge');
  expect(entries.filter(({ data }) => /ZQ[XY]/.test(JSON.stringify(data)))).toHaveLength(1);
  expect(JSON.stringify(entries)).toContain('ZQY');

  await page.goto(page.url().replace(/\?.*/, '?view=profile#ocean'));
  await press(page, '新增航线');
  const rate = page.getByRole('row').filter({ hasText: '待保存' });
  await rate.getByLabel('起运港').fill('Ningbo');
  await rate.getByLabel('目的港').fill('Santos');
  await rate.getByLabel('价格').fill('300');
  await saveCorrected(page, '保存航线', '**/lane-rates', () => rate.getByLabel('价格').fill('3000'));
  await page.getByText('已保存提交时的海运运价').waitFor();
  const rates = async () => {
    const lanes = await api<{ destinationPort: string; rate: number }[]>(page, 'GET', 'lane-rates');
    return lanes.map((lane) => `${lane.destinationPort} ${lane.rate}`).toSorted();
  };
  expect(await rates()).toEqual(['Santos 3000']);

  await page.getByText('粘贴货代运价表').click();
  const list = page.getByRole('textbox', { name: '货代运价表' });
  await list.fill('Ningbo → Callao | 40HQ | USD 2000\nNingbo → Lima | 40HQ | USD 210');
  await press(page, '解析预览');
  await saveCorrected(page, '确认导入 2 条', '**/lane-rates/import', async () => {
    await list.fill('Ningbo → Callao | 40HQ | USD 2000\nNingbo → Lima | 40HQ | USD 2100');
    await press(page, '解析预览');
  });
  await page.getByText('已导入 2 条海运运价').waitFor();
  expect(await rates()).toEqual(['Callao 2000', 'Lima 2100', 'Santos 3000']);
});

test('so are a task, a call and a deal, of which the history tells the correction', async () => {
  const { open } = await openWorkbench();
  const page = await open();
  await page.getByRole('button', { name: 'Carmen Ruiz', exact: true }).click();
  await page.getByRole('tab', { name: '待办' }).click();
  const task = page.getByLabel('新增客户待办');
  await task.fill('问眼色');
  await saveCorrected(page, '添加待办', '**/client-tasks', () => task.fill('问颜色'));
  await expect.poll(() => task.inputValue()).toBe('');
  await page.getByLabel('完成待办 问颜色').waitFor();
  await page.getByText('1/5').waitFor();
  // Another task, for a user who has seen the first one in the list.
  await task.fill('寄样品');
  await saveCorrected(page, '添加待办', '**/client-tasks', () => task.fill('报价格'));
  await page.getByText('3/5').waitFor();

  await page.goto(page.url().replace(/\?.*/, '?view=contacts'));
  await press(page, '管理 Carmen Ruiz');
  await page.getByRole('menuitem', { name: '查看客户档案' }).click();
  const drawer = page.getByRole('dialog', { name: 'Carmen Ruiz' });
  await drawer.getByRole('button', { name: '补录跟进' }).click();
  const result = page.getByLabel('跟进结果');
  await result.fill('下周确认洋品');
  await saveCorrected(page, '保存跟进', '**/followup-events', () => result.fill('下周确认样品'));
  await result.waitFor({ state: 'detached' });
  await drawer.getByText('下周确认样品').first().waitFor();
  expect(await drawer.getByText('下周确认洋品').count()).toBe(0);

  const sales = drawer.getByRole('region', { name: '销售记录' });
  await sales.getByRole('button', { name: '新增记录' }).click();
  await page.getByLabel('记录类型').selectOption('outcome');
  const amount = page.getByLabel('金额（未知留空）');
  await amount.fill('136500');
  await page.getByLabel('币种').selectOption('USD');
  await saveCorrected(page, '保存记录', '**/sales', () => amount.fill('13650'));
  await sales.getByText('销售记录已保存').waitFor();
  const bought = drawer.getByRole('heading', { name: '累计成交' }).locator('..');
  await bought.getByText('USD 13,650.00 · 1 笔').or(bought.getByText('USD 13,650')).first().waitFor();
  await sales.getByRole('button', { name: '更正 / 撤销' }).click();
  await amount.fill('1365');
  await page.getByLabel('修改原因').fill('少写了');
  await saveCorrected(page, '保存记录', '**/revisions', () => amount.fill('13600'));
  await bought.getByText('USD 13,600').first().waitFor();
});

test('an account that was misnamed gives way to the right one', async () => {
  const { open, runtime } = await openWorkbench();
  const page = await open('?view=accounts#more-accounts');
  await page.getByText('账号维护').click();
  await page.getByRole('region', { name: 'Quorvel账号' }).getByRole('button', { name: '添加账号' }).click();
  await page.getByLabel('通道').selectOption('Meta Cloud API 官方通道');
  const name = page.getByLabel('账号名称');
  await name.fill('官方客户');
  await saveCorrected(page, '创建账号', '**/accounts', () => name.fill('官方客服'));
  await name.waitFor({ state: 'detached' });
  const accounts = await runtime.repository.accountsOfAllOwners();
  const official = accounts.filter(({ provider }) => provider === 'meta');
  expect(official).toMatchObject([{ name: '官方客服' }]);
});
