import type { Page, Route } from 'playwright';
import { expect, test } from 'vitest';
import type { AiProfile } from '../../shared/ai-models/ai-profile.ts';
import type { ClientPanelSnapshot } from '../../shared/crm/client-panel.ts';
import type { KnowledgeEntry } from '../../shared/knowledge/knowledge.ts';
import type { LaneRate } from '../../shared/pricing/lane-rates.ts';
import type { Contact, Conversation } from '../../shared/types.ts';
import { ask, press } from '../builders/page-steps.ts';
import { models } from '../builders/translating-workbench.ts';
import { openWorkbench } from '../builders/workbench.ts';

// What another window saves while a form stands open: the form writes what was typed in it, and nothing else.

const name = 'Carmen Ruiz';

async function carmen(page: Page): Promise<Contact> {
  const contacts = await ask<Contact[]>(page, 'GET', 'contacts');
  const found = contacts.find(({ displayName }) => displayName === name);
  if (!found) throw new Error(`${name} is missing`);
  return found;
}

/** Two windows, and her as the first one shows her. */
async function openTwo(address: string) {
  const { open } = await openWorkbench();
  const other = await open();
  const { id, phone } = await carmen(other);
  const call = (alias: string) => ask(other, 'PATCH', `contacts/${id}/alias`, { alias });
  await call('');
  return { page: await open(address), other, id, phone, call };
}

async function manage(page: Page, choice: string) {
  await press(page, `管理 ${name}`);
  await page.getByRole('menuitem', { name: choice }).click();
}

async function openDrawer(page: Page) {
  await manage(page, '查看客户档案');
  await page.getByRole('dialog', { name }).getByText('该客户在 1 个账号下有过对话').waitFor();
}

const aliasField = (page: Page) => page.getByRole('textbox', { name: /^修改 .+ 的备注$/ });

test.each<{ form: string; open: (page: Page) => Promise<unknown>; save: (page: Page) => Promise<unknown> }>([
  {
    form: 'the details of a contact',
    async open(page) {
      await manage(page, '编辑电话与公司');
      await page.getByLabel('客户电话').fill('+34600111222');
    },
    async save(page) {
      await press(page, '保存客户资料');
      await page.getByLabel('客户电话').waitFor({ state: 'hidden' });
      expect(await carmen(page)).toMatchObject({ phone: '+34600111222' });
    },
  },
  {
    form: 'the name in the list of contacts',
    async open(page) {
      await manage(page, '修改备注');
      await aliasField(page).waitFor();
    },
    async save(page) {
      await aliasField(page).press('Enter');
      await aliasField(page).waitFor({ state: 'hidden' });
    },
  },
  {
    form: 'the names of many contacts',
    async open(page) {
      await page.getByText('更多管理').click();
      await press(page, '通讯录管理');
      const field = page.getByLabel(`${name} 的备注`);
      await field.fill('x');
      await field.fill('');
    },
    async save(page) {
      await press(page, '保存所选备注');
      await page.getByText(/^已保存 \d 条备注/).waitFor();
    },
  },
  {
    form: 'the name above a chat',
    async open(page) {
      await press(page, '会话');
      await page.getByRole('button', { name, exact: true }).click();
      await page
        .getByRole('region', { name: `${name} 的聊天` })
        .getByTitle('修改备注')
        .click();
      await page.getByRole('textbox', { name: '客户备注' }).waitFor();
    },
    async save(page) {
      await press(page, '保存备注');
      await page.getByRole('dialog').waitFor({ state: 'hidden' });
    },
  },
  {
    form: "the name in a customer's file",
    async open(page) {
      await openDrawer(page);
      await page.getByRole('dialog').getByText('修改备注').click();
      await page.getByRole('dialog').getByLabel('客户备注').waitFor();
    },
    async save(page) {
      await press(page, '保存备注');
      await page.getByText('备注已保存').waitFor();
    },
  },
])('$form: what another window says of the customer stays', async ({ open: fill, save }) => {
  const { page, other, id, phone, call } = await openTwo('?view=contacts');
  await fill(page);
  await call('卡门');
  await ask(other, 'PATCH', `contacts/${id}/details`, { phone, company: 'Nordkante' });
  await save(page);
  expect(await carmen(other)).toMatchObject({ alias: '卡门', company: 'Nordkante' });
});

