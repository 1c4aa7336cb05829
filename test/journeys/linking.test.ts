import type { Page } from 'playwright';
import qrCode from 'qrcode';
import { expect, onTestFinished, test, vi } from 'vitest';
import { accessibilityFaults } from '../builders/accessibility.ts';
import { openWorkbench } from '../builders/workbench.ts';
import { patience } from '../patience.ts';
import { WhatsAppServer } from '../stand-ins/whatsapp/whatsapp-server.ts';

// The picture is drawn as ever; the phone reads what it says.
const draw = vi.spyOn(qrCode, 'toDataURL');

type Workbench = Awaited<ReturnType<typeof openWorkbench>>;

/** WhatsApp with the phone of one user, for as long as the running test. */
async function startWhatsApp(number: string) {
  const whatsApp = new WhatsAppServer(number, `99${number}`);
  whatsApp.files.set('/', Buffer.from('WhatsApp Web'));
  const proxyUrl = await whatsApp.listen();
  onTestFinished(() => whatsApp.close());
  return { whatsApp, proxyUrl };
}

async function linkedAccounts({ runtime }: Workbench) {
  const accounts = await runtime.repository.accountsOfAllOwners();
  return accounts.filter(({ provider }) => provider === 'whatsapp_web');
}

function buildAccount({ runtime }: Workbench, name: string) {
  return runtime.repository.createAccount({
    name,
    provider: 'whatsapp_web',
    riskAccepted: true,
    ownerUserId: 'u_admin',
  });
}

/** Opens the linking of a new account whose user knows the risk. The page's clock can be moved. */
async function openLinkingOf(workbench: Workbench, name: string): Promise<Page> {
  const { id } = await buildAccount(workbench, name);
  const page = await workbench.open('?view=accounts', async (fresh) => {
    await fresh.clock.install();
    await fresh.addInitScript((key) => localStorage.setItem(key, 'accepted'), `vorn.login-risk.v1:${id}`);
  });
  const row = page.getByRole('heading', { name }).locator('../..');
  await row.getByRole('button', { name: '扫码登录' }).click();
  await page.getByText('本账号已确认过风险').waitFor();
  return page;
}

async function openLinking(page: Page) {
  await page.getByRole('button', { name: '添加账号' }).first().click();
  await page.getByRole('dialog', { name: '关联 WhatsApp' }).waitFor();
}

/** Keeps the answers of the address back until the given function is called. */
async function holdAnswers(page: Page, address: RegExp) {
  const { promise: released, resolve: release } = Promise.withResolvers<void>();
  const { promise: asked, resolve: ask } = Promise.withResolvers<void>();
  await page.route(address, async (route) => {
    if (route.request().method() !== 'POST') return route.continue();
    const response = await route.fetch();
    ask();
    await released;
    return route.fulfill({ response });
  });
  return { asked, release };
}

test('a number is linked by pairing code as soon as a proxy leads out, and a double click makes one account', async () => {
  const workbench = await openWorkbench();
  const { whatsApp, proxyUrl } = await startWhatsApp('8613855550101');
  const page = await workbench.open();
  await openLinking(page);
  await page.getByText('电脑网络检测未通过，请检查连接').waitFor();
  expect(await accessibilityFaults(page, '[role=dialog]')).toEqual([]);
  await page.getByLabel('代理连接方式').selectOption('手动代理');
  await page.getByLabel('代理地址').fill(proxyUrl);
  await page.getByRole('button', { name: '保存并重试' }).click();
  await page.getByText('电脑已连通 WhatsApp').waitFor();

  await page.getByLabel('我已了解上述风险').check();
  await page.getByLabel('WhatsApp 手机号').fill('138 5555 0101');
  await page.getByRole('button', { name: '生成配对码' }).dblclick();
  const code = (await page.getByText(/^[A-Z0-9]{4}-[A-Z0-9]{4}$/).textContent()) ?? '';
  expect(await linkedAccounts(workbench)).toHaveLength(1);

  await whatsApp.typePairingCode(code.replace('-', ''));
  await page.getByRole('navigation', { name: '主导航' }).waitFor();
  expect(await linkedAccounts(workbench)).toMatchObject([{ status: 'connected', phone: '+8613855550101' }]);
});

