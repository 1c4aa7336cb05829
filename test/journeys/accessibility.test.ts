import { describe, expect, test } from 'vitest';
import { choose, close, press, takeWalk, themes, turnTo, type Walk } from '../builders/walk.ts';

const files = [
  { name: 'prices.csv', mimeType: 'text/csv', buffer: Buffer.from('a,b') },
  { name: 'setup.exe', mimeType: '', buffer: Buffer.from('MZ') },
];

const chat: Walk = {
  'Thank you, Carmen.': [press('Carmen Ruiz')],
  该文件类型不允许发送: [(page) => page.locator('input[type=file]').setInputFiles(files)],
  '原文：': [press('搜聊天记录'), (page) => page.getByRole('textbox', { name: '统一搜索' }).fill('FOB')],
  复制消息: [(page) => page.getByRole('article').first().hover(), press('打开消息操作')],
  提醒时间: [choose('设为下一步')],
  仅自己可见: [close, press('修改客户备注')],
  标记未读: [close, press('会话菜单')],
  '从聊天列表移除这条会话？': [choose('删除会话')],
};

const aroundTheChat: Walk = {
  '当前账号：': [press('新建聊天')],
  填写带国家区号的完整号码: [press('添加新联系人')],
  模拟客户发来消息: [close, press('模拟来信')],
  我的账号: [close, press('切换账号')],
  网络检测与关联: [close, press('使用帮助')],
  文件导入批次: [close, press('历史记录 / 任务中心')],
  手机导出时区: [turnTo('选择文件导入')],
};

const addressBook: Walk = {
  新入站联系人自动建档: [press('通讯录'), (page) => page.getByText('更多管理').click()],
  复制号码: [press('管理 Carmen Ruiz')],
  补全客户资料: [choose('编辑电话与公司')],
  发送账号: [close, press('手动添加')],
  本地备注: [close, press('通讯录管理')],
};

const workbench: Walk = {
  请选择单据类型: [press('报价'), press('新建单据')],
  选中的产品在这里逐个核价: [press('报价单')],
};

describe.each(themes)('in the colours "%s" everyone can use', (theme) => {
  test.each([
    ['the chat', chat],
    ['what opens beside it', aroundTheChat],
    ['the address book', addressBook],
    ['a new quotation', workbench],
  ])('%s', async (_, walk) => {
    const { faults } = await takeWalk(walk, theme);
    expect([...faults]).toEqual([]);
  });
});
