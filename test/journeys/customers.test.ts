import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import { accessibilityFaults } from '../builders/accessibility.ts';
import { loseAnswer, slowDown } from '../builders/page-steps.ts';
import { openWorkbench } from '../builders/workbench.ts';

async function openCustomer(name = 'Carmen Ruiz') {
  const { open } = await openWorkbench();
  const page = await open('?view=contacts');
  await page.getByRole('button', { name: `管理 ${name}` }).click();
  await page.getByRole('menuitem', { name: '查看客户档案' }).click();
  const drawer = page.getByRole('dialog', { name });
  await drawer.getByText('该客户在 1 个账号下有过对话').waitFor();
  return { page, drawer };
}

test('a deal is noted once though the first answer was lost, then corrected, withdrawn and restored', async () => {
  const { page, drawer } = await openCustomer();
  const sales = drawer.getByRole('region', { name: '销售记录' });
  const bought = drawer.getByRole('heading', { name: '累计成交' }).locator('..');
  await sales.getByText('尚未记录反馈或成交结果。').waitFor();

  await sales.getByRole('button', { name: '新增记录' }).click();
  await page.getByLabel('记录类型').selectOption('outcome');
  await page.getByLabel('金额（未知留空）').fill('13650.005');
  await page.getByLabel('币种').selectOption('USD');
  await page.getByLabel('说明').fill('首单，台账 https://example.com/ledger');
  await page.getByRole('button', { name: '保存记录' }).click();
  await page.getByText('金额须为最多12位整数、2位小数的非负十进制字符串').waitFor();
  expect(await accessibilityFaults(page, '[role=dialog]')).toEqual([]);

  await page.getByLabel('金额（未知留空）').fill('13,650.50');
  await loseAnswer(page, '**/sales');
  await page.getByRole('button', { name: '保存记录' }).click();
  await page.getByText('连接中断，未能确认操作结果').waitFor();
  await page.getByRole('button', { name: '保存记录' }).click();
  await sales.getByText('销售记录已保存').waitFor();
  await bought.getByText('USD 13,650.50').waitFor();
  await sales.getByRole('link', { name: '打开外部记录：https://example.com/ledger' }).waitFor();

  const revise = async (button: string, reason: string, action?: string) => {
    await sales.getByRole('button', { name: button }).click();
    if (action) await page.getByLabel('操作').selectOption(action);
    await page.getByLabel('修改原因').fill(reason);
    await page.getByRole('button', { name: action ? '确认撤销' : '保存记录' }).click();
  };
  await revise('更正 / 撤销', '记错了客户', 'retract');
  await sales.getByText('人工确认成交 · 已撤销').waitFor();
  await bought.getByText('未记录').waitFor();
  await revise('更正并恢复', '没有记错');
  await bought.getByText('USD 13,650.50').waitFor();
  await sales.getByText('逐版历史（3）').click();
  await sales.getByText('原因：记错了客户').waitFor();
  await sales.getByText('USD 13,650.50 · 首单').first().waitFor();
  expect(await accessibilityFaults(page, '[role=dialog]')).toEqual([]);

  await drawer.getByRole('button', { name: '打开会话' }).click();
  await page.getByRole('tab', { name: '报价' }).click();
  await page.getByText('USD 13,650.50（1 笔）').waitFor();
});

test('the list of deals tells what became of a save that failed, here and in another window', async () => {
  const { page, drawer } = await openCustomer('Oliver Bennett');
  const sales = drawer.getByRole('region', { name: '销售记录' });
  const save = (window: Page) => window.getByRole('button', { name: '保存记录' }).click();
  const cancel = () => page.getByRole('button', { name: '取消', exact: true }).click();
  await sales.getByRole('button', { name: '新增记录' }).click();
  await page.getByLabel('说明').fill('首单');
  await loseAnswer(page, '**/sales');
  await save(page);
  await page.getByText('如记录已更新，请取消并刷新').waitFor();
  await cancel();
  await sales.getByText('首单').first().waitFor();

  const correct = async (window: Page, note: string) => {
    await window.getByRole('button', { name: '更正 / 撤销' }).click();
    await window.getByLabel('说明').fill(note);
    await window.getByLabel('修改原因').fill('核对过');
    await save(window);
  };
  const elsewhere = await openCustomer('Oliver Bennett');
  await correct(elsewhere.page, '首单，含运费');
  await elsewhere.drawer.getByText('销售记录已保存').waitFor();
  await correct(page, '首单，付了定金');
  await page.getByText('记录已更新，请刷新后再修改').waitFor();
  await cancel();
  await sales.getByText('首单，含运费').first().waitFor();
  // The list has it by the time that something else can be corrected.
  await slowDown(page, '**/sales');
  await correct(page, '首单，付了定金');
  await sales.getByText('销售记录已保存').waitFor();
  expect(await sales.getByText('首单，付了定金').count()).toBeGreaterThan(0);
});