test('an account that was left while it was being made is linked later, by QR code', async () => {
  const workbench = await openWorkbench();
  const { whatsApp, proxyUrl } = await startWhatsApp('8613855550102');
  await workbench.runtime.network.save('u_admin', proxyUrl, 'manual');
  await buildAccount(workbench, '旧号码');
  const before = await linkedAccounts(workbench);
  const page = await workbench.open();
  await openLinking(page);
  await page.getByRole('button', { name: '添加另一账号' }).click();
  await page.getByLabel('我已了解上述风险').check();
  const creation = await holdAnswers(page, /\/accounts$/);
  await page.getByRole('tab', { name: '二维码' }).click();
  await creation.asked;
  await page.getByRole('button', { name: '← 返回账号列表' }).click();
  creation.release();

  await openLinking(page);
  await page.getByRole('button', { name: /^WhatsApp .* 待关联 · 待连接/ }).click();
  await page.getByLabel('我已了解上述风险').click();
  await page.getByText('本账号已确认过风险').waitFor();
  // The answer to the first request comes when the user is back at the other method.
  const login = await holdAnswers(page, /\/refresh-login$/);
  await page.getByRole('tab', { name: '二维码' }).click();
  await login.asked;
  await page.getByRole('tab', { name: '电话号码' }).click();
  login.release();
  await page.getByLabel('WhatsApp 手机号').waitFor();

  await page.getByRole('tab', { name: '二维码' }).click();
  await page.getByAltText('WhatsApp 登录二维码').waitFor();
  await page.getByText(/可扫码时间 \d+s/).waitFor();
  expect(await linkedAccounts(workbench)).toHaveLength(before.length + 1);

  const shownCode = () => String(draw.mock.lastCall?.[0]);
  const scanned = shownCode();
  whatsApp.scan(scanned);
  await page.getByText('WhatsApp 更换了二维码，请用手机再扫一次。').waitFor();
  await expect.poll(shownCode, patience).not.toBe(scanned);
  whatsApp.scan(shownCode());
  await page.getByRole('navigation', { name: '主导航' }).waitFor();
  const [linked] = (await linkedAccounts(workbench)).filter(({ phone }) => phone === '+8613855550102');
  expect(linked?.status).toBe('connected');
});

test('a phone that can be linked with a passkey only leads to the official channel', async () => {
  const workbench = await openWorkbench();
  const { whatsApp, proxyUrl } = await startWhatsApp('8613855550105');
  whatsApp.wantsPasskey = true;
  await workbench.runtime.network.save('u_admin', proxyUrl, 'manual');
  const page = await openLinkingOf(workbench, '新手机');
  await page.getByLabel('WhatsApp 手机号').fill('+86 138-5555-0105');
  await page.getByRole('button', { name: '生成配对码' }).click();
  const code = (await page.getByText(/^[A-Z0-9]{4}-[A-Z0-9]{4}$/).textContent()) ?? '';
  await whatsApp.typePairingCode(code.replace('-', ''));
  await page
    .getByRole('dialog')
    .getByText(/要求用通行密钥/)
    .waitFor();
  await page.getByRole('button', { name: '了解官方通道' }).click();
  await page.getByText('多账号混合运行策略').waitFor();
});

test('a code that nobody typed in time makes way for a new one', async () => {
  const workbench = await openWorkbench();
  const { proxyUrl } = await startWhatsApp('8613855550103');
  await workbench.runtime.network.save('u_admin', proxyUrl, 'manual');
  const page = await openLinkingOf(workbench, '展会临时号');
  await page.getByLabel('WhatsApp 手机号').fill('+86 138-5555-0103');
  await page.getByRole('button', { name: '生成配对码' }).click();
  await page.getByText(/有效期 \d+s/).waitFor();
  await page.clock.fastForward(61_000);
  await page.getByText('配对码已过期或关联中断，请重新生成。').waitFor();
  await page.getByRole('button', { name: '重新生成配对码' }).waitFor();
});

test('without a QR code the network is looked at first, and then the server stops trying, once', async () => {
  const workbench = await openWorkbench();
  const { whatsApp, proxyUrl } = await startWhatsApp('8613855550104');
  whatsApp.state = 'silent';
  await workbench.runtime.network.save('u_admin', proxyUrl, 'manual');
  const page = await openLinkingOf(workbench, '样品间');
  const pauses: unknown[] = [];
  page.on('request', (request) => {
    if (request.url().endsWith('/pause-login')) pauses.push(request.postDataJSON());
  });
  await page.getByRole('tab', { name: '二维码' }).click();
  await page.getByText('正在获取二维码').waitFor();
  await page.clock.fastForward(21_000);
  await page.getByText('暂未获取二维码，可检查网络设置或使用电话号码关联。').waitFor();
  await page.clock.fastForward(25_000);
  await page.getByText('已停止自动重试，请检查网络和代理后重试。').waitFor();
  await page.clock.fastForward(25_000);
  expect(pauses).toEqual([{ retryOnly: true }]);
});

test('the picture of the linking page stands still for who wants it so', async () => {
  const { open } = await openWorkbench();
  const page = await open();
  await openLinking(page);
  const film = page.locator('video');
  await film.waitFor();
  await page.emulateMedia({ reducedMotion: 'reduce' });
  await film.waitFor({ state: 'detached' });
});
