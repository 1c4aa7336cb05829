import type { Page } from 'playwright';
import { afterAll, beforeEach, expect, test } from 'vitest';
import { accessibilityFaults } from '../builders/accessibility.ts';
import { addMessages } from '../builders/crowd.ts';
import { openWorkbench } from '../builders/workbench.ts';
import { startModelServer } from '../stand-ins/model-server.ts';

const models = await startModelServer();
beforeEach(() => models.reset());
afterAll(() => models.close());

type Workbench = Awaited<ReturnType<typeof openWorkbench>>;

const field = (page: Page) => page.getByRole('textbox', { name: '消息输入框' });
const message = (page: Page, text: string) => page.getByRole('article').filter({ hasText: text });

async function openChat(page: Page, name: string) {
  await page.getByRole('button', { name, exact: true }).click();
  await page.getByRole('region', { name: `${name} 的聊天` }).waitFor();
}

async function receive({ runtime }: Pick<Workbench, 'runtime'>, name: string, body: string) {
  const chats = await runtime.repository.listConversations();
  const chat = chats.find(({ contactName }) => contactName === name);
  if (!chat) throw new Error(`Nobody is called ${name}`);
  const { accountId, contactPhone: phone } = chat;
  await runtime.demo.simulateInbound({ accountId, displayName: name, phone, body });
}

/** The owner of the demo reads through the model server, whatever was set up before. */
async function openTranslating(prepare?: (page: Page) => Promise<unknown>) {
  const workbench = await openWorkbench();
  const page = await workbench.open('', prepare);
  await page.evaluate(async (baseUrl) => {
    const ask = (method: string, path: string, body: object) =>
      fetch(`/quendral/api/v1${path}`, {
        method,
        headers: { 'content-type': 'application/json' },
        body: JSON.stringify(body),
      });
    await ask('PUT', '/ai/endpoint-access', { allowPrivateAiEndpoints: true });
    await ask('POST', '/ai/providers', { name: 'Ours', baseUrl, apiKey: 'key', model: 'm-1' });
    await ask('PUT', '/translation/preferences', { providerId: null, autoTranslate: true });
  }, models.url);
  await page.reload();
  return { ...workbench, page };
}

test('a model is added in three steps, and from then on customers are read in Chinese', async () => {
  const workbench = await openWorkbench();
  const page = await workbench.open();
  const next = () => page.keyboard.press('Enter');
  /** Up to the end of the second step. */
  async function tryModel(apiKey: string) {
    await page.getByLabel('自定义').check();
    await page.getByLabel('Base URL').fill(models.url);
    await page.getByLabel('模型名').fill('m-1');
    await page.getByLabel('API Key').fill(apiKey);
    await next();
    await next();
  }
  await page.getByRole('button', { name: '配置免费模型' }).click();
  await page.getByRole('button', { name: '新增模型' }).click();
  await expect.poll(() => page.getByRole('dialog').getByRole('link').count()).toBe(5);
  expect(await accessibilityFaults(page)).toEqual([]);
  await tryModel('wrong');
  await page.getByRole('alert').getByText('这个地址指向内网').waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('switch', { name: '允许连接内网' }).click();
  await page.getByText('已保存，立即生效。').waitFor();

  await page.getByRole('button', { name: '新增模型' }).click();
  models.always({ status: 401 }, { key: 'wrong' });
  await tryModel('wrong');
  await page.getByRole('alert').getByText('模型认证失败，请检查密钥与权限').waitFor();
  await page.getByRole('button', { name: '返回修改' }).click();
  await page.getByLabel('API Key').fill(' right ');
  await next();
  await next();
  await page.getByText('连接成功，可以使用翻译与 AI 功能。').waitFor();
  await next();
  const model = page.getByRole('group', { name: 'm-1' });
  await model.getByText('默认模型').waitFor();
  await model.getByText('****ight').waitFor();

  // The demo has a translator of its own.
  await page.getByText('高级：单独指定翻译模型').click();
  await page.getByLabel('翻译使用').selectOption('跟随默认模型');
  await model.getByText('翻译', { exact: true }).waitFor();
  expect(await accessibilityFaults(page)).toEqual([]);
  await page.getByRole('button', { name: '会话', exact: true }).click();
  expect(await page.getByText('还没有配置模型').count()).toBe(0);
  await openChat(page, 'Oliver Bennett');
  await receive(workbench, 'Oliver Bennett', 'Any news?');
  await message(page, 'Any news?').getByText('[译] Any news?').waitFor();
  expect(models.calls({ textIncludes: 'Any news?' })).toHaveLength(1);
});