test('a name that both windows changed is told to the later one, which then decides', async () => {
  const { page, other, call } = await openTwo('?view=contacts');
  await manage(page, '修改备注');
  await aliasField(page).fill('卡门');
  await call('马德里');
  await page.keyboard.press('Enter');
  await page.getByText('设置已在另一处修改').waitFor();
  expect(await carmen(other)).toMatchObject({ alias: '马德里' });
  await page.keyboard.press('Enter');
  await aliasField(page).waitFor({ state: 'hidden' });
  expect(await carmen(other)).toMatchObject({ alias: '卡门' });
});

const step = (page: Page) => page.getByRole('textbox', { name: '下一步' });

/** The tasks of a customer, as another window keeps them. */
async function tasksOf(other: Page) {
  const chats = await ask<Conversation[]>(other, 'GET', 'conversations');
  const chat = `conversations/${chats.find(({ contactDisplayName }) => contactDisplayName === name)?.id}`;
  const read = async () => (await ask<ClientPanelSnapshot>(other, 'GET', `${chat}/client-panel`)).tasks;
  for (const { id } of await read()) await ask(other, 'DELETE', `${chat}/client-tasks/${id}`);
  const idOf = async (text: string) => (await read()).find((task) => task.text === text)?.id;
  return {
    chat,
    add: (text: string, day: number) =>
      ask(other, 'POST', `${chat}/client-tasks`, { text, dueAt: `2025-01-0${day}T02:00:00Z` }),
    change: async (text: string, patch: object) =>
      ask(other, 'PATCH', `${chat}/client-tasks/${await idOf(text)}`, patch),
    /** Such as "寄样品 2", with a tick when it is done. */
    list: async () =>
      (await read()).map(
        ({ text, done, dueAt }) => `${done ? '✓ ' : ''}${text} ${dueAt?.slice(9, 10) ?? '—'}`,
      ),
  };
}

test('a task that was done elsewhere is not written over the next one', async () => {
  const { page, other } = await openTwo('?view=contacts');
  const tasks = await tasksOf(other);
  await openDrawer(page);
  await page.getByText('卡点与下一步', { exact: true }).click();
  await step(page).fill('寄目录');
  await tasks.add('寄样品', 2);
  await tasks.add('打电话确认颜色', 3);
  await press(page, '保存卡点与下一步');
  await page.getByText('卡点与下一步已保存').waitFor();
  expect(await tasks.list()).toEqual(['寄样品 2', '打电话确认颜色 3', '寄目录 —']);
  const sent = '✓ 寄目录 —';
  await tasks.change('寄目录', { done: true });
  await page.getByText('下一步：寄样品').waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('dialog').waitFor({ state: 'hidden' });
  await tasks.change('寄样品', { done: true });

  await openDrawer(page);
  await page.getByText('卡点与下一步', { exact: true }).click();
  await page.getByLabel('人工确认阶段').selectOption('样品评估');
  await press(page, '保存卡点与下一步');
  await page.getByText('卡点与下一步已保存').waitFor();
  expect(await tasks.list()).toEqual(['✓ 寄样品 2', '打电话确认颜色 3', sent]);

  // Typed for a task that is done by now: told once, and then a step of its own.
  await expect.poll(() => step(page).inputValue()).toBe('打电话确认颜色');
  await step(page).fill('打电话确认尺寸');
  await tasks.change('打电话确认颜色', { done: true });
  await tasks.add('报价', 4);
  await press(page, '保存卡点与下一步');
  await page.getByText('设置已在另一处修改').waitFor();
  await press(page, '保存卡点与下一步');
  await page.getByText('卡点与下一步已保存').waitFor();
  const left = ['✓ 寄样品 2', '✓ 打电话确认颜色 3', sent, '报价 4'];
  expect(await tasks.list()).toEqual([...left, expect.stringContaining('打电话确认尺寸')]);
});

