import type { Page, Route } from 'playwright';
import { expect, test } from 'vitest';
import type { AppRuntime } from '../../server/runtime/create-runtime.ts';
import { press } from '../builders/page-steps.ts';
import { storedChats } from '../builders/stored-chats.ts';
import { openWorkbench } from '../builders/workbench.ts';

async function rename({ database, repository, publish }: AppRuntime, name: string): Promise<void> {
  await database.query('UPDATE channel_accounts SET name = $1', [name]);
  for (const account of await repository.accountsOfAllOwners()) {
    publish('account.connection.changed', account.id, account);
  }
}

test('a cut connection is told, and what changed meanwhile is there when it is back', async () => {
  const { open, cutConnections, runtime } = await openWorkbench();
  const page = await open('?view=accounts');
  await page.getByText('当前使用').waitFor();
  const sections = page.getByRole('navigation', { name: '设置分区' });
  const told = page.getByRole('region', { name: '提醒' }).getByText('连接中断');
  await page.route('**/api/v1/network', (route) => route.abort());
  await sections.getByText('接入与端口').click();
  await page.locator('#network').getByText('连接中断').waitFor();
  await cutConnections(async () => {
    await rename(runtime, '新的名字');
    await told.waitFor();
    await page.unrouteAll();
  });
  // What could not be read is read again, without another click.
  await page.locator('#network').getByText('来源').first().waitFor();
  await told.waitFor({ state: 'hidden' });
  await sections.getByText('账号与登录').click();
  await page.getByRole('heading', { name: '新的名字' }).first().waitFor();
});

/** For a page whose lists change by events alone: a poll would hide that one was missed. */
function askNothingByClock(): void {
  globalThis.setInterval = (() => 0) as never;
}

test('a list is read once at the opening, and not again after a cut in which it has not changed', async () => {
  const { open, cutConnections, runtime } = await openWorkbench();
  let readings = 0;
  const page = await open('?view=accounts', async (fresh) => {
    await fresh.addInitScript(askNothingByClock);
    fresh.on('requestfinished', (request) => {
      if (request.url().includes('/crm/overview/work')) readings++;
    });
  });
  await expect.poll(() => readings).toBe(1);
  // Code that is still on its way would fail with the connection.
  await page.getByText('当前使用').waitFor();
  await cutConnections(() => rename(runtime, '再次改名'));
  await page.getByRole('heading', { name: '再次改名' }).first().waitFor();
  expect(readings).toBe(1);
});

test('a list that was on its way when a customer wrote is read again, and one that never comes holds nothing up', async () => {
  const { open, cutConnections, runtime } = await openWorkbench();
  const page = await open('', (fresh) => fresh.addInitScript(askNothingByClock));
  const [chat] = (await storedChats(runtime.repository)).filter(
    ({ contactName }) => contactName === 'Carmen Ruiz',
  );
  const { accountId = '', contactPhone: phone = '' } = chat ?? {};
  const carmen = { accountId, phone, displayName: 'Carmen Ruiz' };
  const last = (body: string) => page.getByRole('list', { name: '会话列表' }).getByText(body);
  /** Keeps the next answer back, until the result is called. */
  async function holdList() {
    const { promise: released, resolve: release } = Promise.withResolvers<void>();
    let isHeld = false;
    const hold = async (route: Route) => {
      const response = await route.fetch();
      isHeld = true;
      await released;
      await route.fulfill({ response });
    };
    await page.route(/conversations\?/, hold, { times: 1 });
    // The page may still be connecting; an event too many would have the list read again in any case.
    function ask() {
      if (!isHeld) runtime.publish('conversation.history.updated', accountId, { conversations: 1 });
      return isHeld;
    }
    await expect.poll(ask, { interval: 1000 }).toBe(true);
    return release;
  }

  await page.waitForLoadState('networkidle');
  const release = await holdList();
  await page.getByRole('button', { name: '设置' }).click();
  const told = page.waitForRequest(/accounts$/);
  await runtime.demo.simulateInbound({ ...carmen, body: '第一条' });
  await told;
  release();
  await page.getByRole('button', { name: '会话', exact: true }).click();
  await last('第一条').waitFor();

  await holdList();
  await cutConnections(() => runtime.demo.simulateInbound({ ...carmen, body: '第二条' }));
  await last('第二条').waitFor();
});