test('what a customer wants is taken from a message, and replaces what was confirmed only on purpose', async () => {
  const { page, drawer } = await openCustomer();
  await drawer.getByText('客户需求').click();
  await drawer.getByLabel('需求字段', { exact: true }).selectOption('quantity');
  await drawer.getByLabel('需求字段值').fill('500');
  await drawer.getByRole('button', { name: '人工确认字段' }).click();
  await drawer.getByText('需求操作已保存').waitFor();

  await drawer.getByLabel('需求录入方式').selectOption('propose');
  await drawer.getByRole('radio').first().check();
  await drawer.getByLabel('需求字段值').fill('3,000');
  await drawer.getByRole('button', { name: '保存为待确认候选' }).click();
  const candidate = drawer.getByRole('region', { name: '数量候选' });
  await candidate.getByText('与人工确认值冲突 · 原值 500').waitFor();
  await drawer.getByText('人工确认 · 1 条候选待核对').waitFor();
  expect(await candidate.getByRole('button', { name: '确认候选' }).isDisabled()).toBe(true);
  expect(await accessibilityFaults(page, '[role=dialog]')).toEqual([]);

  await candidate.getByLabel('我已核对，允许此候选替换人工确认值').check();
  await candidate.getByRole('button', { name: '确认候选' }).click();
  await candidate.waitFor({ state: 'hidden' });
  await drawer.getByRole('definition').getByText('3,000').waitFor();

  await drawer.getByText('逐版历史（3）').last().click();
  await drawer.getByRole('button', { name: '打开来源消息' }).first().click();
  await page.getByRole('region', { name: 'Carmen Ruiz 的聊天' }).waitFor();
  await drawer.waitFor({ state: 'hidden' });
});

test('a call is noted in the one timeline of chat and records', async () => {
  const { page, drawer } = await openCustomer();
  const timeline = drawer.getByRole('region', { name: '时间线' });
  await timeline.getByText('¿Podrían compartir el precio FOB?').waitFor();

  await drawer.getByRole('button', { name: '补录跟进' }).click();
  await page.getByLabel('跟进结果').fill('下周确认样品');
  await page.getByLabel('实际发生时间').fill('2099-01-01T09:00');
  await page.getByRole('button', { name: '保存跟进' }).click();
  await page.getByText('只能记录已经发生的跟进，计划事项请记为任务').waitFor();
  await page.getByLabel('实际发生时间').fill('2026-01-05T09:00');
  await loseAnswer(page, '**/followup-events');
  await page.getByRole('button', { name: '保存跟进' }).click();
  await page.getByText('连接中断，未能确认操作结果').waitFor();
  await page.getByRole('button', { name: '保存跟进' }).click();
  await timeline.getByText('2026/1/5 09:00').waitFor();
  await timeline.getByRole('button', { name: '查看原记录' }).click();
  await page.getByRole('dialog', { name: '跟进原记录' }).getByText('下周确认样品').waitFor();
  await page.keyboard.press('Escape');

  await drawer.getByText('修改备注').click();
  await drawer.getByLabel('客户备注').fill('卡门 · 马德里');
  await drawer.getByRole('button', { name: '保存备注' }).click();
  await page.getByRole('dialog', { name: '卡门 · 马德里' }).waitFor();
  expect(await accessibilityFaults(page, '[role=dialog]')).toEqual([]);
});
