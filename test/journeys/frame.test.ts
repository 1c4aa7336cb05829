import { gzipSync } from 'node:zlib';
import type { Page, Response, Route } from 'playwright';
import { expect, test } from 'vitest';
import { openWorkbench } from '../builders/workbench.ts';

const heading = (page: Page) => page.getByRole('heading', { level: 1 });

test('a start that takes too long is told, and can be repeated', async () => {
  const { open, setServing } = await openWorkbench();
  setServing(false);
  const page = await open('', (fresh) => fresh.clock.install());
  await page.getByText('正在启动服务').waitFor();
  await page.clock.runFor(15_000);
  await page.getByText('启动失败').waitFor();

  await page.getByRole('button', { name: '查看诊断' }).click();
  await page.getByText('服务尚未就绪').waitFor();
  expect(await heading(page).textContent()).toBe('诊断与备份');
  expect(await page.getByRole('navigation', { name: '主导航' }).count()).toBe(0);

  await page.getByRole('button', { name: '重试启动' }).click();
  await page.clock.runFor(10_000);
  await page.getByText('正在启动服务').waitFor();
  setServing(true);
  await page.clock.runFor(2000);
  await page.getByRole('navigation', { name: '主导航' }).waitFor();
});

test('what was typed into the settings outlives a late start of the server and a look elsewhere', async () => {
  const { open, setServing } = await openWorkbench();
  setServing(false);
  const page = await open('?view=about#updates');
  await page.getByText('高级：更新源设置').click();
  await page.getByLabel('版本清单地址').fill('https://updates.example/feed.json');
  setServing(true);
  await page.getByRole('navigation', { name: '主导航' }).waitFor();
  const sections = page.getByRole('navigation', { name: '设置分区' });
  await sections.getByText('外观').click();
  await page.getByRole('heading', { name: '主题' }).waitFor();
  await sections.getByText('关于与更新').click();
  expect(await page.getByLabel('版本清单地址').inputValue()).toBe('https://updates.example/feed.json');
});

test('every place has an address; one that leads nowhere opens the chat', async () => {
  const { open } = await openWorkbench();
  const page = await open();
  const rail = page.getByRole('navigation', { name: '主导航' });
  for (const [address, current, rewritten] of [
    ['?view=settings', '设置', 'accounts'],
    ['?view=network', '设置', 'access#network'],
    ['?view=sending#send-protection', '设置', 'accounts'],
    ['?view=about#models', '设置', 'ai#models'],
    ['?view=translation-display', '设置', 'ai#translation-display'],
    ['?view=contacts', '通讯录', 'contacts'],
    ['?view=nowhere#there', '会话', ''],
  ] as const) {
    await page.goto(new URL(address, page.url()).href);
    await rail.locator('[aria-current=page]').waitFor();
    expect(await rail.locator('[aria-current=page]').textContent()).toBe(current);
    const { searchParams, hash } = new URL(page.url());
    expect((searchParams.get('view') ?? '') + hash).toBe(rewritten);
  }

  await page.goto(new URL('?view=diagnostics#service-details', page.url()).href);
  await page.setViewportSize({ width: 1024, height: 400 });
  const details = page.locator('#service-details');
  await expect.poll(async () => (await details.boundingBox())?.y).toBeLessThan(200);
});

test('a cut connection is told, and what changed meanwhile is there when it is back', async () => {
  const { open, cutConnections, runtime } = await openWorkbench();
  const page = await open('?view=accounts');
  // "5" is the last word of the change from requests to a socket; a cut in the middle is noticed much later.
  const connected = page
    .waitForEvent('websocket')
    .then((socket) => socket.waitForEvent('framesent', ({ payload }) => payload === '5'));
  await page.getByText('当前使用').waitFor();
  await connected;
  const sections = page.getByRole('navigation', { name: '设置分区' });
  const told = page.getByRole('region', { name: '提醒' }).getByText('连接中断');
  await page.route('**/api/v1/network', (route) => route.abort());
  await sections.getByText('接入与端口').click();
  await page.locator('#network').getByText('连接中断').waitFor();
  await cutConnections(async () => {
    await runtime.database.query("UPDATE channel_accounts SET name = '新的名字'", []);
    await told.waitFor();
    await page.unrouteAll();
  });
  // What could not be read is read again, without another click.
  await page.locator('#network').getByText('来源').first().waitFor();
  await told.waitFor({ state: 'hidden' });
  await sections.getByText('账号与登录').click();
  await page.getByRole('heading', { name: '新的名字' }).first().waitFor();
});