test('a task that is moved keeps its new words, and one that is done stays done', async () => {
  const { page, other } = await openTwo('');
  const tasks = await tasksOf(other);
  await tasks.add('寄样品', 2);
  await page.getByRole('button', { name, exact: true }).click();
  await page.getByRole('tab', { name: '待办' }).click();
  const time = page.getByLabel('客户提醒时间');
  await page.getByTitle('编辑到期时间').click();
  await tasks.change('寄样品', { text: '寄两份样品' });
  await time.fill('2025-01-05T12:00');
  await press(page, '保存到期时间');
  await time.waitFor({ state: 'hidden' });
  expect(await tasks.list()).toEqual(['寄两份样品 5']);

  await page.getByTitle('编辑到期时间').click();
  await tasks.change('寄两份样品', { done: true });
  await time.fill('2025-01-06T12:00');
  await press(page, '保存到期时间');
  await page.getByRole('dialog').getByText('「寄两份样品」已').waitFor();
  expect(await tasks.list()).toEqual(['✓ 寄两份样品 5']);
});

test('the overview ends and moves the step that its row shows, not the one that took its place', async () => {
  const { page, other } = await openTwo('?view=overview');
  const { chat } = await tasksOf(other);
  const plan = (nextAction: string) =>
    ask(other, 'PATCH', `${chat}/intelligence`, { nextAction, dueAt: null, nextActionStatus: 'pending' });
  const planned = async () => {
    const chats = await ask<Conversation[]>(other, 'GET', 'conversations');
    const found = chats.find(({ id }) => chat.endsWith(id));
    return [found?.nextAction, found?.nextActionStatus];
  };
  await plan('寄样品');
  const row = page
    .getByRole('region', { name: '待处理' })
    .getByRole('listitem')
    .filter({ hasText: '寄样品' });
  await row.waitFor();
  // The list is about to be read again.
  await page.route('**/crm/overview/work*', () => {});
  await row.getByRole('button', { name: '改期' }).click();
  await page.getByLabel('到期时间').fill('2025-01-05T12:00');
  await plan('报价');
  await press(page, '保存');
  await page.getByRole('dialog').getByText('「寄样品」已').waitFor();
  expect(await planned()).toEqual(['报价', 'pending']);
  page.once('dialog', (question) => question.accept());
  await page.keyboard.press('Escape');
  await row.getByRole('button', { name: '完成' }).click();
  await page.getByRole('alert').getByText('「寄样品」已').waitFor();
  expect(await planned()).toEqual(['报价', 'pending']);

  // The same beside the chat, where it changes at the very moment.
  await other.getByRole('button', { name, exact: true }).click();
  await other.getByRole('tab', { name: '待办' }).click();
  const tick = other.getByLabel('完成待办 报价');
  await tick.waitFor();
  const replaceFirst = async (route: Route) => {
    await plan('寄样品');
    await route.continue();
  };
  await other.route(`**/${chat}/intelligence`, replaceFirst, { times: 1 });
  await tick.click();
  await other.getByText('「报价」已').waitFor();
  expect(await planned()).toEqual(['寄样品', 'pending']);
  await ask(page, 'PATCH', `${chat}/intelligence`, { nextActionStatus: 'completed' });
});

test('an entry of the knowledge base keeps what another window wrote, and stays switched off', async () => {
  const { open } = await openWorkbench();
  const [page, other] = [await open('?view=knowledge'), await open()];
  const source = { author: '', title: '自有', url: '' };
  const texts = { term: 'ZQY', termZh: '自有词条', category: '术语', short: '说明', detail: '旧' };
  const data = { kind: 'term', ...texts, related: [], source };
  const { id } = await ask<KnowledgeEntry>(other, 'POST', 'knowledge', { data });
  await page.reload();
  await page.getByRole('textbox', { name: '搜索知识' }).fill('zqy');
  await page.getByRole('group', { name: /^ZQY/ }).getByRole('button', { name: '编辑' }).click();
  await page.getByLabel('中文名').fill('我们的词条');
  await ask(other, 'PUT', `knowledge/${id}`, { data: { ...data, detail: '新' }, active: false });
  await page.getByRole('dialog').getByRole('button', { name: '保存' }).click();
  await page.getByRole('dialog').waitFor({ state: 'hidden' });
  expect(await ask(other, 'GET', `knowledge/${id}`)).toMatchObject({
    data: { termZh: '我们的词条', detail: '新' },
    active: false,
  });
});

