import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import { addProduct, askToSend, fillDocumentDefaults, press } from '../builders/page-steps.ts';
import { openWorkbench } from '../builders/workbench.ts';

/** What has the focus, as a screen reader would name it. */
async function expectFocus(page: Page, role: 'button' | 'textbox' | 'combobox' | 'region', name: string) {
  const place = page.getByRole(role, { name, exact: true }).and(page.locator(':focus'));
  await place.waitFor();
}

test('a quotation goes by keys from its prices into the chat, and the focus back to where it began', async () => {
  const { open } = await openWorkbench();
  const page = await open('?view=quotes&tab=documents');
  const key = (name: string) => page.keyboard.press(name);
  await fillDocumentDefaults(page);
  await addProduct(page, 'K-1');
  await addProduct(page, 'K-2');

  await page.getByRole('button', { name: '新建单据' }).focus();
  await key('Enter');
  await expectFocus(page, 'button', '报价单');
  await key('Enter');
  await expectFocus(page, 'combobox', '报价客户');
  await page.getByLabel('报价客户').selectOption({ index: 1 });
  for (const model of ['K-1', 'K-2']) await page.getByLabel(`选择 ${model}`).check();
  await page.getByLabel('送到哪里').selectOption('factory');
  await page.getByLabel('报价币种').selectOption('CNY');
  await expect.poll(() => page.getByText('核算已完成，请确认本次价格').count()).toBe(2);

  // Each confirmed price leads to the next, and the last one to what they were for.
  await page.getByRole('button', { name: '去核价' }).first().focus();
  await key('Enter');
  for (let count = 0; count < 2; count++) {
    await expectFocus(page, 'textbox', '本次报价单价');
    await key('Tab');
    await expectFocus(page, 'button', '确认此价格');
    await key('Enter');
  }
  await expectFocus(page, 'button', '预览客户报价');
  await key('Enter');

  await expectFocus(page, 'button', '发送摘要 + PDF');
  await askToSend(page, () => key('Enter'));
  await expectFocus(page, 'region', '客户将看到以下内容');
  for (let count = 0; count < 3; count++) await key('Tab');
  await expectFocus(page, 'button', '确认发送摘要 + PDF');
  await key('Enter');
  await expectFocus(page, 'button', '关闭');
  await page.getByRole('dialog').getByText('已发送', { exact: true }).waitFor();
  await key('Enter');
  await expectFocus(page, 'button', '新建单据');
});

test('a file is attached, and Enter sends it', async () => {
  const { open } = await openWorkbench();
  const page = await open();
  await page.getByRole('button', { name: 'Carmen Ruiz' }).first().click();
  await expectFocus(page, 'textbox', '消息输入框');
  await page.getByRole('button', { name: '添加图片、视频或文件' }).focus();
  const file = { name: 'prices.csv', mimeType: 'text/csv', buffer: Buffer.from('a,b') };
  await page.locator('input[type=file]').setInputFiles(file);
  await expectFocus(page, 'textbox', '消息输入框');
  await page.keyboard.press('Enter');
  await page.getByRole('article').getByText('prices.csv').waitFor();
});

test('a link that leads to another page takes the focus there', async () => {
  const { open } = await openWorkbench();
  const page = await open('?view=quotes&tab=documents');
  await addProduct(page, 'K-0');
  await press(page, '设置');
  await page.getByRole('button', { name: /诊断与备份/ }).click();
  await page.getByRole('button', { name: /去补/ }).first().focus();
  await page.keyboard.press('Enter');
  await page.getByRole('main').and(page.locator(':focus')).waitFor();
});

test('freight that was typed while a price is made is not given up unasked, nor while it is being saved', async () => {
  const { open } = await openWorkbench();
  const page = await open('?view=quotes&tab=documents');
  await addProduct(page, 'K-3');
  await press(page, '新建单据');
  await press(page, '报价单');
  await page.getByLabel('选择 K-3').check();
  await page.getByLabel('报价币种').selectOption('CNY');
  await page.locator('summary', { hasText: '内陆运费' }).click();
  await page.getByRole('button', { name: '去配置运费' }).click();
  const dialog = page.getByRole('dialog', { name: '配置运费' });
  await dialog.getByRole('button', { name: '按票费用' }).click();
  await dialog.getByLabel('目的港费用金额').fill('300');
  await dialog.getByRole('button', { name: '海运运价' }).click();
  await page.getByText('要放弃本分区未保存的配置吗？').waitFor();
  await press(page, '取消');
  expect(await dialog.getByLabel('目的港费用金额').inputValue()).toBe('300');

  const answer = Promise.withResolvers<void>();
  await page.route('**/fee-templates', async (route) => {
    if (route.request().method() === 'PUT') await answer.promise;
    await route.continue();
  });
  await dialog.getByRole('button', { name: '保存费用模板' }).click();
  const back = dialog.getByRole('button', { name: '返回报价并重新核算' });
  for (const button of [back, dialog.getByRole('button', { name: '海运运价' })]) {
    await expect.poll(() => button.isDisabled()).toBe(true);
  }
  answer.resolve();
  await back.click();
  await dialog.waitFor({ state: 'detached' });
});
