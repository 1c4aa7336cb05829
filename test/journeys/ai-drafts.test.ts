import { expect, test } from 'vitest';
import { accessibilityFaults } from '../builders/accessibility.ts';
import { field, message, models, openChat, openTranslating } from '../builders/translating-workbench.ts';

const answer = {
  stage: '比价',
  stageReason: '客户在比较报价',
  concern: '价格与交期',
  missing: ['需要多少数量', '目标价是多少'],
  drafts: [
    {
      tone: 'steady',
      text: 'EN: Which colour do you need for the lamps?\nZH: 您需要什么颜色的灯？',
      note: '确认需求',
    },
    {
      tone: 'push',
      text: 'EN: Would you like to see a sample of the lamp first?\nZH: 您想先看样品吗？',
      note: '推进样品',
    },
  ],
  refs: [],
};

test('a draft is asked for, given up, adopted, kept as knowledge and sent by hand', async () => {
  const { page } = await openTranslating();
  await openChat(page, 'Oliver Bennett');
  const panel = page.getByRole('region', { name: 'AI 草稿' });
  models.answer({ hang: true }, { feature: 'draft' });
  await page.getByRole('button', { name: '帮我想想' }).click();
  const call = await models.nextCall({ feature: 'draft' });
  await panel.getByRole('button', { expanded: true }).and(page.locator(':focus')).waitFor();
  await panel.getByRole('button', { name: '取消生成' }).click();
  const generate = panel.getByRole('button', { name: '生成草稿' });
  await generate.waitFor();
  await expect.poll(() => call.abandonedAt).not.toBeNull();

  await panel.getByLabel('中文对照').click();
  await expect.poll(() => panel.getByLabel('中文对照').isChecked()).toBe(true);
  models.answer({ content: answer }, { feature: 'draft' });
  await generate.click();
  await panel.getByText('您需要什么颜色的灯？').waitFor();
  await panel.getByText('目标价是多少').waitFor();
  expect(await accessibilityFaults(page)).toEqual([]);

  await field(page).fill('Hello Oliver');
  await panel.getByRole('button', { name: '采用英文 · 填入编辑' }).first().click();
  await expect
    .poll(() => field(page).inputValue())
    .toBe('Hello Oliver\nWhich colour do you need for the lamps?');
  await page.getByText('来源：AI 草稿').waitFor();
  // The next draft will be in another language, this one stays as it is.
  const language = page.getByRole('button', { name: /客户语言/ });
  await language.click();
  await page.getByRole('option', { name: /法语/ }).click();
  await expect.poll(() => language.textContent()).toContain('法语');
  await page.getByText('发送：英语 · 输入框内容（Enter）').waitFor();
  await field(page).focus();
  await page.keyboard.press('Enter');
  await message(page, 'Hello Oliver').waitFor();
  await page.getByText('来源：AI 草稿').waitFor({ state: 'detached' });
  // What was sent is part of the chat now: the draft has done its work.
  await panel.getByText('AI 草稿 · 点击展开').waitFor();
  await page.getByRole('button', { name: '设置', exact: true }).click();
  await page.getByRole('button', { name: /翻译与 AI/ }).click();
  await page.getByText('100 %').waitFor();
});

test('a chat that the user leaves keeps the language picked for it, and gives up its draft', async () => {
  const { page } = await openTranslating();
  await openChat(page, 'Oliver Bennett');
  const language = page.getByRole('button', { name: /客户语言/ });
  await language.click();
  await page.getByRole('option', { name: /法语/ }).click();
  await expect.poll(() => language.textContent()).toContain('法语');
  models.answer({ hang: true }, { feature: 'draft' });
  await page.getByRole('button', { name: '帮我想想' }).click();
  const draft = await models.nextCall({ feature: 'draft' });
  await openChat(page, 'Carmen Ruiz');
  // Nobody pays for a draft that nobody waits for.
  await expect.poll(() => draft.abandonedAt).not.toBeNull();
  await expect.poll(() => language.textContent()).not.toContain('法语');
  await openChat(page, 'Oliver Bennett');
  await expect.poll(() => language.textContent()).toContain('法语');
});