test('a list that was on its way when a customer wrote is read again, and one that never comes holds nothing up', async () => {
  const { open, cutConnections, runtime } = await openWorkbench();
  const page = await open();
  const [chat] = (await runtime.repository.listConversations()).filter(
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
  // Otherwise it comes with the next poll, after 30 seconds.
  await last('第一条').waitFor({ timeout: 15_000 });

  await holdList();
  await cutConnections(() => runtime.demo.simulateInbound({ ...carmen, body: '第二条' }));
  await last('第二条').waitFor();
});

test('what was typed for an account goes with the account', async () => {
  const { open, runtime } = await openWorkbench();
  const page = await open('?view=accounts');
  await page.getByText('当前使用').waitFor();
  const accountId = (await runtime.repository.listAccounts('u_admin'))[0]?.id ?? '';
  await page.evaluate((id) => {
    sessionStorage.setItem(`vorn.unsent-draft.v1:${id}:c1`, '还没有发');
    sessionStorage.setItem('vorn.unsent-draft.v1:other:c1', '还没有发');
  }, accountId);
  const kept = () => page.evaluate(() => Object.keys(sessionStorage));
  // The page may still be connecting.
  await expect
    .poll(async () => {
      runtime.publish('account.deleted', accountId, { id: accountId });
      return kept();
    })
    .toEqual(['vorn.unsent-draft.v1:other:c1']);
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
  async function thousandEvents() {
    await page.waitForLoadState('networkidle');
    asked.clear();
    for (let sent = 0; sent < 1000; sent += 50) {
      for (let event = 0; event < 50; event++)
        runtime.publish('history.sync.changed', account?.id ?? null, null);
      await page.waitForTimeout(45);
    }
    await page.waitForTimeout(500);
    // On a busy machine the storm lasts longer.
    expect(Math.max(...asked.values())).toBeLessThan(100);
  }

  await thousandEvents();
  await expect.poll(() => asked.get('conversations')).toBeGreaterThan(1);
  await page.getByRole('button', { name: '设置' }).click();
  await page.getByText('当前使用').waitFor();
  await thousandEvents();
  await expect.poll(() => asked.get('accounts')).toBeGreaterThan(1);
  expect(asked.has('conversations')).toBe(false);
});

test('the first page needs little script, and every other page brings its own', async () => {
  const { open } = await openWorkbench();
  const scripts: Response[] = [];
  const page = await open('', async (fresh) => {
    fresh.on('response', (response) => {
      if (response.url().endsWith('.js')) scripts.push(response);
    });
  });
  await page.waitForLoadState('networkidle');
  const first = await Promise.all(scripts.map((response) => response.body()));
  expect(first.reduce((sum, script) => sum + gzipSync(script).length, 0)).toBeLessThanOrEqual(250 * 1024);
  // The library behind the schemas is heavy: the chat takes rules from files that hold none.
  expect(first.some((script) => script.includes('ZodError'))).toBe(false);
  await page.getByRole('button', { name: '设置' }).click();
  await heading(page).waitFor();
  expect(scripts.length).toBeGreaterThan(first.length);
});

test('a browser that keeps nothing still shows the chosen colours', async () => {
  const { open } = await openWorkbench();
  const page = await open('?view=appearance', (fresh) =>
    fresh.addInitScript(() => {
      for (const name of ['localStorage', 'sessionStorage']) {
        Object.defineProperty(globalThis, name, {
          get: () => {
            throw new DOMException('Access is denied', 'SecurityError');
          },
        });
      }
    }),
  );
  await page.getByText('白色导航与浅灰聊天画布').click();
  await page.getByText('已保存到账号，下次登录会保持一致。 浏览器未允许本地存储。').waitFor();
  expect(await page.locator('html').getAttribute('data-color-theme')).toBe('light');
  await page.reload();
  await page.getByText(/当前显示：浅色/).waitFor();
});
