import { expect, test } from 'vitest';
import { accessibilityFaults } from '../builders/accessibility.ts';
import { message, models, openChat, openTranslating, receive } from '../builders/translating-workbench.ts';

test('a message is explained in three lines, for one call however often they are opened', async () => {
  const workbench = await openTranslating();
  const { page } = workbench;
  await openChat(page, 'Oliver Bennett');
  await receive(workbench, 'Oliver Bennett', 'Is 4.40 your best price?');
  const asked = message(page, 'Is 4.40 your best price?');
  const explanation = asked.getByRole('region', { name: '消息解释，仅你可见' });
  const toggle = () => asked.getByRole('button', { name: '解释', exact: true }).click();
  await toggle();
  await explanation.getByText('可能正在比较供应商').waitFor();
  expect(await accessibilityFaults(page)).toEqual([]);
  await toggle();
  await explanation.waitFor({ state: 'detached' });
  await toggle();
  await explanation.getByText('可能正在比较供应商').waitFor();
  expect(models.calls({ feature: 'explanation' })).toHaveLength(1);
  await explanation.getByRole('button', { name: '查看会话澄清草稿' }).click();
  await page.getByRole('region', { name: 'AI 草稿' }).getByText('仅你可见').waitFor();
  await explanation.getByRole('button', { name: '新建报价（手动选产品）' }).click();
  await page.getByRole('dialog', { name: '新建单据' }).waitFor();
});
