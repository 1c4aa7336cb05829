import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import type { MetaApp } from '../../shared/accounts/channel-access.ts';
import type { Account } from '../../shared/types.ts';
import {
  addProduct,
  ask,
  askToSend,
  fillDocumentDefaults,
  press,
  priceProduct,
} from '../builders/page-steps.ts';
import { openWorkbench } from '../builders/workbench.ts';
import { trustStandIns } from '../stand-ins/certificate.ts';
import { GraphApi } from '../stand-ins/graph-api.ts';
import { startHttpProxy } from '../stand-ins/proxies.ts';

const userId = 'ES.13491208655302741918';

test('who hides their number is read, answered and quoted to, and tells it when they like', async () => {
  const { open, runtime } = await openWorkbench();
  trustStandIns();
  const graph = new GraphApi({ isSecure: true });
  const proxy = await startHttpProxy({ port: await graph.listen() });
  onTestFinished(() => graph.close());
  await runtime.network.save('u_admin', proxy.url, 'manual');
  const page = await open();
  await fillDocumentDefaults(page);
  await addProduct(page, 'H-1');

  const account = await ask<Account>(page, 'POST', 'accounts', { name: '官方客服', provider: 'meta' });
  const { appSecret, wabaId, phoneNumberId, accessToken } = graph;
  const given = { name: 'App', appId: '1234567890', appSecret, verifyToken: 'the token that we chose' };
  const app = await ask<MetaApp>(page, 'POST', 'meta/apps', given);
  const number = { appConfigId: app.id, wabaId, phoneNumberId, accessToken, graphApiVersion: 'v26.0' };
  await ask(page, 'PUT', `accounts/${account.id}/meta`, number);
  await ask(page, 'POST', `accounts/${account.id}/connect`);

  const { port } = runtime.server.address() as AddressInfo;
  const write = async (id: string, body: string) => {
    const sender = { user_id: userId, profile: { name: 'María', username: 'maria.sevilla' } };
    const message = { id, from_user_id: sender.user_id, type: 'text', text: { body } };
    const timestamp = String(Math.floor(Date.now() / 1000));
    const report = graph.report({ contacts: [sender], messages: [{ ...message, timestamp }] });
    expect(await graph.deliver(`http://127.0.0.1:${port}${app.webhookPath}`, report)).toMatchObject({
      status: 200,
    });
  };
  await write('w1', 'Hola, ¿precio de la botella?');
  await press(page, '切换账号');
  await page
    .getByRole('button', { name: /官方客服/ })
    .first()
    .click();
  await page.locator('li', { hasText: 'María' }).getByLabel('1 条未读').waitFor();
  await press(page, 'María');
  await page.getByRole('region', { name: 'María 的聊天' }).getByText('号码未知').waitFor();
  await page.getByText('还没有号码。').waitFor();
  await page.getByRole('textbox', { name: '消息输入框' }).fill('Ahora le mando la oferta');
  await page.keyboard.press('Enter');
  await expect.poll(() => graph.delivered).toMatchObject([{ recipient: userId, type: 'text' }]);

  await page.goto(`${page.url().split('?')[0]}?view=quotes&tab=documents`);
  await press(page, '新建单据');
  await press(page, '报价单');
  await page.getByLabel('报价客户').selectOption('María · 号码未知');
  await priceProduct(page, 'H-1');
  await askToSend(page);
  await press(page, '确认发送摘要 + PDF');
  await page.getByRole('dialog').getByText('已发送', { exact: true }).waitFor();
  expect(graph.delivered.at(-1)).toMatchObject({ recipient: userId, type: 'document' });
  await page.goto(`${page.url().split('?')[0]}?view=contacts`);
  await page.getByLabel('通讯录账号').selectOption('官方客服');
  await press(page, '管理 María');
  await page.getByRole('menuitem', { name: '编辑电话与公司' }).click();
  await page.getByLabel('客户电话').fill('+34600123456');
  await press(page, '保存客户资料');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await press(page, '开始聊天');
  const chat = page.getByRole('region', { name: 'María 的聊天' });
  await chat.getByText('+34600123456').waitFor();
  await chat.getByText('Hola, ¿precio de la botella?').first().waitFor();
  await write('w2', '¡Gracias!');
  await chat.getByText('¡Gracias!').first().waitFor();
  expect(await page.getByRole('list', { name: '会话列表' }).getByRole('listitem').count()).toBe(1);
});