test('another window follows the tasks beside a chat, and the customer list follows who writes', async () => {
  const { open, runtime } = await openWorkbench();
  const prepare = (fresh: Page) => fresh.addInitScript(askNothingByClock);
  const openTasks = async () => {
    const page = await open('', prepare);
    await page.getByRole('button', { name: 'Oliver Bennett' }).first().click();
    await page.getByRole('tab', { name: '待办' }).click();
    await page.getByText('0/5').waitFor();
    return page;
  };
  const [here, elsewhere] = [await openTasks(), await openTasks()];
  await here.getByLabel('新增客户待办').fill('寄包装样');
  await here.getByRole('button', { name: '添加待办' }).click();
  await elsewhere.getByText('1/5').waitFor();
  await here.getByLabel('完成待办 寄包装样').click();
  await elsewhere.getByText('0/5').waitFor();

  const customers = await open('?view=customers&tab=list', prepare);
  await customers.getByRole('table', { name: '客户' }).getByText('Oliver Bennett').waitFor();
  const [account] = await runtime.repository.listAccounts('u_admin');
  const newcomer = { accountId: account?.id ?? '', phone: '+351912345678', displayName: 'Rui Costa' };
  await runtime.demo.simulateInbound({ ...newcomer, body: 'Price for 500 pcs?' });
  await customers.getByRole('table', { name: '客户' }).getByText('Rui Costa').waitFor();
});

test('an open customer shows what they write, and what another window calls them', async () => {
  const { open, runtime } = await openWorkbench();
  const openCustomer = async () => {
    const page = await open('?view=contacts', (fresh) => fresh.addInitScript(askNothingByClock));
    await press(page, '管理 Oliver Bennett');
    await page.getByRole('menuitem', { name: '查看客户档案' }).click();
    await page.getByText('回到这条消息').first().waitFor();
    return page;
  };
  const [here, elsewhere] = [await openCustomer(), await openCustomer()];
  const [chat] = (await storedChats(runtime.repository)).filter(
    ({ contactName }) => contactName === 'Oliver Bennett',
  );
  const { accountId = '', contactPhone: phone = '' } = chat ?? {};
  await runtime.demo.simulateInbound({
    accountId,
    phone,
    displayName: 'Oliver Bennett',
    body: 'We take 500',
  });
  await here.getByRole('region', { name: '时间线' }).getByText('We take 500').waitFor();

  await elsewhere.getByText('修改备注').click();
  await elsewhere.getByLabel('客户备注').fill('奥利弗');
  await press(elsewhere, '保存备注');
  await here.getByRole('dialog', { name: '奥利弗' }).waitFor();
  await here.getByText('修改备注').click();
  expect(await here.getByLabel('客户备注').inputValue()).toBe('奥利弗');
});

test('a storm of events asks for each list a few times, and for none that is not shown', async () => {
  const { open, runtime } = await openWorkbench();
  const page = await open();
  const asked = new Map<string, number>();
  page.on('request', (request) => {
    const path = new URL(request.url()).pathname.replace('/quendral/api/v1/', '');
    asked.set(path, (asked.get(path) ?? 0) + 1);
  });
  const [account] = await runtime.repository.listAccounts('u_admin');
  /** A thousand events, fifty for each picture that the page draws, until this list has taken in the last one. */
  async function storm(list: string) {
    asked.clear();
    for (let picture = 0; picture < 20; picture++) {
      await page.evaluate('new Promise(requestAnimationFrame)');
      for (let event = 0; event < 50; event++)
        runtime.publish('history.sync.changed', account?.id ?? null, null);
    }
    const askedBefore = asked.get(list) ?? 0;
    await expect.poll(() => asked.get(list)).toBeGreaterThan(askedBefore);
    expect(Math.max(...asked.values())).toBeLessThan(100);
  }

  await page.waitForLoadState('networkidle');
  await storm('conversations');
  await page.getByRole('button', { name: '设置' }).click();
  await page.getByText('当前使用').waitFor();
  await storm('accounts');
  expect(asked.has('conversations')).toBe(false);
});
