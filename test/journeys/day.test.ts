import type { Page } from 'playwright';
import { afterAll, expect, test } from 'vitest';
import type { TradeDocument } from '../../shared/documents/document-types.ts';
import type { QuotationDraft } from '../../shared/quotation/quotation-draft.ts';
import { DataSafety } from '../../tools/data-safety/data-safety.ts';
import { newDataRoot } from '../builders/api-process.ts';
import { api, askToSend, fillDocumentDefaults, press } from '../builders/page-steps.ts';
import { openRunningWorkbench } from '../builders/running-workbench.ts';
import { startModelServer } from '../stand-ins/model-server.ts';
import { startPricingServices } from '../stand-ins/pricing-services.ts';

const models = await startModelServer();
afterAll(() => models.close());

const customer = 'Mariana Costa';
const priceList = '型号,品名,EXW 基价,每箱件数,每箱体积,每箱毛重\nTH-500,Garrafa térmica,26.5,24,0.05,12\n';
const documents = (page: Page) => api<TradeDocument[]>(page, 'GET', 'documents');
const numbers = async (page: Page) => (await documents(page)).map(({ number, status }) => [number, status]);

/** What is set up before the first customer writes. */
async function prepare(page: Page) {
  await api(page, 'PUT', '../ai/endpoint-access', { allowPrivateAiEndpoints: true });
  await api(page, 'POST', '../ai/providers', {
    name: 'Ours',
    baseUrl: models.url,
    apiKey: 'key',
    model: 'm-1',
  });
  await api(page, 'PUT', '../translation/preferences', { providerId: null, autoTranslate: true });
  await fillDocumentDefaults(page, {
    leadTime: '30 dias',
    settlementInstructions: 'Dados bancários por carta',
  });
}

async function hear(page: Page, body: string, read: string) {
  models.answer({ content: read }, { textIncludes: body });
  const [account] = await api<{ id: string }[]>(page, 'GET', '../accounts');
  const from = { accountId: account?.id, displayName: customer, phone: '+5513991234567' };
  await api(page, 'POST', '../demo/inbound', { ...from, body });
}

async function openChat(page: Page) {
  await page.getByRole('button', { name: customer, exact: true }).click();
  await page.getByRole('region', { name: `${customer} 的聊天` }).waitFor();
}

/** The server does what this request asks, and dies before it can say so. */
async function crashAfter(
  page: Page,
  address: string,
  crash: () => Promise<void>,
  work: () => Promise<void>,
) {
  const crashed = Promise.withResolvers<void>();
  let isFirst = true;
  await page.route(address, async (route) => {
    if (route.request().method() !== 'POST' || !isFirst) return route.fallback();
    isFirst = false;
    await route.fetch();
    await crash();
    await route.abort();
    crashed.resolve();
  });
  await work();
  await crashed.promise;
}

