import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import { workbenchRepository } from '../../server/db/settings/workbench-repository.ts';
import { emptyProduct } from '../../shared/products/product.ts';
import { accessibilityFaults } from '../builders/accessibility.ts';
import { openWorkbench } from '../builders/workbench.ts';

const HOUR_MS = 3_600_000;
/** What a field takes that means the time in China. */
const inHours = (hours: number) => new Date(Date.now() + (hours + 8) * HOUR_MS).toISOString().slice(0, 16);

const figures = (page: Page) => page.getByTitle('查看明细', { exact: true });

test('each figure is as long as the list that it opens, and what is done is gone everywhere', async () => {
  const { open } = await openWorkbench();
  const page = await open('?view=overview');
  const work = page.getByRole('region', { name: '待处理' });
  const rowOf = (name: string) => work.getByRole('listitem').filter({ hasText: name });
  await rowOf('Carmen Ruiz').getByRole('button', { name: '设下一步' }).click();
  await page.getByLabel('下一步').fill('寄出样品');
  await page.getByLabel('到期时间').fill(inHours(-2));
  await page.getByRole('button', { name: '保存' }).click();
  await page.getByRole('button', { name: '逾期未完成 1' }).waitFor();
  await rowOf('寄出样品').getByText('人工任务「寄出样品」尚未完成').waitFor();

  const labels = await figures(page).evaluateAll((buttons) => buttons.map((one) => one.ariaLabel ?? ''));
  expect(labels).toHaveLength(5);
  for (const label of labels) {
    await page.getByRole('button', { name: label, exact: true }).click();
    const dialog = page.getByRole('dialog');
    const count = Number(label.split(' ').at(-1));
    await dialog.getByText(`共 ${count} `).waitFor();
    expect(await dialog.getByRole('listitem').count(), label).toBe(count);
    await page.keyboard.press('Escape');
    await dialog.waitFor({ state: 'hidden' });
  }
  expect(await accessibilityFaults(page)).toEqual([]);

  await page.getByRole('button', { name: '返回会话' }).click();
  await page.getByRole('button', { name: '今日行动：待办 1 项' }).click();
  const today = page.getByRole('region', { name: '今天要处理' });
  await today.getByRole('button', { name: '打开会话处理' }).click();
  await page.getByRole('region', { name: 'Carmen Ruiz 的聊天' }).waitFor();
  expect(await accessibilityFaults(page)).toEqual([]);

  await page.getByRole('button', { name: '客户', exact: true }).click();
  const { promise: reading, resolve: read } = Promise.withResolvers<void>();
  await page.route('**/crm/overview/work*', (route) => reading.then(() => route.continue()));
  await rowOf('寄出样品').getByRole('button', { name: '完成' }).click();
  await page.getByText('已完成「寄出样品」').waitFor();
  // Not once the list is read again: the next press would land on the row that has moved up.
  expect(await rowOf('寄出样品').count()).toBe(0);
  read();
  await page.getByRole('button', { name: '逾期未完成 0' }).waitFor();
  await page.getByRole('button', { name: '会话', exact: true }).click();
  await page.getByRole('button', { name: '今日行动：待办 0 项' }).waitFor();

  await page.getByRole('button', { name: '客户', exact: true }).click();
  await page.getByRole('button', { name: '自定义' }).click();
  await page.getByLabel('结束日期').fill('2020-01-01');
  await page.getByRole('alert').getByText('结束日期不能早于开始日期').waitFor();
});