test('a translation is asked for, asked for again, and corrected by hand', async () => {
  const workbench = await openTranslating();
  const { page } = workbench;
  await openChat(page, 'Carmen Ruiz');
  models.always({ status: 402, delayMs: 300 }, { textIncludes: 'Gracias' });
  await receive(workbench, 'Carmen Ruiz', 'Gracias');
  await message(page, 'Gracias').getByText('翻译失败：模型额度或余额不足，请检查服务商账户').waitFor();

  const reply = message(page, 'I will prepare the quotation today.');
  models.answer({ status: 500 }, { textIncludes: 'I will prepare' });
  await reply.getByRole('button', { name: '翻译' }).click();
  await reply.getByRole('alert').getByText('翻译失败：模型服务暂时不可用').waitFor();
  models.answer({ content: '我今天准备报价单。' }, { textIncludes: 'I will prepare' });
  await reply.getByRole('button', { name: '重试' }).click();

  await reply.getByTitle('机器翻译').click();
  const editor = page.getByRole('textbox', { name: '校对译文' });
  await editor.fill('谢谢');
  await editor.press('Escape');
  await reply.getByText('我今天准备报价单。').click();
  await editor.fill('我今天就准备报价单。');
  await page.getByRole('button', { name: '保存校对' }).click();
  const corrected = reply.getByTitle('人工校对过');
  await corrected.and(page.locator(':focus')).waitFor();
  await page.reload();
  await openChat(page, 'Carmen Ruiz');
  expect(await corrected.textContent()).toBe('我今天就准备报价单。');
  expect(models.calls({ textIncludes: 'Gracias' })).toHaveLength(1);
});

test('a text is translated into the customer’s language before it is sent', async () => {
  const workbench = await openTranslating();
  const { page } = workbench;
  await openChat(page, 'Carmen Ruiz');
  // While the model works, the user looks into another chat, and the customer writes what may be any language.
  const answer = Promise.withResolvers<object>();
  models.answer(answer.promise, { textIncludes: '可以' });
  await field(page).fill('可以');
  await page.getByRole('button', { name: '翻译草稿' }).click();
  await models.nextCall({ textIncludes: '可以' });
  for (const name of ['Oliver Bennett', 'Carmen Ruiz']) await openChat(page, name);
  await field(page).press('Enter');
  answer.resolve({});
  await page.getByRole('region', { name: '译文预览 · 西班牙语' }).waitFor();
  await receive(workbench, 'Carmen Ruiz', 'Ok');
  await message(page, '[译] Ok').waitFor();
  await field(page).press('Enter');
  await page.getByText('请选择发送语言').waitFor();
  expect(await field(page).inputValue()).toBe('可以');

  await field(page).fill('');
  await receive(workbench, 'Carmen Ruiz', 'Hola');
  const languages = page.getByRole('button', { name: '客户语言：西班牙语 ES' });
  await languages.press('ArrowDown');
  await page.keyboard.press('Home');
  await page.keyboard.press('ArrowUp');
  await page.getByRole('option', { name: '中文（简体）' }).and(page.locator('[data-active]')).waitFor();
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: '客户语言：英语 EN' }).and(page.locator(':focus')).waitFor();

  await field(page).fill('价格不变');
  models.answer({ content: 'The price stays' }, { textIncludes: 'from zh to en:\n\n价格不变' });
  await page.getByRole('button', { name: '翻译草稿' }).click();
  await page.getByText('The price stays').waitFor();
  expect(await accessibilityFaults(page)).toEqual([]);
  await field(page).press('Enter');
  await page.getByText('请选择发送语言').waitFor();
  expect(await field(page).inputValue()).toBe('价格不变');
  await page.getByRole('button', { name: '使用英语译文' }).click();
  await page.getByText('发送：英语 · 输入框内容（Enter）').waitFor();
  await page.keyboard.press('Enter');
  await page.getByLabel('已发送消息正文').getByText('The price stays').waitFor();

  // The same text costs no second call, and can go out as it is. Who asks again also chooses again.
  await field(page).fill('价格不变');
  for (let round = 0; round < 2; round++) {
    await page.getByRole('button', { name: '翻译草稿' }).click();
    await page.getByRole('button', { name: '使用原文发送' }).click();
  }
  await page.keyboard.press('Enter');
  await page.getByLabel('已发送消息正文').getByText('价格不变').waitFor();
  expect(models.calls({ textIncludes: '价格不变' })).toHaveLength(1);
});

