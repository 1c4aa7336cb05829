import { expect, test } from 'vitest';
import { accessibilityFaults } from '../builders/accessibility.ts';
import { openWorkbench } from '../builders/workbench.ts';

test('beside a chat the customer is judged, tasks are kept and products are put into the message', async () => {
  const { open } = await openWorkbench();
  const page = await open('', (fresh) => fresh.emulateMedia({ reducedMotion: 'reduce' }));
  await page.getByRole('button', { name: 'Carmen Ruiz' }).first().click();
  const panel = page.getByRole('complementary', { name: '客户档案' });
  await panel.getByText('客户分析').waitFor();
  await panel.getByRole('button', { name: '重新分析' }).waitFor();
  expect(await accessibilityFaults(page, 'aside')).toEqual([]);

  await panel
    .getByRole('button', { name: /^排除 / })
    .first()
    .click();
  await panel.getByText('已排除').waitFor();
  await panel.getByRole('button', { name: '撤销' }).click();
  await panel.getByText('已排除').waitFor({ state: 'detached' });
  await panel.getByLabel('客户分类').selectOption('opportunity');
  await panel.getByText('人工确认分类').waitFor();
  expect(await panel.getByLabel('客户分类').inputValue()).toBe('opportunity');

  await panel.getByRole('tab', { name: '待办' }).click();
  // What the analysis suggests is no promise.
  await panel.getByText('暂无待办').waitFor();
  await panel.getByLabel('新增客户待办').fill('寄样品');
  await panel.getByRole('button', { name: '添加待办' }).click();
  await panel.getByText('1/5').waitFor();
  await panel.getByRole('listitem').filter({ hasText: '寄样品' }).getByTitle('编辑到期时间').click();
  await page.getByLabel('客户提醒时间').fill('2025-03-18T09:30');
  await page.getByRole('button', { name: '保存到期时间' }).click();
  await panel.getByText('2025/3/18 09:30 已超期').waitFor();
  expect(await accessibilityFaults(page, 'aside')).toEqual([]);
  await panel.getByLabel('完成待办 寄样品').click();
  await panel.getByText('0/5').waitFor();

  await panel.getByRole('tab', { name: '时间线' }).click();
  await panel.getByText('寄样品 · 改期：业务员修改待办').waitFor();
  await panel.getByRole('button', { name: '到客户档案复核需求' }).click();
  await page.getByText('需求记录仅用于核对').waitFor();
  await page.keyboard.press('Escape');

  await panel.getByRole('tab', { name: '报价' }).click();
  await panel.getByRole('button', { name: '生成 PI' }).click();
  await panel.getByText('请先生成报价单，再转形式发票。').waitFor();
  await panel.getByRole('button', { name: '插入目录' }).click();
  await page
    .getByRole('dialog')
    .getByText(/插入选中的|暂无可推广产品/)
    .first()
    .waitFor();
  await page.keyboard.press('Escape');

  // Without room beside the chat it lies over it, and the topmost window alone answers keys.
  await page.setViewportSize({ width: 1024, height: 700 });
  await page.getByRole('button', { name: '展开客户面板' }).click();
  const drawer = page.getByRole('dialog', { name: '客户档案' });
  await drawer.getByText('销售进展').waitFor();
  expect(await accessibilityFaults(page, '[role=dialog]')).toEqual([]);
  await drawer.getByRole('tab', { name: '报价' }).click();
  await drawer.getByRole('button', { name: '设到期' }).click();
  await page.getByLabel('客户提醒时间').waitFor();
  await page.keyboard.press('Escape');
  await page.getByLabel('客户提醒时间').waitFor({ state: 'detached' });
  await drawer.waitFor();
  await drawer.getByRole('tab', { name: '待办' }).click();
  await drawer.getByLabel('新增客户待办').fill('问清包装');
  await page.keyboard.press('Escape');
  await drawer.waitFor({ state: 'detached' });
  await page.getByRole('button', { name: '展开客户面板' }).click();
  await drawer.getByRole('tab', { name: '待办' }).click();
  expect(await drawer.getByLabel('新增客户待办').inputValue()).toBe('问清包装');
});