test('a customer is made of a number, found by a part of it, and gets a next step', async () => {
  const { open } = await openWorkbench();
  const page = await open('?view=customers');
  await page.getByRole('button', { name: '新建客户' }).click();
  await page.getByLabel('号码').fill('0049 151 23456789');
  await page.getByLabel('姓名').fill('Anna Berg');
  await page.getByRole('button', { name: '保存客户' }).click();
  await page.getByText('请填写带 + 和国家码的号码').waitFor();
  await page.getByLabel('号码').fill('+49 (151) 2345-6789');
  await page.getByRole('button', { name: '保存客户' }).click();

  const drawer = page.getByRole('dialog', { name: 'Anna Berg' });
  await drawer.getByText('已关联 1 个账号，尚未开始对话').waitFor();
  await drawer.getByRole('button', { name: '设置跟进' }).click();
  await page.keyboard.type('发送目录');
  await drawer.getByLabel('到期时间').fill(inHours(-1));
  await drawer.getByLabel('人工确认阶段').selectOption('需求确认');
  await drawer.getByRole('button', { name: '保存卡点与下一步' }).click();
  await drawer.getByText('卡点与下一步已保存').waitFor();
  await drawer.getByText('人工确认 · 联系人人工设置', { exact: true }).waitFor();
  expect(await accessibilityFaults(page)).toEqual([]);
  await page.keyboard.press('Escape');
  await drawer.waitFor({ state: 'hidden' });

  await page.getByLabel('搜索客户').fill('151 234');
  await page.getByText('共 1 位客户').waitFor();
  const row = page.getByRole('row').filter({ hasText: '发送目录' });
  await row.getByText('需求确认').waitFor();
  expect(await accessibilityFaults(page)).toEqual([]);
  await row.getByRole('button', { name: '查看 Anna Berg 客户详情' }).press('Enter');
  await drawer.waitFor();
  await page.goBack();
  await drawer.waitFor({ state: 'hidden' });
  await page.goForward();
  await drawer.getByRole('button', { name: '打开会话' }).click();
  const chat = page.getByRole('region', { name: 'Anna Berg 的聊天' });
  await chat.waitFor();
  await page.waitForLoadState('networkidle');
  expect(await chat.isVisible()).toBe(true);
});

test('a stage that a model suggests is unconfirmed until a person takes it over', async () => {
  const { open, runtime } = await openWorkbench();
  const { database, repository } = runtime;
  const [account] = await repository.accountsOfAllOwners();
  const owner = account?.ownerUserId ?? '';
  const chats = await repository.listConversations(owner, null);
  const chat = chats.find(({ contactName }) => contactName === 'Carmen Ruiz');
  await database.query(
    `INSERT INTO conversation_ai_state (owner_user_id, conversation_id, result_json, updated_at)
     VALUES ($1, $2, $3, '2026')`,
    [owner, chat?.id ?? '', JSON.stringify({ stage: '样品评估', stageReason: '要样品' })],
  );
  const page = await open('?view=customers');
  await page.getByRole('button', { name: '查看 Carmen Ruiz 客户详情' }).click();
  const drawer = page.getByRole('dialog', { name: 'Carmen Ruiz' });
  await drawer.getByText('AI 建议（尚未确认）').waitFor();
  await drawer.getByRole('button', { name: '人工确认采用' }).click();
  await drawer.getByText('已人工确认阶段').waitFor();
  await drawer.getByText('AI 建议', { exact: true }).waitFor();
  expect(await drawer.getByRole('button', { name: '人工确认采用' }).isDisabled()).toBe(true);
});

test('a hint leads to where it is acted on, and one that was put away stays so for the day', async () => {
  const { open, runtime } = await openWorkbench();
  const [account] = await runtime.repository.accountsOfAllOwners();
  const products = workbenchRepository(runtime.database);
  for (const name of ['水泵', '风扇']) {
    await products.createProduct(account?.ownerUserId ?? '', { ...emptyProduct, model: name, name });
  }
  const page = await open();
  await page.getByRole('button', { name: '建议 2' }).click();
  const putAway = page.getByRole('button', { name: /^水泵.*今天不再提示/ });
  await putAway.click();
  await page.getByRole('button', { name: '建议 1' }).waitFor();
  await page.getByRole('button', { name: '撤销' }).click();
  await page.getByRole('button', { name: '建议 2' }).waitFor();
  const [tab] = await Promise.all([page.waitForEvent('popup'), page.evaluate('void open(location.href)')]);
  await tab.getByRole('button', { name: '建议 2' }).click();
  await putAway.click();
  await page.reload();
  await page.getByRole('button', { name: '建议 1' }).click();
  await page.getByRole('button', { name: '补全' }).click();
  await expect.poll(() => page.getByRole('textbox', { name: '型号' }).inputValue()).toBe('风扇');

  // Another tab knows of it, and what is put away there brings nothing back.
  await tab.getByRole('button', { name: '建议 1' }).waitFor();
  await tab.getByRole('button', { name: /^风扇.*今天不再提示/ }).click();
  await tab.reload();
  await tab.getByRole('button', { name: '建议 0' }).waitFor();
});
