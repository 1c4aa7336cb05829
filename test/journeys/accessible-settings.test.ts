import { expect, test } from 'vitest';
import { choose, close, press, takeWalk, themes, turnTo, type Walk } from '../builders/walk.ts';

const screens: Walk = {
  选择用于聊天的账号: [press('设置')],
  此操作不可在软件中撤销: [press('更多：'), choose('管理 / 删除账号'), press('删除本机账号')],
  选择国家后填写手机号: [close, press('添加账号')],
  请先确认下方风险提示: [turnTo('二维码')],
};

test.each(themes)('everyone can use every section of the settings: %s', async (theme) => {
  const { page, faults, look } = await takeWalk(screens, theme);
  await press('返回账号列表')(page);
  const sections = page.getByRole('navigation', { name: '设置分区' }).getByRole('button');
  const reading = page.getByText('正在读取').filter({ visible: true });
  for (const section of await sections.all()) {
    await section.click();
    // What a fold holds may have folds of its own, and may still be on its way.
    const closed = page.locator('main details:not([open]) > summary').filter({ visible: true });
    const isComplete = async () => {
      const [next] = await closed.all();
      await next?.click();
      return next === undefined && (await reading.count()) === 0;
    };
    await expect.poll(isComplete).toBe(true);
    await look((await section.textContent()) ?? '');
  }
  expect([...faults]).toEqual([]);
});
