/*
 * Drives the settings page in browser windows and compares what it shows with what the settings
 * API returns. Each test opens a workbench of its own through `openWorkbench`, and short locator
 * helpers find the fields by their visible labels. `stored` reads the settings through the API, so
 * those checks don't depend on what a form still shows.
 */
import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import type { WorkbenchSettings } from '../../shared/settings/workbench-settings.ts';
import { api, press } from '../builders/page-steps.ts';
import { openWorkbench } from '../builders/workbench.ts';

const profile = '?view=profile';
const prohibited = (page: Page) => page.getByLabel('禁答项（每行一条）');
const company = (page: Page) => page.getByLabel('公司名');
const stored = (page: Page) => api<WorkbenchSettings>(page, 'GET', 'settings');

test('of two windows on the settings each saves what was changed there, and no more', async () => {
  const { open } = await openWorkbench();
  const [first, second] = [await open(profile), await open(profile)];
  // Both forms have to be loaded before either saves. Otherwise the second would already start
  // from the first one's changes, and nothing would have to be merged.
  for (const page of [first, second]) await prohibited(page).waitFor();

  await prohibited(first).fill('不谈返点');
  await press(first, '保存红线与隐私');
  await first.getByText('已保存提交时的红线与隐私').waitFor();
  await second.getByLabel('客户联系方式').uncheck();
  await prohibited(second).fill('不报底价');
  await press(second, '保存红线与隐私');
  await second.getByText('已保存提交时的红线与隐私').waitFor();
  expect(await prohibited(second).inputValue()).toBe('不谈返点\n不报底价');
  expect((await stored(first)).privacy).toMatchObject({
    prohibited: ['不谈返点', '不报底价'],
    excludeContactDetails: false,
  });

  // Both changed the same: the later one is told, and decides.
  await company(first).fill('Nordkante');
  await press(first, '保存身份');
  await first.getByText('已保存提交时的身份资料').waitFor();
  await company(second).fill('Südkante');
  await press(second, '保存身份');
  await second.getByText('设置已在另一处修改').waitFor();
  expect((await stored(first)).identity.company).toBe('Nordkante');
  // The refused save left Nordkante in place. Pressing the same button again, now after the
  // notice, overwrites it.
  await press(second, '保存身份');
  await second.getByText('已保存提交时的身份资料').waitFor();
  expect((await stored(first)).identity.company).toBe('Südkante');
});

test('what was given up in the settings is gone on return', async () => {
  const { open } = await openWorkbench();
  const page = await open(profile);
  const before = await company(page).inputValue();
  await company(page).fill('只是试试');
  // Listen before the press: leaving with an unsaved name opens the dialog, and Playwright
  // dismisses a dialog that nobody listens for.
  page.once('dialog', (dialog) => dialog.accept());
  await press(page, '会话');
  await press(page, '设置');
  await expect.poll(() => company(page).inputValue()).toBe(before);
});

test('the next factory takes over from the default one that is deleted', async () => {
  const { open } = await openWorkbench();
  const page = await open(profile);
  for (const [place, name] of [
    [1, '旧厂'],
    [2, '新厂'],
  ]) {
    await press(page, '添加工厂 / 发货地');
    await page.getByLabel(`名称，第 ${place} 处`).fill(String(name));
    await page.getByLabel(`地址，第 ${place} 处`).fill('永康');
  }
  // The first button belongs to 旧厂, the entry added first. 新厂 must then come back with `isDefault`
  // set, though nobody chose it.
  await page.getByRole('button', { name: '删除', exact: true }).first().click();
  await press(page, '保存业务报价参数');
  await expect
    .poll(async () => (await stored(page)).business.origins)
    .toEqual([{ name: '新厂', address: '永康', isDefault: true }]);
});
