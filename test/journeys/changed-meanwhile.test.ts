import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import type { AppRuntime } from '../../server/runtime/create-runtime.ts';
import { emptyProduct } from '../../shared/products/product.ts';
import type { Contact } from '../../shared/types.ts';
import { api, ask, loseAnswer, press } from '../builders/page-steps.ts';
import { storedChats } from '../builders/stored-chats.ts';
import { openWorkbench } from '../builders/workbench.ts';

// A screen stays open while another window, or a customer, changes what it rests on.

async function openChat(page: Page, name: string) {
  await page.getByRole('button', { name, exact: true }).click();
  await page.getByRole('region', { name: `${name} 的聊天` }).waitFor();
}

/** Has a customer of the demo write. */
async function write({ repository, demo }: AppRuntime, name: string, body: string) {
  const [chat] = (await storedChats(repository)).filter(({ contactName }) => contactName === name);
  const { accountId = '', contactPhone: phone = '' } = chat ?? {};
  await demo.simulateInbound({ accountId, phone, displayName: name, body });
}

test('a chat that opens late leaves the user where they have gone since', async () => {
  const { open, runtime } = await openWorkbench();
  const page = await open();
  const chats = await storedChats(runtime.repository);
  const oliver = chats.find(({ contactName }) => contactName === 'Oliver Bennett');
  const task = { text: '寄目录', dueAt: '2025-01-05T02:00:00Z' };
  await ask(page, 'POST', `conversations/${oliver?.id}/client-tasks`, task);
  const { promise: asked, resolve: answer } = Promise.withResolvers<void>();
  await page.route('**/list', (route) => asked.then(() => route.continue()));
  await page.getByRole('button', { name: '今日行动：待办 1 项' }).click();
  await press(page, '打开会话处理');
  await openChat(page, 'Carmen Ruiz');
  await page.keyboard.type('Good mor');
  const opened = page.waitForResponse('**/list');
  answer();
  await (await opened).finished();
  await page.keyboard.type('ning');
  const chat = page.getByRole('region', { name: 'Carmen Ruiz 的聊天' });
  expect(await chat.getByRole('textbox', { name: '消息输入框' }).inputValue()).toBe('Good morning');
});

test('a chat whose customer writes while its removal is asked about stays in the list', async () => {
  const { open, runtime } = await openWorkbench();
  const page = await open();
  const question = page.getByRole('dialog', { name: '从聊天列表移除这条会话？' });
  async function askToRemove() {
    await page.getByRole('button', { name: 'Oliver Bennett', exact: true }).click({ button: 'right' });
    await page.getByRole('menuitem', { name: '删除会话' }).click();
    await question.waitFor();
  }
  await askToRemove();
  await write(runtime, 'Oliver Bennett', 'Wait, we take 500');
  await question.waitFor({ state: 'hidden' });
  await page.getByRole('list', { name: '会话列表' }).getByText('Wait, we take 500').waitFor();
  // What comes while the answer is on its way has been seen by nobody either.
  await askToRemove();
  await page.route(
    '**/list',
    async (route) => {
      await write(runtime, 'Oliver Bennett', 'Or even 800');
      await route.continue();
    },
    { times: 1 },
  );
  await press(page, '移除会话');
  await question.waitFor({ state: 'hidden' });
  await page.getByRole('list', { name: '会话列表' }).getByText('Or even 800').waitFor();
  // Who still means it after that is not held up.
  await askToRemove();
  await press(page, '移除会话');
  await page.getByRole('button', { name: 'Oliver Bennett', exact: true }).waitFor({ state: 'hidden' });
});

test('a new next step takes over the time of an open one, and none of a step that is finished', async () => {
  const { open } = await openWorkbench();
  const [here, elsewhere] = [await open(), await open()];
  const due = here.getByLabel('从消息设置提醒时间');
  async function chooseMessage() {
    const message = here.getByRole('article').filter({ hasText: '¿Podrían compartir el precio FOB?' });
    await message.hover();
    await message.getByRole('button', { name: '打开消息操作' }).click();
    await here.getByRole('menuitem', { name: '设为下一步' }).click();
  }
  await openChat(here, 'Carmen Ruiz');
  await chooseMessage();
  await here.getByLabel('从消息设置下一步').fill('寄样品');
  await due.fill('2026-01-05T09:00');
  await press(here, '保存下一步');

  await openChat(elsewhere, 'Carmen Ruiz');
  await elsewhere.getByRole('tab', { name: '待办' }).click();
  const finish = elsewhere.getByLabel('完成待办 寄样品');
  await finish.waitFor();
  await chooseMessage();
  expect(await due.inputValue()).toBe('2026-01-05T09:00');
  await finish.click();
  await expect.poll(() => due.inputValue()).toBe('');
});

