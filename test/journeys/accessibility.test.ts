import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import { accessibilityFaults } from '../builders/accessibility.ts';
import { openWorkbench } from '../builders/workbench.ts';

type Step = (page: Page) => Promise<unknown>;

const press =
  (name: string): Step =>
  (page) =>
    page.getByRole('button', { name }).first().click();
const choose =
  (name: string): Step =>
  (page) =>
    page.getByRole('menuitem', { name }).click();
const turnTo =
  (name: string): Step =>
  (page) =>
    page.getByRole('tab', { name }).click();
const close: Step = (page) => page.keyboard.press('Escape');

const files = [
  { name: 'prices.csv', mimeType: 'text/csv', buffer: Buffer.from('a,b') },
  { name: 'setup.exe', mimeType: '', buffer: Buffer.from('MZ') },
];

/** A walk through the program: what is to be read on each screen, and the way there from the one before. */
const screens: Record<string, Step[]> = {
  'Thank you, Carmen.': [press('Carmen Ruiz')],
  该文件类型不允许发送: [(page) => page.locator('input[type=file]').setInputFiles(files)],
  '原文：': [press('搜聊天记录'), (page) => page.getByRole('textbox', { name: '统一搜索' }).fill('FOB')],
  复制消息: [(page) => page.getByRole('article').first().hover(), press('打开消息操作')],
  提醒时间: [choose('设为下一步')],
  仅自己可见: [close, press('修改客户备注')],
  标记未读: [close, press('会话菜单')],
  '从聊天列表移除这条会话？': [choose('删除会话')],
  '当前账号：': [close, press('新建聊天')],
  填写带国家区号的完整号码: [press('添加新联系人')],
  模拟客户发来消息: [close, press('模拟来信')],
  我的账号: [close, press('切换账号')],
  网络检测与关联: [close, press('使用帮助')],
  文件导入批次: [close, press('历史记录 / 任务中心')],
  手机导出时区: [turnTo('选择文件导入')],
  新入站联系人自动建档: [close, press('通讯录'), (page) => page.getByText('更多管理').click()],
  复制号码: [press('管理 Carmen Ruiz')],
  补全客户资料: [choose('编辑电话与公司')],
  发送账号: [close, press('手动添加')],
  本地备注: [close, press('通讯录管理')],
  选择用于聊天的账号: [close, press('设置')],
  此操作不可在软件中撤销: [press('更多：'), choose('管理 / 删除账号'), press('删除本机账号')],
  选择国家后填写手机号: [close, press('添加账号')],
  请先确认下方风险提示: [turnTo('二维码')],
};

test.each(['light', 'dark-navigation'])('everyone can use every screen: %s', async (theme) => {
  const { open } = await openWorkbench();
  const page = await open('', async (fresh) => {
    await fresh.emulateMedia({ reducedMotion: 'reduce' });
    await fresh.addInitScript((chosen) => localStorage.setItem('vorn-connect.appearance', chosen), theme);
  });
  const inSight = (text: string) => page.getByText(text).filter({ visible: true });
  const faults = new Set<string>();
  async function look(screen: string) {
    for (const fault of await accessibilityFaults(page)) faults.add(`${screen}: ${fault}`);
  }

  for (const [text, steps] of Object.entries(screens)) {
    for (const step of steps) await step(page);
    await inSight(text).first().waitFor();
    await look(text);
  }
  expect(await page.locator('html').getAttribute('data-color-theme')).toBe(theme);

  await press('返回账号列表')(page);
  const sections = page.getByRole('navigation', { name: '设置分区' }).getByRole('button');
  for (const section of await sections.all()) {
    await section.click();
    // What a fold holds may have folds of its own, and may still be on its way.
    const closed = page.locator('main details:not([open]) > summary').filter({ visible: true });
    const isComplete = async () => {
      const [next] = await closed.all();
      await next?.click();
      return next === undefined && (await inSight('正在读取').count()) === 0;
    };
    await expect.poll(isComplete).toBe(true);
    await look((await section.textContent()) ?? '');
  }
  expect([...faults]).toEqual([]);
});
