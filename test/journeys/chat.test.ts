import { randomUUID } from 'node:crypto';
import { rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { DomainError } from '../../shared/domain-error.ts';
import { addCrowd, addMessages } from '../builders/crowd.ts';
import { openWorkbench } from '../builders/workbench.ts';

afterEach(() => vi.restoreAllMocks());

const field = (page: Page) => page.getByRole('textbox', { name: '消息输入框' });
const received = (page: Page) => page.getByLabel('收到的消息正文');
const sent = (page: Page) => page.getByLabel('已发送消息正文');
const files = (page: Page) => page.getByRole('list', { name: /待发附件/ }).getByRole('listitem');

async function openChat(page: Page, name: string) {
  await page.getByRole('button', { name, exact: true }).click();
  await page.getByRole('region', { name: `${name} 的聊天` }).waitFor();
}

test('what a customer writes counts as unread until it has really been seen', async () => {
  const { open, runtime } = await openWorkbench();
  const page = await open('', (fresh) => fresh.clock.install());
  await page.getByRole('button', { name: '模拟来信' }).click();
  await page.getByRole('button', { name: '发送入站消息' }).click();
  const unread = page.locator('li', { hasText: 'Sofia Almeida' }).getByLabel('1 条未读');
  await unread.waitFor();
  await openChat(page, 'Sofia Almeida');
  await received(page).getByText('Can you send the latest catalog?').waitFor();
  await unread.waitFor({ state: 'detached' });

  await received(page).hover();
  await page.getByRole('button', { name: '打开消息操作' }).click();
  await page.getByRole('menuitem', { name: '设为下一步' }).click();
  const [account] = (await runtime.repository.accountsOfAllOwners()).filter(
    ({ name }) => name === '欧洲销售',
  );
  const sofia = { accountId: account?.id ?? '', displayName: 'Sofia Almeida', phone: '+351210550147' };
  await runtime.demo.simulateInbound({ ...sofia, body: 'Hello?' });
  await received(page).getByText('Hello?').waitFor();
  await unread.waitFor();
  // Whatever is seen is told within a second, and so before the next request.
  const next = page.waitForRequest(/\/read$|\?next$/);
  await page.clock.runFor(1000);
  await page.evaluate(() => fetch('?next'));
  expect((await next).url()).toMatch(/\?next$/);
  await page.getByRole('button', { name: '保存下一步' }).click();
  await unread.waitFor({ state: 'detached' });

  await page.getByRole('button', { name: '待跟进' }).click();
  // What the analysis suggests for a chat that was merely opened is nobody's plan.
  await expect.poll(() => page.getByRole('list', { name: '会话列表' }).getByRole('listitem').count()).toBe(1);
});

test('by keyboard a chat is found and answered; an unread mark is taken back by whoever sees its end', async () => {
  const { open } = await openWorkbench();
  const page = await open();
  await page.getByRole('button', { name: '新建聊天' }).click();
  await page.getByRole('button', { name: '添加新联系人' }).click();
  await page.getByLabel('新增客户名称').fill('Nora Lind');
  await page.getByLabel('新增客户号码').fill('\u202A+46 (0)10 / 138 00 00\u202C');
  await page.keyboard.press('Enter');
  await page.getByRole('region', { name: 'Nora Lind 的聊天' }).waitFor();
  const row = page.locator('li', { hasText: 'Nora Lind' });
  async function markUnread() {
    await row.hover();
    await row.getByRole('button', { name: 'Nora Lind 会话菜单' }).click();
    await page.getByRole('menuitem', { name: '标记未读' }).click();
    await row.getByLabel('1 条未读').waitFor();
  }

  // First a chat in which nobody has written yet, then one with the user's own words only.
  for (const text of ['Hello Nora', 'Any news?']) {
    await markUnread();
    await page.getByRole('textbox', { name: '统一搜索' }).fill('nora');
    await page.keyboard.press('ArrowDown');
    await page.keyboard.press('Enter');
    await field(page).and(page.locator(':focus')).waitFor();
    await row.getByLabel('1 条未读').waitFor({ state: 'detached' });
    await page.keyboard.type(text);
    await page.keyboard.press('Enter');
    await sent(page).getByText(text).waitFor();
  }

  await page.getByRole('button', { name: '搜聊天记录' }).click();
  await page.getByRole('textbox', { name: '统一搜索' }).fill('n');
  const secondHit = page.getByRole('button', { name: /Any news/ });
  await secondHit.waitFor();
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('ArrowDown');
  await secondHit.and(page.locator(':focus')).waitFor();
});

test('two chats send side by side, and a text whose answer was lost arrives once', async () => {
  const { open } = await openWorkbench();
  const page = await open();
  const ids: string[] = [];
  const { promise: release, resolve: answer } = Promise.withResolvers<void>();
  await page.route(/\/messages$/, async (route) => {
    if (route.request().method() !== 'POST') return route.continue();
    const isFirst = ids.push(route.request().postDataJSON().clientMessageId) === 1;
    const response = await route.fetch();
    await release;
    return isFirst ? route.abort() : route.fulfill({ response });
  });

  await openChat(page, 'Carmen Ruiz');
  // Whoever opens a chat is about to answer.
  await page.keyboard.type('The price is USD 4.20');
  await page.keyboard.press('Enter');
  await openChat(page, 'Oliver Bennett');
  await field(page).fill('Two weeks');
  await field(page).press('Enter');
  await expect.poll(() => ids.length).toBe(2);
  answer();
  await sent(page).getByText('Two weeks').waitFor();
  await field(page).and(page.locator(':focus')).waitFor();

  await openChat(page, 'Carmen Ruiz');
  // The chat shows that the text is there, so the field no longer offers to send it.
  await sent(page).getByText('The price is USD 4.20').waitFor();
  await expect.poll(() => field(page).inputValue()).toBe('');
  await page.getByRole('alert').waitFor({ state: 'detached' });
  expect(ids.length).toBe(2);
});

test('while the line to all customers hangs, every chat can be read, and each gets its message once', async () => {
  const { open, runtime } = await openWorkbench();
  const [account] = (await runtime.repository.accountsOfAllOwners()).filter(
    ({ name }) => name === '欧洲销售',
  );
  const send = runtime.demo.sendMessage.bind(runtime.demo);
  const { promise: line, resolve: restoreLine } = Promise.withResolvers<void>();
  const asked = vi.spyOn(runtime.demo, 'sendMessage').mockImplementation(async (command) => {
    await line;
    return send(command);
  });
  const buyers = Array.from({ length: 7 }, (_, index) => `Buyer ${index + 1}`);
  for (const [index, displayName] of buyers.entries()) {
    const phone = `+3512105501${index + 10}`;
    await runtime.demo.simulateInbound({
      accountId: account?.id ?? '',
      displayName,
      phone,
      body: `I am ${displayName}`,
    });
  }
  const page = await open();
  for (const name of buyers) {
    await openChat(page, name);
    await received(page).getByText(`I am ${name}`).waitFor();
    await page.keyboard.type(`Hello ${name}`);
    await page.keyboard.press('Enter');
    await sent(page).getByText(`Hello ${name}`).waitFor();
  }
  await page.keyboard.type('And one more');
  await page.keyboard.press('Enter');
  await openChat(page, 'Carmen Ruiz');
  await received(page).first().waitFor();
  await page.reload();
  await received(page).first().waitFor();
  restoreLine();
  const arrived = () => asked.mock.calls.map(([{ body }]) => body).toSorted();
  await expect.poll(arrived).toEqual(['And one more', ...buyers.map((name) => `Hello ${name}`)]);
  await page.getByText('发送中').waitFor({ state: 'detached' });
});

test('files are dropped, pasted and chosen; what fails keeps its reason, and the rest goes out', async () => {
  const { open } = await openWorkbench();
  const page = await open();
  await openChat(page, 'Oliver Bennett');
  const transfer = (...given: [name: string, content: string, type: string][]) =>
    field(page).evaluateHandle(({ ownerDocument }, list) => {
      const data = new ownerDocument.defaultView.DataTransfer();
      for (const [name, content, type] of list) data.items.add(new File([content], name, { type }));
      return data;
    }, given);

  const dropped = await transfer(['offer.pdf', 'PDF', ''], ['setup.exe', 'MZ', ''], ['empty.txt', '', '']);
  await field(page).dispatchEvent('dragover', { dataTransfer: dropped });
  await page.getByText('松开即可添加').waitFor();
  await field(page).dispatchEvent('drop', { dataTransfer: dropped });
  expect(await page.getByRole('alert').textContent()).toContain(
    'setup.exe：该文件类型不允许发送；empty.txt：文件为空，无法发送',
  );

  // The server takes no picture that does not call itself one.
  const pasted = await transfer(['photo.png', 'not a picture', 'text/plain']);
  await field(page).evaluate((element, clipboardData) => {
    const { ClipboardEvent } = element.ownerDocument.defaultView;
    element.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
  }, pasted);
  await page
    .locator('input[type=file]')
    .setInputFiles({ name: 'prices.csv', mimeType: 'text/csv', buffer: Buffer.from('a,b') });
  expect(await files(page).count()).toBe(3);

  await field(page).fill('Our offer');
  await field(page).press('Enter');
  await sent(page).getByText('Our offer').waitFor();
  await page.getByRole('alert').getByText('图片附件的 MIME 类型无效').waitFor();
  expect(await files(page).allTextContents()).toEqual([
    expect.stringContaining('发送失败，可重试'),
    expect.stringContaining('prices.csv'),
  ]);
  await page.getByRole('button', { name: '移除附件 photo.png' }).click();
  await page.getByRole('button', { name: '发送输入框内容' }).click();
  await page.getByRole('article').getByText('prices.csv').waitFor();
  await files(page).waitFor({ state: 'detached' });

  const path = join(tmpdir(), `prices-${randomUUID()}.csv`);
  writeFileSync(path, 'a,b');
  onTestFinished(() => rmSync(path));
  await page.locator('input[type=file]').setInputFiles(path);
  await files(page).waitFor();
  writeFileSync(path, 'a,b,c');
  await field(page).press('Enter');
  await page.getByRole('alert').getByText('文件添加后有改动，请移除后重新添加').waitFor();
  await page.getByRole('button', { name: /移除附件/ }).click();

  // The desktop shell hands over what was copied in the file manager.
  await page.evaluate(() => {
    const bytes = new Uint8Array([1]);
    const copied = {
      files: [{ name: 'copied.txt', bytes, lastModified: 0 }],
      errors: ['folder：不是可发送的文件'],
    };
    Object.assign(globalThis, { vornClipboard: { hasFiles: () => true, readFiles: async () => copied } });
  });
  await field(page).press('Control+v');
  await files(page).getByText('copied.txt').waitFor();
  await page.getByRole('alert').getByText('folder：不是可发送的文件').waitFor();
});

test('what a channel refused goes out once, from the field or from the notices', async () => {
  const { open, runtime } = await openWorkbench();
  const outsideWindow = new DomainError('TEMPLATE_REQUIRED', 409, '客户超过 24 小时没有来信');
  const sendMessage = vi.spyOn(runtime.demo, 'sendMessage').mockRejectedValueOnce(outsideWindow);
  vi.spyOn(runtime.demo, 'sendMedia').mockRejectedValueOnce(
    new DomainError('META_MEDIA_REJECTED', 422, '拒绝'),
  );
  const page = await open();
  await openChat(page, 'Carmen Ruiz');
  await page.keyboard.type('Are you still there?');
  await page.keyboard.press('Enter');
  await page.getByRole('alert').getByText('24 小时').waitFor();
  expect(await field(page).inputValue()).toBe('Are you still there?');
  await page.getByRole('article').getByText('发送失败，可重试').waitFor();
  await page.keyboard.press('Enter');
  await page.getByRole('article').getByText('发送失败，可重试').waitFor({ state: 'detached' });
  await expect.poll(() => field(page).inputValue()).toBe('');
  expect(await sent(page).getByText('Are you still there?').count()).toBe(1);

  const offer = { name: 'offer.txt', mimeType: 'text/plain', buffer: Buffer.from('4.20') };
  await page.locator('input[type=file]').setInputFiles(offer);
  await page.keyboard.press('Enter');
  await files(page).getByText('已保留在发送队列').waitFor();
  // The notice of the text may still stand there.
  const notices = page.getByRole('region', { name: '提醒' });
  await notices.getByText('附件 offer.txt').waitFor();
  page.once('dialog', (dialog) => dialog.accept());
  await notices.getByRole('button', { name: '重试发送' }).click();
  await files(page).waitFor({ state: 'detached' });
  await field(page).fill('Our offer');
  await field(page).press('Enter');
  await sent(page).getByText('Our offer').waitFor();
  await expect
    .poll(() => sendMessage.mock.calls.map(([{ body }]) => body))
    .toEqual(['Are you still there?', 'Are you still there?', 'Our offer']);
});

test('a file that waits for a lost line can be removed and never leaves, and the field stays usable', async () => {
  const { open, runtime } = await openWorkbench();
  const send = runtime.demo.sendMedia.bind(runtime.demo);
  const sendMedia = vi.spyOn(runtime.demo, 'sendMedia').mockImplementationOnce(async (command) => {
    const message = await send(command);
    await runtime.demo.disconnect(command.accountId);
    return message;
  });
  const page = await open();
  await openChat(page, 'Oliver Bennett');
  const chosen = ['first.txt', 'second.txt'].map((name) => ({
    name,
    mimeType: 'text/plain',
    buffer: Buffer.from(name),
  }));
  await page.locator('input[type=file]').setInputFiles(chosen);
  await field(page).press('Enter');
  await expect.poll(() => files(page).allTextContents()).toEqual([expect.stringMatching(/second.*等待发送/)]);
  await page.getByRole('button', { name: '移除附件 second.txt' }).click();
  await files(page).waitFor({ state: 'detached' });
  await field(page).fill('The line was down');
  await runtime.demo.connect(sendMedia.mock.calls[0]?.[0].accountId ?? '');
  await page.getByRole('button', { name: '发送输入框内容' }).click();
  await sent(page).getByText('The line was down').waitFor();
  await page.getByText('发送中').waitFor({ state: 'detached' });
  expect(sendMedia.mock.calls.map(([{ fileName }]) => fileName)).toEqual(['first.txt']);
});

test('a chat that was put away opens again only when it is asked for', async () => {
  const { open } = await openWorkbench();
  const page = await open();
  await openChat(page, 'Oliver Bennett');
  const address = page.url();
  await page.getByRole('button', { name: 'Oliver Bennett', exact: true }).click({ button: 'right' });
  await page.getByRole('menuitem', { name: '删除会话' }).click();
  await page.getByRole('button', { name: '移除会话' }).click();
  await page.getByText('从左侧选择一个客户开始').waitFor();

  await page.goto(address);
  await page.getByRole('region', { name: /的聊天/ }).waitFor();
  expect(await page.getByRole('region', { name: 'Oliver Bennett 的聊天' }).count()).toBe(0);
  await page.getByRole('button', { name: '更多会话筛选' }).click();
  await page.getByRole('menuitem', { name: '已移除' }).click();
  await page.getByRole('button', { name: '恢复', exact: true }).click();
  await page.getByRole('region', { name: 'Oliver Bennett 的聊天' }).waitFor();
});

test('messages that could not be read are asked for again, and nobody takes the chat for an empty one', async () => {
  const { open } = await openWorkbench();
  const page = await open();
  await openChat(page, 'Oliver Bennett');
  const reading = /\/messages\b/;
  await page.route(reading, (route) => route.abort());
  await openChat(page, 'Carmen Ruiz');
  const chat = page.getByRole('region', { name: 'Carmen Ruiz 的聊天' });
  await chat.getByRole('alert').getByText('连接中断').waitFor();
  expect(await chat.getByText('暂无消息').count()).toBe(0);
  await page.unroute(reading);
  await chat.getByRole('button', { name: '重试' }).click();
  await received(page).first().waitFor();
});

test('a chat that cannot be drawn offers to try again, and keeps what was typed', async () => {
  const { open } = await openWorkbench();
  const page = await open();
  await openChat(page, 'Carmen Ruiz');
  await field(page).fill('Half a sent');
  const oliver = page.getByRole('button', { name: 'Oliver Bennett', exact: true });
  const format = await oliver.evaluateHandle((button) => {
    const { prototype } = Intl.DateTimeFormat;
    const working = Object.getOwnPropertyDescriptor(prototype, 'format') ?? {};
    const get = () => {
      throw new Error('No dates today');
    };
    Object.defineProperty(prototype, 'format', { ...working, get });
    // At once: the chat may be drawn anew by itself at any time.
    button.click();
    return working;
  });
  await page.getByRole('alert').getByText('聊天暂时无法显示').waitFor();
  await page.evaluate((working) => {
    Object.defineProperty(Intl.DateTimeFormat.prototype, 'format', working);
  }, format);
  await page.getByRole('button', { name: '重新加载' }).click();
  await openChat(page, 'Carmen Ruiz');
  expect(await field(page).inputValue()).toBe('Half a sent');
});

test('among thousands of messages and chats only what is seen is drawn, and a place is found again', async () => {
  const { open, runtime } = await openWorkbench();
  // A translation that comes late would move the place.
  await runtime.repository.updateTranslationPreference({ autoTranslate: false }, 'u_admin');
  const address = await addMessages(runtime, 'Diego Morales', 10_000);
  await addCrowd(runtime, address, 10_000);
  const { promise: whole, resolve: readWhole } = Promise.withResolvers<void>();
  const crowded = await open(address, (fresh) =>
    fresh.route(/\/messages$/, (route) => whole.then(() => route.continue())),
  );
  const newest = received(crowded).getByText('Diego Morales 10000', { exact: true });
  await newest.click({ trial: true });
  const end = await newest.boundingBox();
  const answer = crowded.waitForResponse(/\/messages$/);
  readWhole();
  await (await answer).finished();
  expect(await crowded.locator('main *').count()).toBeLessThan(1500);

  await crowded.getByRole('button', { name: '搜聊天记录' }).click();
  await crowded.getByRole('textbox', { name: '统一搜索' }).fill('Diego Morales');
  await crowded.getByRole('button', { name: /Diego Morales 10000$/ }).waitFor();
  await crowded.getByRole('textbox', { name: '统一搜索' }).fill('Diego Morales 4321');
  const hit = crowded.getByRole('button', { name: /Diego Morales 4321$/ });
  await hit.waitFor();
  await expect.poll(() => newest.boundingBox()).toEqual(end);
  await hit.click();
  const found = received(crowded).getByText('Diego Morales 4321', { exact: true });
  await found.click({ trial: true });
  const place = await found.boundingBox();
  await crowded.getByRole('button', { name: '设置' }).click();
  await crowded.getByRole('heading', { level: 1, name: '账号' }).waitFor();
  await crowded.getByRole('button', { name: '会话', exact: true }).click();
  await expect.poll(() => found.boundingBox()).toEqual(place);

  await crowded.getByRole('button', { name: 'Diego Morales', exact: true }).focus();
  await crowded.keyboard.press('Home');
  await crowded.keyboard.press('Enter');
  await crowded.getByRole('region', { name: 'Customer 1 的聊天' }).waitFor();
});