test("a product that was added since the library was last looked at opens from the day's work", async () => {
  const { open } = await openWorkbench();
  const page = await open('?view=quotes&tab=products', (fresh) => fresh.clock.install());
  await page.getByRole('region', { name: '产品库' }).waitFor();
  await press(page, '会话');
  await api(page, 'POST', 'products', { ...emptyProduct, model: 'N-1', name: '水泵' });
  await page.clock.fastForward('01:00');
  await page.getByRole('button', { name: /^今日行动/ }).click();
  await press(page, '补全');
  await expect.poll(() => page.getByLabel('型号', { exact: true }).inputValue()).toBe('N-1');
  expect(await page.getByText('这款产品已删除').count()).toBe(0);
});

test('what is typed by hand is there once, though the answer to its first save was lost', async () => {
  const { open } = await openWorkbench();
  const page = await open();
  const lostWords = page.getByText('未能确认操作结果').last();
  async function saveTwice(button: string, address: string) {
    await loseAnswer(page, address);
    await press(page, button);
    await lostWords.waitFor();
    await press(page, button);
  }
  await openChat(page, 'Carmen Ruiz');
  await page.getByRole('tab', { name: '待办' }).click();
  await page.getByText('0/5').waitFor();
  const newTask = page.getByLabel('新增客户待办');
  await newTask.fill('问颜色');
  await saveTwice('添加待办', '**/client-tasks');
  await expect.poll(() => newTask.inputValue()).toBe('');
  await page.getByText('1/5').waitFor();
  await page.getByLabel('完成待办 问颜色').click();
  await page.getByText('0/5').waitFor();
  // Later the same is to be done again.
  await newTask.fill('问颜色');
  await press(page, '添加待办');
  await page.getByText('1/5').waitFor();

  await page.goto(page.url().replace(/\?.*/, '?view=quotes&tab=products'));
  await press(page, '手动填写');
  await page.getByLabel('型号').fill('HT-900');
  await page.getByLabel('品名').fill('保温瓶');
  await page.getByLabel('含税成本').fill('26.5');
  await saveTwice('保存产品', '**/products');
  await page.getByText('已保存').waitFor();
  const library = page.getByRole('region', { name: '产品库' });
  expect(await library.getByText('HT-900', { exact: true }).count()).toBe(1);

  await page.goto(page.url().replace(/\?.*/, '?view=profile#ocean'));
  await press(page, '新增航线');
  const rate = page.getByRole('row').filter({ hasText: '待保存' });
  await rate.getByLabel('起运港').fill('Ningbo');
  await rate.getByLabel('目的港').fill('Santos');
  await rate.getByLabel('价格').fill('3000');
  await saveTwice('保存航线', '**/lane-rates');
  await page.getByText('已保存提交时的海运运价').waitFor();
  expect(await page.getByRole('row', { name: 'Ningbo → Santos' }).count()).toBe(1);
});

test('an open customer goes on under the number that another window corrects, with all that is typed', async () => {
  const { open } = await openWorkbench();
  const [here, elsewhere] = [await open('?view=contacts'), await open()];
  const contacts = await ask<Contact[]>(elsewhere, 'GET', 'contacts');
  const carmen = contacts.find(({ displayName }) => displayName === 'Carmen Ruiz');
  await press(here, '管理 Carmen Ruiz');
  await here.getByRole('menuitem', { name: '查看客户档案' }).click();
  const file = here.getByRole('dialog', { name: 'Carmen Ruiz' });
  for (const part of ['修改备注', '卡点与下一步', '客户需求']) {
    await file.getByText(part, { exact: true }).click();
  }
  await file.getByLabel('客户备注').fill('卡门');
  await file.getByRole('textbox', { name: '下一步' }).fill('寄目录');
  await file.getByLabel('需求字段值').fill('保温瓶');

  const phone = '+34600111333';
  await ask(elsewhere, 'PATCH', `contacts/${carmen?.id}/details`, { phone, company: 'Nordkante' });
  await file.getByText(phone).waitFor();
  for (const [button, answer] of [
    ['人工确认字段', '需求操作已保存'],
    ['保存卡点与下一步', '卡点与下一步已保存'],
    ['保存备注', '备注已保存'],
  ] as const) {
    await press(here, button);
    await here.getByText(answer).waitFor();
  }
  await here.getByRole('dialog', { name: '卡门' }).getByText('下一步：寄目录').waitFor();
  await here.getByRole('dialog', { name: '卡门' }).getByText('保温瓶').first().waitFor();
});
