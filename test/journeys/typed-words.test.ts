import type { Locator, Page } from 'playwright';
import { expect, test } from 'vitest';
import { press } from '../builders/page-steps.ts';
import { openWorkbench } from '../builders/workbench.ts';

const name = 'Carmen Ruiz';
const words = '下周三前确认颜色和包装';

/** Answers the page's questions as it is told to, and counts them. */
function questionsOf(page: Page) {
  const asked = { count: 0, answer: false };
  page.on('dialog', (dialog) => {
    asked.count++;
    return asked.answer ? dialog.accept() : dialog.dismiss();
  });
  return asked;
}

async function openFile(page: Page) {
  await press(page, `管理 ${name}`);
  await page.getByRole('menuitem', { name: '查看客户档案' }).click();
  await page.getByRole('dialog', { name }).getByText('该客户在 1 个账号下有过对话').waitFor();
}

test.each<{ address: string; begin?: (page: Page) => Promise<unknown>; open: string; field: string }>([
  {
    address: 'contacts',
    begin: (page) => page.getByText('更多管理').click(),
    open: '通讯录管理',
    field: `${name} 的备注`,
  },
  { address: 'contacts', begin: openFile, open: '补录跟进', field: '跟进结果' },
  { address: 'contacts', begin: openFile, open: '新增记录', field: '说明' },
  { address: 'knowledge', open: '新增词条', field: '详细说明（≤300字）' },
])('$open: what was typed goes only after a question', async ({ address, begin, open: button, field }) => {
  const { open } = await openWorkbench();
  const page = await open(`?view=${address}`);
  const asked = questionsOf(page);
  await begin?.(page);
  const typed = page.getByLabel(field, { exact: true });
  const gone = (what: Locator) => what.waitFor({ state: 'detached' });

  await press(page, button);
  await typed.waitFor();
  await page.keyboard.press('Escape');
  await gone(typed);
  expect(asked.count).toBe(0);

  await press(page, button);
  await typed.fill(words);
  await page.keyboard.press('Escape');
  await expect.poll(() => asked.count, { timeout: 20_000 }).toBe(1);
  expect(await typed.inputValue()).toBe(words);
  asked.answer = true;
  await page.mouse.click(5, 5);
  await gone(typed);
  expect(asked.count).toBe(2);
});

test("what is typed in a customer's file is asked about once, whatever would put it away", async () => {
  const { open } = await openWorkbench();
  const page = await open('?view=customers&tab=list');
  const asked = questionsOf(page);
  const blocker = page.getByLabel('当前卡点');
  const typeBlocker = async () => {
    await press(page, `查看 ${name} 客户详情`);
    await page.getByText('卡点与下一步', { exact: true }).click();
    await blocker.fill(words);
  };
  await typeBlocker();
  const ways = [
    () => page.keyboard.press('Escape'),
    () => page.evaluate('history.back()'),
    () => press(page, '打开会话'),
  ];
  for (const [index, leave] of ways.entries()) {
    await leave();
    await expect.poll(() => asked.count).toBe(index + 1);
    expect(await blocker.inputValue()).toBe(words);
  }
  asked.answer = true;
  await page.keyboard.press('Escape');
  await blocker.waitFor({ state: 'detached' });
  expect(asked.count).toBe(ways.length + 1);

  // What is saved holds nobody back, however long the lists take to be read again.
  await typeBlocker();
  const lists = /\/customers\?.*$/;
  await page.route(lists, (route) => route.request().method() === 'GET' || route.continue());
  await press(page, '保存卡点与下一步');
  const isOpen = async () => [await page.keyboard.press('Escape'), await blocker.count()][1] === 1;
  await expect.poll(isOpen).toBe(false);
  expect(asked.count).toBe(ways.length + 1);

  await typeBlocker();
  await blocker.fill('');
  await press(page, '打开会话');
  await page.getByRole('region', { name: `${name} 的聊天` }).waitFor();
  expect(asked.count).toBe(ways.length + 2);
});
