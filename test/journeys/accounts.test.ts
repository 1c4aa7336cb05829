import { expect, onTestFinished, test } from 'vitest';
import type { MetaConfiguration } from '../../shared/accounts/channel-access.ts';
import { accessibilityFaults } from '../builders/accessibility.ts';
import { ask } from '../builders/page-steps.ts';
import { openWorkbench } from '../builders/workbench.ts';
import { trustStandIns } from '../stand-ins/certificate.ts';
import { GraphApi } from '../stand-ins/graph-api.ts';
import { startHttpProxy } from '../stand-ins/proxies.ts';

test('an account goes only as counted and confirmed, and a removal whose answer was lost happens once', async () => {
  const workbench = await openWorkbench();
  const page = await workbench.open('?view=accounts');
  await page.getByRole('button', { name: '更多：拉美业务' }).click();
  await page.getByRole('menuitem', { name: '管理 / 删除账号' }).click();
  await page.getByRole('button', { name: '删除本机账号' }).click();
  expect(await page.getByRole('dialog').getByRole('definition').allTextContents()).toEqual([
    '1',
    '1',
    '1',
    '0',
    '1',
    '0',
    '0',
    '0',
    '0',
    '0',
  ]);
  expect(await accessibilityFaults(page, '[role=dialog]')).toEqual([]);

  const remove = page.getByRole('button', { name: '删除本机账号' });
  await page.getByLabel('我已了解删除范围').check();
  await page.getByLabel('同时删除这些路由规则').check();
  await page.getByLabel('输入完整手机号').fill('+52 55 5555 014');
  expect(await remove.isDisabled()).toBe(true);
  await page.getByLabel('输入完整手机号').fill('52 (55) 5555-0142');
  await remove.click();

  const requests: (string | null)[] = [];
  await page.route(/\/delete-local$/, async (route) => {
    requests.push(route.request().postData());
    if (requests.length === 2) await route.fetch();
    return route.abort();
  });
  await page.getByRole('button', { name: '确认删除此账号' }).click();
  await page.getByText('操作结果尚未确认').waitFor();
  await page.getByRole('button', { name: '取消' }).click();
  await page.getByRole('dialog', { name: '删除结果尚未确认' }).getByRole('button', { name: '取消' }).click();
  await page.getByRole('button', { name: '重试并核查删除结果' }).click();
  // The second answer is lost as well, but not the news that the account is gone.
  await page.getByText('账号“拉美业务”及其本机记录已删除。').waitFor();
  const accounts = await workbench.runtime.repository.accountsOfAllOwners();
  expect(accounts.map(({ name }) => name)).not.toContain('拉美业务');
  await page.getByRole('heading', { name: '拉美业务' }).waitFor({ state: 'detached' });
  expect(requests).toEqual([requests[0], requests[0]]);
});

test('an official number is brought online through its Meta app', async () => {
  const { open, runtime } = await openWorkbench();
  trustStandIns();
  const graph = new GraphApi({ isSecure: true });
  const proxy = await startHttpProxy({ port: await graph.listen() });
  onTestFinished(() => graph.close());
  await runtime.network.save('u_admin', proxy.url, 'manual');

  const page = await open('?view=accounts#more-accounts');
  await page.getByText('账号维护').click();
  await page.getByRole('region', { name: 'Quorvel账号' }).getByRole('button', { name: '添加账号' }).click();
  await page.getByLabel('通道').selectOption('Meta Cloud API 官方通道');
  await page.getByLabel('账号名称').fill('官方客服');
  await page.getByLabel('线索类型').fill('批发， 经销商,,样品');
  await page.getByRole('button', { name: '创建账号' }).click();

  const apps = page.getByRole('form', { name: '保存 Meta App' });
  await apps.getByLabel('配置名称').fill('正式环境');
  await apps.getByLabel('App ID').fill('1234567890');
  await apps.getByLabel('App Secret').fill('too few');
  await apps.getByLabel('Webhook Verify Token').fill('the token that we chose');
  await apps.getByRole('button', { name: '保存 Meta App' }).click();
  await apps.getByText('至少 8 个字符').waitFor();
  await apps.getByLabel('App Secret').fill(graph.appSecret);
  await apps.getByRole('button', { name: '保存 Meta App' }).click();
  await page.getByText('已保存，密钥仅保留脱敏结果。').waitFor();

  const number = page.getByRole('form', { name: 'Meta 账号配置表单' });
  await number.getByLabel('WABA ID').fill(graph.wabaId);
  await number.getByLabel('Phone Number ID').fill(graph.phoneNumberId);
  await number.getByLabel('Graph API 版本').fill('v23.0');
  await number.getByLabel('System User Access Token').fill(graph.accessToken);
  await number.getByRole('button', { name: '保存配置' }).click();
  await page.getByText('Meta 账号配置已加密保存').waitFor();
  await page.getByRole('button', { name: '验证并恢复连接' }).click();
  await page.getByText('官方账号“官方客服”验证通过并已连接。').waitFor();
  await page.getByText(graph.number.verified_name).waitFor();
  expect(await accessibilityFaults(page, 'main')).toEqual([]);

  // A message from Meta while someone types takes nothing away.
  const token = number.getByLabel('System User Access Token');
  await token.fill('another token');
  const findAccount = async () =>
    (await runtime.repository.accountsOfAllOwners()).find(({ provider }) => provider === 'meta');
  await runtime.repository.touchMetaWebhook((await findAccount())?.id ?? '');
  await page.getByRole('button', { name: '刷新配置' }).click();
  await page.locator('#channels').getByText('暂无', { exact: true }).waitFor({ state: 'detached' });
  expect(await token.inputValue()).toBe('another token');

  // A connected number stops while it is configured anew, so that is asked first.
  page.once('dialog', (question) => question.dismiss());
  await number.getByRole('button', { name: '保存配置' }).click();
  expect(await findAccount()).toMatchObject({ status: 'connected', leadTypes: ['批发', '经销商', '样品'] });

  // Nor does another window that saves.
  const [stored] = await ask<MetaConfiguration[]>(page, 'GET', 'meta/configurations');
  const { appConfigId, wabaId, phoneNumberId } = stored as MetaConfiguration;
  const saved = { appConfigId, wabaId, phoneNumberId, graphApiVersion: 'v24.0' };
  await ask(page, 'PUT', `accounts/${stored?.accountId}/meta`, { ...saved, accessToken: graph.accessToken });
  await page.getByRole('button', { name: '刷新配置' }).click();
  await expect.poll(() => number.getByLabel('Graph API 版本').inputValue()).toBe('v24.0');
  expect(await token.inputValue()).toBe('another token');
});