test('a sea rate whose last day is moved keeps the amount that another window gave it', async () => {
  const { open } = await openWorkbench();
  const [page, other] = [await open(), await open()];
  const days = { validFrom: '2026-01-01', validUntil: '2030-01-01' };
  const ports = { originPort: '宁波', destinationPort: 'Hamburg' };
  const lane = { ...ports, ...days, containerType: '40HQ', rate: 3000, currency: 'USD', unit: 'container' };
  const { id } = await ask<LaneRate>(other, 'POST', 'workbench/lane-rates', lane);
  await page.goto(`${page.url().split('?')[0]}?view=profile#ocean`);
  await page.getByRole('row', { name: '宁波 → Hamburg' }).getByRole('button', { name: '编辑' }).click();
  await page.getByLabel('截止日期').first().fill('2031-01-01');
  await ask(other, 'PUT', `workbench/lane-rates/${id}`, { ...lane, rate: 4200 });
  await press(page, '保存航线');
  await page.getByText('已保存提交时的海运运价').waitFor();
  const rates = await ask<LaneRate[]>(other, 'GET', 'workbench/lane-rates');
  expect(rates).toMatchObject([{ rate: 4200, validUntil: '2031-01-01' }]);

  // One that was deleted meanwhile can't be saved, but what was typed can still be read.
  await page.getByRole('row', { name: '宁波 → Hamburg' }).getByRole('button', { name: '编辑' }).click();
  await page.getByLabel('截止日期').first().fill('2032-01-01');
  await page.evaluate(
    (path) => fetch(path, { method: 'DELETE' }),
    `/quendral/api/v1/workbench/lane-rates/${id}`,
  );
  await press(page, '保存航线');
  await page.getByText('这条运价已在另一处删除').waitFor();
  expect(await page.getByLabel('截止日期').first().inputValue()).toBe('2032-01-01');
});

const addModel = (page: Page, label: string) =>
  ask<AiProfile>(page, 'POST', 'ai/providers', {
    name: label,
    baseUrl: 'http://127.0.0.1:9',
    apiKey: 'old',
    model: 'm-1',
  });

test('a model that is renamed stays with the service that another window gave it to', async () => {
  const { open } = await openWorkbench();
  const other = await open();
  await ask(other, 'PUT', 'ai/endpoint-access', { allowPrivateAiEndpoints: true });
  const { id } = await addModel(other, '甲');
  const page = await open('?view=ai');
  await page.getByRole('group', { name: '甲' }).getByRole('button', { name: '编辑' }).click();
  await page.getByLabel('名称（可选）').fill('丙');
  const moved = { name: '甲', baseUrl: models.url, apiKey: 'new', model: 'm-2' };
  await ask(other, 'PUT', `ai/providers/${id}`, moved);
  await press(page, '下一步');
  await press(page, '测试连接');
  await page.getByText('连接成功').waitFor();
  const stored = await ask<AiProfile[]>(other, 'GET', 'ai/providers');
  expect(stored.find((model) => model.id === id)).toMatchObject({ name: '丙', model: 'm-2' });
  // The other window may translate by it at once.
  expect(models.calls({ key: 'new', feature: 'probe' })).toHaveLength(1);

  // A key that was typed for one service goes to no other.
  await press(page, '返回修改');
  await page.getByLabel('API Key').fill('mine');
  const back = { ...moved, baseUrl: 'http://127.0.0.1:9', apiKey: 'old' };
  await ask(other, 'PUT', `ai/providers/${id}`, back);
  // Who comes back to the window finds the other address in the field.
  const lookBack = "window.dispatchEvent(new Event('visibilitychange'))";
  await expect
    .poll(async () => [await page.evaluate(lookBack), await page.getByLabel('Base URL').inputValue()][1])
    .toContain(back.baseUrl);
  await press(page, '下一步');
  await press(page, '测试连接');
  await page.getByRole('alert').getByText('设置已在另一处修改').waitFor();
  expect(await ask<AiProfile[]>(other, 'GET', 'ai/providers')).toContainEqual(
    expect.objectContaining({ id, name: '甲', apiKeyMask: '****old' }),
  );
});

test('the default model is the one that was chosen', async () => {
  const { open } = await openWorkbench();
  const other = await open();
  await addModel(other, '丁');
  const { id } = await addModel(other, '戊');
  const page = await open('?view=ai');
  await page.getByLabel('默认模型').selectOption({ label: '戊 · m-1' });
  await page.getByText('默认模型已更新').waitFor();
  expect(await ask(other, 'GET', 'ai/default-provider')).toEqual({ providerId: id });
});
