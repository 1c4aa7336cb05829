import { gzipSync } from 'node:zlib';
import type { Page, Response } from 'playwright';
import { expect, test } from 'vitest';
import { START_DELAYED } from '../../shared/runtime/start-delay.ts';
import { addProduct } from '../builders/page-steps.ts';
import { openWorkbench } from '../builders/workbench.ts';

const heading = (page: Page) => page.getByRole('heading', { level: 1 });

const ready = '**/api/health/ready';

test('a start may take its time, and what it waits for stays in sight while the page asks again', async () => {
  const { open, setServing } = await openWorkbench();
  setServing(false);
  const reason = { error: '正在升级数据', code: START_DELAYED };
  const askedAgain = Promise.withResolvers<void>();
  const upgraded = Promise.withResolvers<void>();
  let answers = 0;
  const page = await open('', async (fresh) => {
    await fresh.clock.install();
    await fresh.route(ready, async (route) => {
      answers += 1;
      if (answers === 1) return route.fulfill({ status: 503, json: reason });
      askedAgain.resolve();
      await upgraded.promise;
      return route.continue();
    });
  });
  const shown = () => page.getByRole('main').textContent();
  await page.getByText(reason.error).waitFor();
  await askedAgain.promise;
  expect(await shown()).toBe(reason.error);
  upgraded.resolve();
  await page.getByText('正在启动服务').waitFor();
  await page.clock.runFor(80_000);
  expect(await shown()).toBe('正在启动服务');
  setServing(true);
  await page.getByRole('navigation', { name: '主导航' }).waitFor();
});

test('a start of which nothing is heard is told as failed, and can be repeated', async () => {
  const { open, setServing } = await openWorkbench();
  const page = await open('', async (fresh) => {
    await fresh.clock.install();
    await fresh.route(ready, (route) => route.abort());
  });
  async function fail() {
    const failure = page.getByText('启动失败');
    await expect.poll(() => page.clock.runFor(1000).then(() => failure.count())).toBe(1);
  }
  await fail();
  await page.getByRole('button', { name: '查看诊断' }).click();
  await page.getByText('服务尚未就绪').waitFor();
  expect(await heading(page).textContent()).toBe('诊断与备份');
  expect(await page.getByRole('navigation', { name: '主导航' }).count()).toBe(0);

  await page.getByRole('button', { name: '重试启动' }).click();
  await fail();
  // Once the program is heard of again, its start goes on by itself.
  setServing(false);
  await page.unroute(ready);
  await page.getByText('正在启动服务').waitFor();
  setServing(true);
  await page.getByRole('navigation', { name: '主导航' }).waitFor();
});

test('without a login the page says so, and opens once there is one', async () => {
  const { open } = await openWorkbench();
  const accounts = '**/api/v1/accounts';
  const refusal = { error: 'CRM login required', code: 'CRM_AUTH_REQUIRED' };
  const page = await open('', (fresh) =>
    fresh.route(accounts, (route) => route.fulfill({ status: 401, json: refusal })),
  );
  await page.getByText('请先登录 CRM').waitFor();
  await page.unroute(accounts);
  // The page may ask again by itself before the button is pressed.
  const frame = page.getByRole('navigation', { name: '主导航' });
  await Promise.any([page.getByRole('button', { name: '重试' }).click(), frame.waitFor()]);
  await frame.waitFor();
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
    ['?view=sources', '设置', 'access#data-sources'],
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

test('on a zoomed page a chat tells whose it is, and a product can be chosen', async () => {
  const { open } = await openWorkbench();
  const page = await open('', (fresh) => fresh.setViewportSize({ width: 853, height: 573 }));
  await page.getByRole('button', { name: 'Oliver Bennett', exact: true }).click();
  await page.getByRole('button', { name: 'AI 已关闭' }).waitFor();
  const name = page.getByRole('button', { name: 'Oliver Bennett：修改客户备注' });
  expect(await name.evaluate((shown) => shown.scrollWidth - shown.clientWidth)).toBe(0);

  await page.setViewportSize({ width: 640, height: 430 });
  await addProduct(page, 'Z-1');
  await page.getByRole('button', { name: '报价', exact: true }).click();
  await page.getByRole('tab', { name: '产品库' }).click();
  await page.getByRole('button', { name: 'Z-1' }).click();
  await page.getByLabel('型号').click();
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

test('a page that is idle loads the other screens, and what these open', async () => {
  const { open } = await openWorkbench();
  let loaded: Promise<unknown> | undefined;
  await open('', async (fresh) => {
    await fresh.addInitScript(() => Object.assign(globalThis, { requestIdleCallback: setTimeout }));
    loaded = fresh.waitForResponse(/customer-detail-drawer.*js$/);
  });
  await loaded;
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
