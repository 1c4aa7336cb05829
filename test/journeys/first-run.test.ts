import type { Page } from 'playwright';
import { afterAll, expect, onTestFinished, test } from 'vitest';
import type { WorkbenchSettings } from '../../shared/settings/workbench-settings.ts';
import { accessibilityFaults } from '../builders/accessibility.ts';
import { openWorkbench } from '../builders/workbench.ts';
import { startModelServer } from '../stand-ins/model-server.ts';
import { WhatsAppServer } from '../stand-ins/whatsapp/whatsapp-server.ts';

const models = await startModelServer();
afterAll(() => models.close());

type Workbench = Awaited<ReturnType<typeof openWorkbench>>;

/** Somebody who has linked a number, set up nothing else, and whose network leads nowhere. */
async function openAsNewcomer({ runtime, open }: Workbench): Promise<Page> {
  const { repository } = runtime;
  for (const { id } of await repository.listAiProfiles('u_admin')) {
    await repository.deleteAiProfile('u_admin', id);
  }
  for (const { id } of await repository.listAccounts('u_admin')) {
    await repository.updateAccountStatus(id, 'degraded');
  }
  const page = await open();
  await page.getByRole('button', { name: '← 返回账号列表' }).click();
  return page;
}

/** The services of the presets stand outside: what is meant for them goes to the one on this machine. */
async function answerForPresets(page: Page): Promise<void> {
  await page.route(/\/ai\/(providers\/test|setup)$/, (route) => {
    const input = route.request().postDataJSON();
    return route.continue({ postData: JSON.stringify({ ...input, baseUrl: models.url }) });
  });
  await page.evaluate(() =>
    fetch('/quendral/api/v1/ai/endpoint-access', {
      method: 'PUT',
      headers: { 'content-type': 'application/json' },
      body: '{"allowPrivateAiEndpoints":true}',
    }),
  );
}

test('a newcomer is led from a linked number to the first quotation', async () => {
  const workbench = await openWorkbench();
  const page = await openAsNewcomer(workbench);
  const guide = page.getByRole('region', { name: '首次使用引导' });
  const press = (name: string) => guide.getByRole('button', { name }).click();
  await guide.getByText('还差 3 步就能报价').waitFor();
  await press('开始配置');

  // The way out needs a proxy, and the first one is not running.
  const whatsApp = new WhatsAppServer('8613855550109');
  whatsApp.files.set('/', Buffer.from('WhatsApp Web'));
  const proxyUrl = await whatsApp.listen();
  onTestFinished(() => whatsApp.close());
  await guide.getByLabel('代理地址').fill('http://127.0.0.1:9');
  await press('测试连通性');
  await guide.getByText('代理不可用').first().waitFor();
  expect(await guide.getByRole('button', { name: '保存并下一步' }).isDisabled()).toBe(true);
  await guide.getByLabel('代理地址').fill(proxyUrl);
  await press('测试连通性');
  await press('保存并下一步');
  await guide.getByText('✓ 网络 · 已连通或已跳过').waitFor();
  expect(workbench.runtime.network.status('u_admin')).toMatchObject({ mode: 'manual' });

  await answerForPresets(page);
  models.always({ status: 401 }, { key: 'wrong' });
  await guide.getByLabel('API Key').fill('wrong');
  await press('测试连接');
  await guide.getByRole('alert').getByText('模型认证失败').waitFor();
  await guide.getByLabel('API Key').fill(' right ');
  await guide.getByLabel('模型名').fill('deepseek-chat');
  await press('测试连接');
  await guide.getByRole('alert').getByText('服务商没有这个模型').waitFor();
  await guide.getByLabel('模型名').fill(' newest-flash ');
  await press('测试连接');
  await guide.getByText('连接通过，可以设为默认模型').waitFor();
  expect(await accessibilityFaults(page)).toEqual([]);
  await press('设为默认并下一步');

  await guide.getByLabel('工厂所在省市').waitFor();
  expect(await workbench.runtime.repository.listAiProfiles('u_admin')).toMatchObject([
    { model: 'newest-flash' },
  ]);
  await guide.getByLabel('工厂所在省市').fill('浙江省 金华市');
  await guide.getByLabel('详细地址').fill('工业路 8 号');
  await guide.getByLabel('内陆运费').fill('800');
  // A look elsewhere costs nothing that was typed.
  await press('资料体检');
  await page.getByRole('heading', { name: '资料体检' }).waitFor();
  await page.goBack();
  await guide.getByLabel('港杂').fill('0');
  await press('完成');
  await press('去报价');
  await page.getByRole('dialog', { name: '报价工作台' }).waitFor();
  const origins = await page.evaluate(async () => {
    const answer = await fetch('/quendral/api/v1/workbench/settings');
    const settings = (await answer.json()) as WorkbenchSettings;
    return settings.business.origins;
  });
  expect(origins).toEqual([{ name: '工厂 / 发货地', address: '浙江省 金华市 工业路 8 号', isDefault: true }]);

  await page.reload();
  await page.getByRole('button', { name: '← 返回账号列表' }).click();
  await page.getByRole('button', { name: '使用帮助' }).click();
  expect(await guide.count()).toBe(0);
  await page.getByRole('button', { name: '打开三步配置向导' }).click();
  await press('我用不上代理');
  await guide.getByText('现在可以试着报第一个价').waitFor();
});
