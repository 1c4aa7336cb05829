import { readFile } from 'node:fs/promises';
import { proto } from 'baileys';
import type { Page } from 'playwright';
import { expect, onTestFinished, test, vi } from 'vitest';
import { accessibilityFaults } from '../builders/accessibility.ts';
import { buildZip } from '../builders/chat-export.ts';
import { ask } from '../builders/page-steps.ts';
import { openWorkbench } from '../builders/workbench.ts';
import { WhatsAppServer } from '../stand-ins/whatsapp/whatsapp-server.ts';

const contactRows = (page: Page) => page.getByRole('list', { name: '联系人名单' }).getByRole('listitem');

test('contacts are added, named, found and taken out as a table', async () => {
  const { open } = await openWorkbench();
  const page = await open('?view=contacts');
  await contactRows(page).first().waitFor();
  expect(await contactRows(page).count()).toBe(2);

  await page.getByText('更多管理').click();
  await page.getByRole('button', { name: '手动添加' }).click();
  expect(await accessibilityFaults(page, '[role=dialog]')).toEqual([]);
  await page.getByLabel('联系人姓名').fill('Émile Laurent');
  await page.getByLabel('WhatsApp 号码').fill('+33612345678');
  await page.getByRole('button', { name: '添加联系人' }).click();
  await page.getByText('联系人已添加，可从列表发起会话。').waitFor();
  await contactRows(page).getByText('Émile Laurent').waitFor();
  expect(await page.getByLabel('筛选联系人来源').inputValue()).toBe('manual');

  // By keyboard alone.
  await page.getByRole('button', { name: '管理 Émile Laurent' }).press('Enter');
  await page.getByRole('menuitem', { name: '修改备注' }).press('Enter');
  await page.keyboard.type('=采购, "巴黎"');
  await page.keyboard.press('Enter');
  await contactRows(page).getByText('=采购, "巴黎"').waitFor();
  expect(await accessibilityFaults(page)).toEqual([]);

  await page.getByLabel('筛选联系人来源').selectOption('all');
  await page.getByRole('textbox', { name: '搜索联系人' }).fill('巴黎');
  await expect.poll(() => contactRows(page).count()).toBe(1);

  await page.getByRole('button', { name: '通讯录管理' }).click();
  const download = page.waitForEvent('download');
  await page.getByRole('textbox', { name: '搜索管理联系人' }).fill('laurent');
  await page.getByRole('button', { name: '导出 CSV' }).click();
  expect((await download).suggestedFilename()).toBe('通讯录.csv');
  expect(await readFile(await (await download).path(), 'utf8')).toBe(
    '\uFEFF"备注名","WhatsApp 名","号码"\r\n"\'=采购, ""巴黎""","Émile Laurent","\'+33612345678"',
  );
  await page.keyboard.press('Escape');

  await contactRows(page).getByRole('button', { name: '开始聊天' }).click();
  await page.getByRole('region', { name: '=采购, "巴黎" 的聊天' }).waitFor();

  // Whoever asks for a chat is about to answer, also when it is open already.
  const focused = page.getByRole('textbox', { name: '消息输入框' }).and(page.locator(':focus'));
  await focused.waitFor();
  await page.getByRole('button', { name: '=采购, "巴黎"', exact: true }).click();
  await focused.waitFor();
});

test('a chat begins with the number that its contact has now, and each shows where it goes', async () => {
  const { open, runtime } = await openWorkbench();
  const [contact] = await runtime.repository.listContacts('u_admin', null);
  const name = contact?.displayName ?? '';
  const page = await open('?view=contacts');
  await page.getByRole('button', { name: `管理 ${name}` }).click();
  await page.getByRole('menuitem', { name: '编辑电话与公司' }).click();
  await page.getByLabel('客户电话').fill('+33 (0)6 98.76.54.32');
  await page.getByRole('button', { name: '保存客户资料' }).click();
  await page.getByRole('dialog').waitFor({ state: 'hidden' });
  await contactRows(page).filter({ hasText: name }).getByRole('button', { name: '开始聊天' }).click();
  const head = page.getByRole('region', { name: `${name} 的聊天` }).locator('header');
  await head.getByText('+33698765432').waitFor();
  const earlier = page.getByRole('listitem').filter({ hasText: 'Thank you, Carmen' });
  await earlier.getByRole('button', { name, exact: true }).click();
  await head.getByText(contact?.phone ?? '').waitFor();

  // Nothing covers it in the smallest window, however long the name is.
  await page.setViewportSize({ width: 1024, height: 700 });
  const alias = '浙江省永康市华丰五金机电进出口有限公司采购部王经理先生';
  await ask(page, 'PATCH', `contacts/${contact?.id}/alias`, { alias });
  const named = page.getByRole('region', { name: `${alias} 的聊天` }).locator('header');
  const isWhole = await named.getByText(contact?.phone ?? '').evaluate((number) => {
    const { right, bottom } = number.getBoundingClientRect();
    return number.contains(number.ownerDocument.elementFromPoint(right - 2, bottom - 2));
  });
  expect(isWhole).toBe(true);
});

