import { expect, test } from 'vitest';
import { accessibilityFaults } from '../builders/accessibility.ts';
import { message, openChat, openTranslating, receive } from '../builders/translating-workbench.ts';

test('reception is switched on, prepares a reply, and sends what was confirmed', async () => {
  const workbench = await openTranslating();
  const { page } = workbench;
  await page.getByRole('button', { name: '设置', exact: true }).click();
  await page.getByRole('button', { name: /翻译与 AI/ }).click();
  const card = page.locator('#reception');
  await card.getByRole('button', { name: '开启 AI 接待' }).click();
  await card.getByText('请先选择已配置的 AI 模型').waitFor();
  await card.getByLabel('接待模型').selectOption({ label: 'Ours · m-1' });
  for (const account of await card.getByRole('checkbox', { name: /在线/ }).all()) await account.check();
  await card.getByLabel('公司与产品补充资料').fill('We make lamps.');
  await card.getByRole('button', { name: '保存设置' }).click();
  await card.getByText('AI 接待已关闭。').waitFor();
  await card.getByText('对外资料 · 来源与有效期（0）').click();
  await card.getByRole('button', { name: '添加资料' }).click();
  await card.getByLabel('资料正文').fill('Samples are free.');
  await card.getByRole('button', { name: '开启 AI 接待' }).click();
  await card.getByText('请检查当前分区：请填写此项').waitFor();
  await card.getByLabel('来源').fill('Policy 3');
  await card.getByLabel('失效日期').fill('2999-12-31');
  await card.getByRole('button', { name: '开启 AI 接待' }).click();
  await card.getByText('设置已生效，等待客户新消息。').waitFor();
  expect(await accessibilityFaults(page)).toEqual([]);

  await page.getByRole('button', { name: '会话', exact: true }).click();
  await openChat(page, 'Oliver Bennett');
  await page.getByRole('button', { name: 'AI 接待 · 人工确认' }).waitFor();
  await receive(workbench, 'Oliver Bennett', 'Do you have lamps?');
  await page.getByRole('button', { name: 'AI 待确认发送' }).click();
  const dialog = page.getByRole('dialog', { name: '客户 AI 接待' });
  await dialog.getByText('Thank you for your message.').waitFor();
  expect(await accessibilityFaults(page)).toEqual([]);
  await dialog.getByRole('button', { name: '确认发送这条回复并接管' }).click();
  await dialog.getByText('业务员已确认发送，客户由人工接管').waitFor();
  await dialog.getByRole('button', { name: '关闭弹窗' }).click();
  await message(page, 'Thank you for your message.').waitFor();
  await page.getByRole('button', { name: '人工接管' }).waitFor();

  await page.getByRole('button', { name: '设置', exact: true }).click();
  await page.getByRole('button', { name: /翻译与 AI/ }).click();
  // They were answered; whoever writes again waits for a person.
  await card.getByText('待人工处理 · 0').waitFor();
  await receive(workbench, 'Oliver Bennett', 'In red, please');
  await card.getByText('待人工处理 · 1').waitFor();
  await card.getByRole('button', { name: 'Oliver Bennett' }).click();
  await page.getByRole('region', { name: 'Oliver Bennett 的聊天' }).waitFor();
});
