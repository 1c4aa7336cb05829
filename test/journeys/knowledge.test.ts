import { readFile } from 'node:fs/promises';
import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import { accessibilityFaults } from '../builders/accessibility.ts';
import { openWorkbench } from '../builders/workbench.ts';

test('the list of what is known follows another window', async () => {
  const { open } = await openWorkbench();
  const here = await open('?view=knowledge', (fresh) => fresh.clock.install());
  const term = (page: Page) => page.getByRole('group', { name: /^CIF · / });
  const elsewhere = await open('?view=knowledge');
  for (const page of [here, elsewhere]) await page.getByRole('textbox', { name: '搜索知识' }).fill('CIF');
  await term(here).getByRole('button', { name: '停用' }).waitFor();
  await term(elsewhere).getByRole('button', { name: '停用' }).click();
  await term(elsewhere).getByText('已停用').waitFor();
  await here.clock.fastForward('00:15');
  await term(here).getByText('已停用').waitFor();
});

test('knowledge is looked up from a chat, corrected, hidden, imported and exported', async () => {
  const { open } = await openWorkbench();
  // A colour on its way to another is hard to read for a moment.
  const page = await open('', (fresh) => fresh.emulateMedia({ reducedMotion: 'reduce' }));
  const composer = page.getByRole('textbox', { name: '消息输入框' });
  await composer.fill('Our price is FOB Ningbo');
  await page.getByRole('button', { name: /^FOB — / }).click();
  const dialog = page.getByRole('dialog');
  await dialog.getByText('仅自己可见 · 不会填入或发送').waitFor();
  expect(await accessibilityFaults(page, '[role=dialog]')).toEqual([]);
  await page.keyboard.press('Escape');
  await composer.fill('');

  await page.getByRole('button', { name: '设置', exact: true }).click();
  await page.getByRole('button', { name: '知识库' }).click();
  const search = page.getByRole('textbox', { name: '搜索知识' });
  await search.fill('船上交货');
  const fob = page.getByRole('group', { name: /^FOB · / });
  await fob.getByRole('button', { name: '编辑' }).click();
  await dialog.getByLabel('详细说明（≤300字）').fill('佣金 5%');
  await dialog.getByRole('button', { name: '保存' }).click();
  await dialog.getByText('条目.data.detail 含内部财务字段').waitFor();
  await dialog.getByLabel('详细说明（≤300字）').fill('我们只报宁波港。');
  await dialog.getByRole('button', { name: '保存' }).click();
  await fob.getByText('个人修订').waitFor();
  await fob.getByRole('button', { name: '停用' }).click();
  await fob.getByText('已停用').waitFor();

  await page.getByRole('button', { name: '导入', exact: true }).click();
  await dialog.locator('input[type=file]').setInputFiles({
    name: 'terms.csv',
    mimeType: 'text/csv',
    buffer: Buffer.from('term,中文,short,detail\nZQX,自有词条,说明,我们的说明\nZQX,自有词条,说明,我们的说明'),
  });
  await dialog.getByLabel('中文名').selectOption('中文');
  await dialog.getByRole('button', { name: '预览并校验' }).click();
  await dialog.getByText('重复 · 将跳过').waitFor();
  expect(await accessibilityFaults(page, '[role=dialog]')).toEqual([]);
  await dialog.getByRole('button', { name: '确认导入' }).click();
  await page.getByText('导入完成：新增 1 条，跳过相同内容 1 条').waitFor();
  await search.fill('zqx');
  await page.getByRole('group', { name: 'ZQX · 自有词条' }).waitFor();

  const download = page.waitForEvent('download');
  await page.getByRole('button', { name: '导出 JSON' }).click();
  const exported = JSON.parse(await readFile(await (await download).path(), 'utf8'));
  const details = exported.entries.map(({ data }: { data: { detail?: string } }) => data.detail);
  expect(details).toEqual(expect.arrayContaining(['我们只报宁波港。', '我们的说明']));

  // As another account exports it that knows more than goes into one request.
  const [own] = exported.entries.filter(({ data }: { data: { term?: string } }) => data.term === 'ZQX');
  const entries = Array.from({ length: 501 }, (_, turn) => ({
    ...own,
    data: { ...own.data, term: `Z${turn}` },
  }));
  await page.getByRole('button', { name: '导入', exact: true }).click();
  await dialog.locator('input[type=file]').setInputFiles({
    name: 'vorn-knowledge.json',
    mimeType: 'application/json',
    buffer: Buffer.from(JSON.stringify({ ...exported, entries })),
  });
  await dialog.getByRole('button', { name: '预览并校验' }).click();
  await dialog.getByText('501/501 条通过校验').waitFor();
  await dialog.getByRole('button', { name: '确认导入' }).click();
  await page.getByText('导入完成：新增 501 条').waitFor();
});
