import { expect, test } from 'vitest';
import { emptyProduct, type ProductInput } from '../../shared/products/product.ts';
import { accessibilityFaults } from '../builders/accessibility.ts';
import { buildDocumentLine, buildDocumentPayload } from '../builders/documents.ts';
import { buildSentQuotation } from '../builders/sent-quotation.ts';
import { storedChats } from '../builders/stored-chats.ts';
import { openWorkbench } from '../builders/workbench.ts';

const whole: Partial<ProductInput> = {
  name: '水泵',
  hsCode: '8413',
  rebate_rate: 13,
  rebate_source: 'manual',
  exwPrice: 80,
  cartonQty: 10,
  cartonWeight: 12,
  cbm: 0.05,
};
const products: Partial<ProductInput>[] = [
  { model: 'WHOLE' },
  { model: 'NO-HS', hsCode: '' },
  { model: 'NO-BOX', cartonQty: 0 },
  { model: 'NO-CBM', cbm: 0 },
  ...['C1', 'C2', 'C3', 'C4', 'C5', 'C6'].map((model) => ({ model, exwPrice: null })),
];

test('the check counts what is missing, and each number leads to as many records', async () => {
  const { open, runtime } = await openWorkbench();
  const [conversation] = await storedChats(runtime.repository);
  if (!conversation) throw new Error('The demo has customers');
  const lines = [buildDocumentLine({ incoterm: 'CIF' })];
  const payload = buildDocumentPayload({ validUntil: '2020-01-31', lines });
  await buildSentQuotation(runtime.database, 'u_admin', conversation, { payload });

  const page = await open('?view=about');
  await page.evaluate(
    async (inputs) => {
      const headers = { 'content-type': 'application/json' };
      for (const input of inputs) {
        const body = JSON.stringify(input);
        await fetch('/quendral/api/v1/workbench/products', { method: 'POST', headers, body });
      }
    },
    products.map((product) => ({ ...emptyProduct, ...whole, ...product })),
  );
  const asked: string[] = [];
  page.on('request', (request) => {
    asked.push(new URL(request.url()).pathname);
  });
  await page.getByRole('button', { name: '诊断与备份' }).click();

  const card = page.locator('#data-health');
  await card.getByText('严重 4 项').waitFor();
  await card.getByText('建议 2 项').waitFor();
  await card.getByText('另 1 项，点「去补」查看全部').waitFor();
  // The server looks through the records; none of them is brought to the page for it.
  expect(asked.filter((path) => /\/(products|documents|lane-rates|contacts)$/.test(path))).toEqual([]);
  expect(await accessibilityFaults(page, '#data-health')).toEqual([]);

  for (const [issue, count, shown] of [
    ['产品还差 HS 编码或退税率', 1, '缺 HS 编码 / 退税率 · 1 款'],
    ['产品还差重量或体积', 2, '缺重量 / 体积 · 2 款'],
    ['产品还没填含税成本', 6, '缺含税成本 · 6 款'],
    ['客户资料还没填齐', 3, '3 位联系人 · 全部账号'],
    ['已发送的报价已过期', 1, '只看已过期且仍为已发送的报价 · 1 份'],
    ['海运运价表为空', 0, '海运运价'],
  ] as const) {
    const row = card.getByRole('heading', { name: `${issue} · ${count}` }).locator('../..');
    await row.getByRole('button', { name: '去补' }).click();
    await page.getByText(shown).filter({ visible: true }).first().waitFor();
    await page.goBack();
    await card.waitFor();
  }
});