test('only what stays in sight is translated, however fast the user scrolls and moves between chats', async () => {
  const { page, runtime } = await openTranslating((fresh) => fresh.clock.install());
  for (const name of ['Carmen Ruiz', 'Oliver Bennett']) await addMessages(runtime, name, 1000);
  await page.goto(new URL('?view=contacts', page.url()).href);
  await page.getByRole('button', { name: 'Carmen Ruiz', exact: true }).waitFor();
  await page.clock.pauseAt((await page.evaluate(() => Date.now())) + 1000);
  models.reset();
  const asked = () => models.calls().map(({ userText }) => userText.split('\n\n')[1]);

  for (const name of ['Oliver Bennett', 'Carmen Ruiz']) {
    await openChat(page, name);
    await message(page, `${name} 1000`).waitFor();
    await page.clock.runFor(200);
  }
  expect(asked()).toEqual([]);
  await page.clock.runFor(300);
  await message(page, '[译] Carmen Ruiz 1000').waitFor();
  await expect.poll(() => page.getByText('正在翻译').count()).toBe(0);
  expect(asked().length).toBeLessThan(15);
  expect(asked().filter((text) => !text?.startsWith('Carmen'))).toEqual([]);

  models.reset();
  await page.mouse.move(800, 300);
  for (let step = 0; step < 40; step++) {
    await page.mouse.wheel(0, -2000);
    await page.clock.runFor(50);
  }
  await message(page, 'Carmen Ruiz 1').first().waitFor();
  expect(asked()).toEqual([]);
  const drawn = (await page.getByRole('article').allTextContents()).join();
  await page.clock.runFor(300);
  await page.getByText('[译]').first().waitFor();
  await expect.poll(() => page.getByText('正在翻译').count()).toBe(0);
  expect(asked().length).toBeLessThan(15);
  expect(asked().filter((text) => !drawn.includes(text ?? ''))).toEqual([]);
});

test('a model service that hangs keeps the user from nothing', async () => {
  const { page, runtime } = await openTranslating();
  models.always({ hang: true });
  // Every chat that is opened asks for what is in sight, and a browser has few connections.
  for (const name of ['Oliver Bennett', 'Carmen Ruiz', 'Oliver Bennett', 'Carmen Ruiz']) {
    await addMessages(runtime, name, 20);
    await openChat(page, name);
    await models.nextCall({ textIncludes: name });
    await models.nextCall({ textIncludes: name });
  }
  await field(page).fill('Still here');
  await field(page).press('Enter');
  await page.getByLabel('已发送消息正文').getByText('Still here').waitFor();
});

test('a request that had not left the page when the user went elsewhere is made again', async () => {
  const { page, runtime } = await openTranslating();
  const account = (await runtime.repository.listAccounts()).find(({ name }) => name === '欧洲销售');
  const sofia = { accountId: account?.id ?? '', displayName: 'Sofia', phone: '+351210550147' };
  await runtime.demo.simulateInbound({ ...sofia, body: '你好' });
  await addMessages(runtime, 'Sofia', 1);
  let isLeaving = true;
  await page.route('**/messages/*/translations', (route) => (isLeaving ? undefined : route.continue()));
  await openChat(page, 'Sofia');
  await page.getByText('正在翻译').waitFor();
  await page.getByRole('button', { name: '设置' }).click();
  isLeaving = false;
  await page.getByRole('button', { name: '会话', exact: true }).click();
  await message(page, '[译] Sofia 1').waitFor();
});