test('a salesperson’s day, from the first hello to the contract, outlives its server and comes back from its backup', async () => {
  const services = await startPricingServices();
  services.known.dollar = { CNY: 7.2 };
  const outside = {
    EXCHANGE_RATE_URL: services.url,
    AMAP_BASE_URL: services.url,
    HSCIQ_BASE_URL: services.url,
  };
  const root = newDataRoot();
  const { open, crash, stop } = await openRunningWorkbench(root, outside);
  const page = await open();
  await prepare(page);
  await page.reload();

  // The customer is read in Chinese, and answered in Portuguese: with a draft, then with a text of one's own.
  await hear(page, 'Olá! Vocês vendem garrafas?', '你好！你们卖保温瓶吗？');
  await openChat(page);
  await page.getByText('你好！你们卖保温瓶吗？').waitFor();
  const draft = (tone: string, text: string) => ({ tone, text, note: '确认需求' });
  models.answer(
    {
      content: {
        stage: '询盘',
        stageReason: '客户在询价',
        concern: '价格',
        missing: ['数量'],
        refs: [],
        drafts: [
          draft('steady', 'Olá! De que cor precisa?'),
          draft('push', 'Olá! Quantas garrafas precisa?'),
        ],
      },
    },
    { feature: 'draft' },
  );
  await press(page, '帮我想想');
  await page.getByRole('button', { name: '采用葡萄牙语 · 填入编辑' }).first().click();
  const field = page.getByRole('textbox', { name: '消息输入框' });
  await expect.poll(() => field.inputValue()).toContain('De que cor precisa?');
  await field.press('Enter');
  await page.getByLabel('已发送消息正文').getByText('De que cor precisa?').waitFor();
  models.answer({ content: 'O preço segue hoje.' }, { textIncludes: '今天发价格' });
  await field.fill('今天发价格');
  await press(page, '翻译草稿');
  await press(page, '使用葡萄牙语译文');
  await field.press('Enter');
  await page.getByLabel('已发送消息正文').getByText('O preço segue hoje.').waitFor();

  // From the supplier's list to a price in Santos.
  await press(page, '报价');
  await page.getByRole('tab', { name: '产品库' }).click();
  await press(page, '上传文档');
  await page
    .getByLabel('产品资料')
    .setInputFiles({ name: '价目表.csv', mimeType: '', buffer: Buffer.from(priceList) });
  await press(page, '读取并预览');
  await press(page, '确认映射，生成待确认草稿');
  await press(page, '核实并确认');
  await press(page, '确认此条入库');
  await page.getByText('没有待确认草稿').waitFor();
  await press(page, '关闭弹窗');
  await press(page, '会话');
  await press(page, '新建单据');
  await press(page, '报价单');
  await crashAfter(page, '**/quotation-drafts', crash, async () => {
    await page.getByLabel('选择 TH-500').check();
    await page.getByLabel('TH-500 报价数量').fill('1200');
    await page.getByLabel('送到哪里').selectOption('destinationPort');
    await page.getByLabel('报价目的地').fill('Santos');
    await page.getByLabel('单据语言').selectOption('pt');
  });
  await press(page, '保存内部核算');
  await page.getByText('已保存 · ').waitFor();
  expect(await api<QuotationDraft[]>(page, 'GET', 'quotation-drafts')).toMatchObject([
    { destination: 'Santos', language: 'pt', lines: [{ qty: 1200 }] },
  ]);
  const missing = page.getByRole('region', { name: '价格确认检查' });
  for (const [cost, name, amount] of [
    ['海运起运港和目的港', '起运港', 'Ningbo'],
    ['国际运输费用', '手填海运费 / 本票', '380'],
    ['出口报关费', '报关 / 单', '300'],
    ['起运港杂费', '港杂 / 单', '450'],
    ['内陆运费', '内陆运费 / 单', '600'],
  ] as const) {
    const blocker = missing.getByRole('paragraph').filter({ hasText: cost });
    await blocker.getByRole('button').click();
    await page.getByRole('textbox', { name, exact: true }).fill(amount);
    await blocker.waitFor({ state: 'detached' });
  }

  // The customer wants it for less, and gets it in writing.
  await page.getByLabel('客户要求降幅').fill('5');
  await page.getByText('未低于底线').waitFor();
  await press(page, '采用此价格');
  await press(page, '确认此价格');
  await press(page, '预览客户报价');
  await askToSend(page);
  await press(page, '确认发送摘要 + PDF');
  await page.getByRole('dialog').getByText('已发送', { exact: true }).waitFor();
  await press(page, '关闭');
  const [quotation] = await documents(page);
  expect(quotation?.payload).toMatchObject({ language: 'pt', lines: [{ incoterm: 'CIF', quantity: 1200 }] });
  expect(await api<QuotationDraft[]>(page, 'GET', 'quotation-drafts')).toMatchObject([
    { quotationNumber: quotation?.number },
  ]);
  await hear(page, 'Aceitamos!', '我们接受！');
  await page.getByText('我们接受！').waitFor();

  const startFrom = async (number: string, step: string) => {
    const card = page.getByRole('dialog').getByRole('article', { name: number, exact: true });
    const more = card.getByRole('button', { name: '更多操作' });
    if ((await more.getAttribute('aria-expanded')) !== 'true') await more.click();
    await card.getByRole('button', { name: step }).click();
  };
  await page.getByRole('button', { name: '单据 1' }).click();
  await startFrom(quotation?.number ?? '', '转 PI');
  await crashAfter(page, '**/convert', crash, () => press(page, '生成草稿'));
  await press(page, '重试并恢复保存结果');
  await page.getByRole('button', { name: '重试并恢复保存结果' }).waitFor({ state: 'detached' });
  await press(page, '关闭');
  const invoice = (await documents(page))[0]?.number ?? '';
  for (const step of ['生成装箱单', '生成合同']) {
    await startFrom(invoice, step);
    await press(page, '生成草稿');
    await page.getByRole('dialog').getByText('已保存', { exact: true }).waitFor();
    await press(page, '关闭');
  }
  await press(page, '关闭弹窗');
  const made = await numbers(page);
  expect(made.map(([number]) => number?.replace(/-.*/, ''))).toEqual(['SC', 'PL', 'PI', 'Q']);

  // What was agreed, and what comes next.
  await page.getByRole('tab', { name: '时间线' }).click();
  await press(page, '到客户档案复核需求');
  await press(page, '新增记录');
  await page.getByLabel('记录类型').selectOption('人工结果');
  await page.getByLabel('金额').fill('4724.64');
  await page.getByLabel('币种', { exact: true }).selectOption('USD');
  await press(page, '保存记录');
  await page.getByText('销售记录已保存').waitFor();
  await press(page, '设置跟进');
  await page.getByLabel('下一步', { exact: true }).fill('确认定金到账');
  await page.getByLabel('到期时间').fill('2020-01-02T10:00');
  await press(page, '保存卡点与下一步');
  await page.getByText('下一步：确认定金到账').waitFor();
  await page.keyboard.press('Escape');

  const showsTheDay = async (shown: Page) => {
    await press(shown, '客户');
    await shown.getByRole('tab', { name: '逾期' }).click();
    await shown.getByText('确认定金到账').filter({ visible: true }).first().waitFor();
    await press(shown, '会话');
    await openChat(shown);
    await shown.getByRole('tab', { name: '报价' }).click();
    await shown.getByText('USD 4,724.64').filter({ visible: true }).first().waitFor();
    expect(await numbers(shown)).toEqual(made);
  };
  await showsTheDay(page);
  await page.close();
  expect(await stop()).toBe(0);

  const folder = newDataRoot();
  const { path } = await new DataSafety({ dataRoot: root, defaultDirectory: folder }).create();
  const elsewhere = newDataRoot();
  await new DataSafety({ dataRoot: elsewhere, defaultDirectory: folder }).restore(path);
  const restored = await openRunningWorkbench(elsewhere, outside);
  const next = await restored.open();
  await showsTheDay(next);
  await next.getByLabel('已发送消息正文').getByText('De que cor precisa?').waitFor();
  expect(await restored.stop()).toBe(0);
});