test('a chat that a phone exported is imported once, however often its file is chosen', async () => {
  const { open } = await openWorkbench();
  const page = await open();
  const text = '[15/10/2026, 08:55] Ana: Hello\n[15/10/2026, 08:56] Li Wei: a.txt (file attached)';
  const archive = await buildZip({ '_chat.txt': text, 'a.txt': 'Price list' });
  await openFileImport(page);

  await importChat(page, { name: '与 Ana 的聊天.txt', content: text });
  await expectResult(page, '部分完成：新增会话 1 · 新增消息 2 · 跳过重复 0');
  await importChat(page, { name: '与 Ana 的聊天.ZIP', content: archive });
  await expectResult(page, '导入完成：新增会话 0 · 新增消息 0 · 跳过重复 2');
  expect(await accessibilityFaults(page, '[role=dialog]')).toEqual([]);

  await page.getByRole('button', { name: '打开 Ana 的会话' }).click();
  await page.getByRole('region', { name: 'Ana 的聊天' }).getByText('Hello', { exact: true }).waitFor();
  await page.getByRole('dialog').waitFor({ state: 'hidden' });
});

test('an import goes on behind closed windows until it is cancelled, and what it stored stays', async () => {
  const { open, runtime } = await openWorkbench();
  const page = await open();
  // However slow the page is, something is left to cancel.
  const { promise: cancelled, resolve: goOn } = Promise.withResolvers<void>();
  const store = runtime.database.transaction.bind(runtime.database);
  const storing = vi.spyOn(runtime.database, 'transaction').mockImplementation(async (work) => {
    if (storing.mock.calls.length > 20) await cancelled;
    return store(work);
  });
  onTestFinished(() => storing.mockRestore());
  const lines = Array.from({ length: 40_000 }, (_, line) => `[15/10/2026, 08:55] Ben: Message ${line}`);
  await openFileImport(page);
  await importChat(page, { name: 'Ben.txt', content: lines.join('\n') });
  await page.getByRole('button', { name: '关闭界面，后台继续' }).click();
  await page.getByRole('button', { name: '历史记录 / 任务中心' }).click();
  await page.getByText('正在导入聊天记录…').waitFor();
  const answer = page.waitForResponse(/\/cancel$/);
  await page.getByRole('button', { name: '取消导入' }).click();
  await answer;
  goOn();
  await page.getByText('已停止后续批次，已保存记录保留').waitFor();

  await page.getByRole('tab', { name: '任务与覆盖范围' }).click();
  const batch = page.getByRole('region', { name: '文件导入任务' }).getByText(/^接收 40000/);
  await page.getByText('已取消', { exact: true }).waitFor();
  const [, stored] = /保存 (\d+)/.exec((await batch.textContent()) ?? '') ?? [];
  expect(Number(stored)).toBeLessThan(40_000);
});

test('a phone is asked for its earlier chats, and the user hears when they are there', async () => {
  const { open, runtime } = await openWorkbench();
  const { INITIAL_BOOTSTRAP, FULL } = proto.HistorySync.HistorySyncType;
  const whatsApp = new WhatsAppServer();
  await runtime.network.save('u_admin', await whatsApp.listen(), 'manual');
  onTestFinished(() => whatsApp.close());
  const { id } = await runtime.repository.createAccount({
    name: '北美销售',
    provider: 'whatsapp_web',
    riskAccepted: true,
    ownerUserId: 'u_admin',
  });
  const { code } = await runtime.whatsAppWeb.requestPairingCode(id, `+${whatsApp.number}`);
  await whatsApp.device.typePairingCode(code);
  const status = async () => (await runtime.repository.accountOfAnyOwner(id))?.status;
  await expect.poll(status).toBe('connected');
  whatsApp.device.history({ syncType: INITIAL_BOOTSTRAP, conversations: [] });

  const page = await open(`?accountId=${id}`);
  const centre = page.getByRole('button', { name: '历史记录 / 任务中心' });
  await centre.click();
  await page.getByRole('button', { name: '重新尝试账号历史' }).click();
  await page.getByRole('heading', { name: '北美销售 · 等待设备' }).waitFor();
  const answered = page.getByText('已请求手机恢复账号历史', { exact: false });
  await answered.waitFor();
  await page.getByRole('tab', { name: '选择文件导入' }).click();
  await page.getByRole('tab', { name: '任务与覆盖范围' }).click();
  await answered.waitFor();
  await page.getByRole('button', { name: '关闭界面，后台继续' }).click();

  const answer = { peerDataRequestSessionId: whatsApp.phoneRequests.at(-1)?.id ?? null };
  const ana = '5511987654321@s.whatsapp.net';
  const message = {
    key: { id: 'OLD', remoteJid: ana },
    message: { conversation: 'Hello' },
    messageTimestamp: 1,
  };
  const conversations = [{ id: ana, name: 'Ana Souza', messages: [{ message }] }];
  whatsApp.device.history({ syncType: FULL, progress: 100, conversations }, answer);
  await page.getByText('北美销售 的后台历史任务已结束，可在任务中心查看结果。').waitFor();
  await centre.click();
  await page.getByRole('heading', { name: '北美销售 · 本轮完成' }).waitFor();
});

async function openFileImport(page: Page) {
  await page.getByRole('button', { name: '历史记录 / 任务中心' }).click();
  await page.getByRole('tab', { name: '选择文件导入' }).click();
}

async function importChat(page: Page, { name, content }: { name: string; content: string | Buffer }) {
  const file = { name, mimeType: 'application/octet-stream', buffer: Buffer.from(content) };
  await page.getByLabel('手机聊天记录文件').setInputFiles(file);
  const self = name.startsWith('Ben') ? '文件不含本人消息（全部为客户消息）' : 'Li Wei';
  await page.getByLabel('文件中的本人').selectOption(self);
  await page.getByLabel('导入目标会话').selectOption('新建独立导入会话');
  await page.getByRole('button', { name: '确认导入' }).click();
}

async function expectResult(page: Page, text: string) {
  await page.getByLabel('聊天导入结果').getByText(text).waitFor();
}
