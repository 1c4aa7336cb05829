/*
 * Checks how long a value typed into a quotation stays valid when quantity, route, customer,
 * currency or the product changes. Most tests build a quotation with `openDoorQuotation`, change
 * one thing and read the page's last calculation request through `lastAsked`; others store a draft
 * through the API and open it. Putting the quotation away with `rest` and opening it again shows
 * whether the outcome was kept and not merely displayed. A value that no longer counts is missing
 * from the request, while the page names it in a notice.
 */
import type { Page, Request } from 'playwright';
import { expect, test } from 'vitest';
import type { LandedQuoteRequest } from '../../shared/pricing/quote-request.ts';
import type { Product, ProductInput } from '../../shared/products/product.ts';
import { emptyPricingWorkbenchState } from '../../shared/quotation/pricing-state.ts';
import type { QuotationDraft } from '../../shared/quotation/quotation-draft.ts';
import { addProduct, api, press, setFees } from '../builders/page-steps.ts';
import { draftInput } from '../builders/quotation-draft.ts';
import { storedChats } from '../builders/stored-chats.ts';
import { openWorkbench } from '../builders/workbench.ts';

/**
 * `exact` is needed because some labels contain others: 目的港 would also match 目的港费用.
 */
const field = (page: Page, name: string) => page.getByRole('textbox', { name, exact: true });

/**
 * Changes a product behind the page's back, as another window would. The update carries the whole
 * product, so the current one is read first, the id and both timestamps are taken off, and
 * `changes` is laid over the rest.
 */
async function changeProduct(page: Page, { id }: Product, changes: Partial<ProductInput>) {
  const products = await api<Product[]>(page, 'GET', 'products');
  const found = products.find((product) => product.id === id);
  if (!found) throw new Error('The product is gone');
  const { id: _, createdAt, updatedAt, ...input } = found;
  await api(page, 'PUT', `products/${id}`, { ...input, ...changes });
}

const folds = ['内陆运费', '海运航线', '调整本单费用（不修改产品）'];
async function openFolds(page: Page, names = folds) {
  for (const fold of names) await page.getByText(fold, { exact: true }).click();
}

/** The quotation is put away, and taken up again. */
async function rest(page: Page) {
  await press(page, '收起并继续聊天');
  // Without this wait the button could be pressed while the old dialog is still there, and the
  // checks after it might read fields that were never rebuilt.
  await page.getByRole('dialog', { name: '报价工作台' }).waitFor({ state: 'detached' });
  await page.getByRole('button', { name: '继续修改' }).first().click();
}

/** 100 pieces to a customer in Bremen, by sea from Ningbo. */
async function openDoorQuotation(page: Page) {
  await setFees(page, { exportCustoms: 0, portCharges: 0, loadingCost: 0 });
  const product = await addProduct(page, `T-${Date.now()}`);
  // A fixed rate of 7.2 yuan to the dollar keeps the calculation independent of the day's rates.
  await api(page, 'PUT', '../exchange-rates/override', { base: 'USD', quote: 'CNY', rate: 7.2 });
  await press(page, '新建单据');
  await press(page, '报价单');
  await page.getByLabel('报价客户').selectOption({ index: 1 });
  await page.getByLabel('送到哪里').selectOption('door');
  await field(page, '报价目的地').fill('Bremen');
  await page.getByLabel(`选择 ${product.model}`).check();
  const asked: LandedQuoteRequest[] = [];
  const unanswered = new Set<Request>();
  // The listeners start after the product is chosen, so earlier calculations aren't recorded. A
  // request that fails leaves `unanswered` just as a finished one does; otherwise `lastAsked`
  // would stay undefined from then on.
  page.on('request', (request) => {
    if (!request.url().endsWith('/quote-calculation')) return;
    asked.push(JSON.parse(request.postData() ?? ''));
    unanswered.add(request);
  });
  page.on('requestfinished', (request) => unanswered.delete(request));
  page.on('requestfailed', (request) => unanswered.delete(request));
  /** Nothing until it was answered: meanwhile the page asks for no price a second time. */
  return { product, lastAsked: () => (unanswered.size === 0 ? asked.at(-1) : undefined) };
}

test('each typed value counts for what it was typed for, and its owner is told', async () => {
  const { open } = await openWorkbench();
  const page = await open('?view=quotes&tab=documents');
  const { product, lastAsked } = await openDoorQuotation(page);
  const quantity = `${product.model} 报价数量`;
  await openFolds(page);
  const typed = {
    手动填写里程: '200',
    起运港: 'Ningbo',
    目的港: 'Hamburg',
    '内陆运费 / 单': '500',
    '报关 / 单': '80',
    '港杂 / 单': '90',
    '手填海运费 / 本票': '1200',
    目的港费用: '300',
    进口关税率: '4',
    末端派送费用: '150',
  };
  for (const [name, value] of Object.entries(typed)) await field(page, name).fill(value);
  // The total volume is normally worked out from the goods. This box comes first because it allows
  // a volume typed by hand to replace that.
  await page.getByLabel('手动修正本票运量').check();
  await field(page, '本票总体积').fill('3');

  const counted = {
    volume: 3,
    distance: 200,
    inland: 500,
    customs: 80,
    port: 90,
    sea: 1200,
    destination: 300,
    duty: 4,
    lastMile: 150,
  };
  // Sorts the last request by the names used in `counted`. While a request is open every entry is
  // undefined, so the checks poll until the answer has come and the numbers fit.
  const countsNow = () => {
    const request = lastAsked();
    return {
      volume: request?.freight?.totalCbm,
      distance: request?.freight?.distanceKm,
      inland: request?.inlandPerOrder,
      customs: request?.customsPerOrder,
      port: request?.portChargesPerOrder,
      sea: request?.ocean?.manualAmount,
      destination: request?.destinationPerOrder,
      duty: request?.dutyRatePercent,
      lastMile: request?.lastMilePerOrder,
    };
  };
  await expect.poll(countsNow).toEqual(counted);

  const none = undefined;
  // Each row holds the field, another value, the former value, the expected notice and what
  // differs from `counted`. With 1000 pieces the typed volume of 3 gives way to a calculated 2.1,
  // while the distance of 200 stays because the route is the same.
  const changes: [string, string, string, string, Partial<Record<keyof typeof counted, unknown>>][] = [
    [quantity, '1000', '100', '数量已变', { volume: 2.1, inland: none, sea: none, lastMile: none }],
    // The goods still go to the sea at Ningbo.
    [
      '报价目的地',
      'Almaty',
      'Bremen',
      '路线已变',
      { sea: none, destination: none, duty: none, lastMile: none },
    ],
    ['起运港', 'Shenzhen', 'Ningbo', '路线已变', { distance: none, inland: none, sea: none }],
  ];
  for (const [name, other, former, told, left] of changes) {
    // The quantity is found by its label, the places as text boxes. Where both locators hit the
    // same element, `or` still yields just one.
    await field(page, name)
      .or(page.getByLabel(name, { exact: true }))
      .fill(other);
    await expect.poll(countsNow).toEqual({ ...counted, ...left });
    await page.getByText(told).waitFor();
    // Notice and request must be the same after reopening, so the dropped values may not slip back
    // in when the quotation is loaded.
    await rest(page);
    await openFolds(page);
    await page.getByText(told).waitFor();
    await expect.poll(countsNow).toEqual({ ...counted, ...left });
    // Nobody has to type it again after a slip of the hand.
    await field(page, name)
      .or(page.getByLabel(name, { exact: true }))
      .fill(former);
    // Values that don't count are set aside, not deleted: with the former entry back, the whole of
    // `counted` is sent again and the notice goes.
    await expect.poll(countsNow).toEqual(counted);
    expect(await page.getByText(told).count()).toBe(0);
  }

  // The next customer's port isn't known yet: what was typed for the last one's is no freight to it.
  await page.getByLabel('报价客户').selectOption({ index: 2 });
  await rest(page);
  await openFolds(page);
  await field(page, '报价目的地').fill('Almaty');
  await page.getByText('路线已变').waitFor();
  // What belongs to the way before the sea stays: inland freight, customs and port charges don't
  // depend on the destination.
  const elsewhere = { sea: none, destination: none, duty: none, lastMile: none };
  await expect.poll(countsNow).toEqual({ ...counted, ...elsewhere });
  // The values belong to the place and not to the customer, so typing Bremen for the second
  // customer brings them back.
  await field(page, '报价目的地').fill('Bremen');
  await expect.poll(countsNow).toEqual(counted);

  // Another window turns the costs into dollars: 500 yuan are no 500 dollars.
  await changeProduct(page, product, { costCurrency: 'USD', exwPrice: 3.7 });
  await page.getByText('产品的成本币种已变').waitFor();
  // Volume, distance and the duty percentage aren't sums of money and stay. The sea freight stays
  // as well, although it is one.
  const inYuan = { inland: none, customs: none, port: none, destination: none, lastMile: none };
  await expect.poll(countsNow).toEqual({ ...counted, ...inYuan });
  await field(page, '目的港费用').fill('40');
  await expect.poll(lastAsked).toMatchObject({ destinationPerOrder: 40, costCurrency: 'USD' });

  // And back, while the quotation rests.
  await press(page, '收起并继续聊天');
  await changeProduct(page, product, { costCurrency: 'CNY', exwPrice: 26.5 });
  await page.reload();
  await press(page, '继续修改');
  await page.getByText('产品的成本币种已变，原来填写的目的港费用（40）未计入').waitFor();
  // The sums typed in yuan count again. Only the destination charges don't: the 40 typed in
  // dollars replaced the earlier 300, so there is no yuan value to return to.
  await expect.poll(countsNow).toEqual({ ...counted, destination: none });
});

test('freight that was typed before its port belongs to that port as soon as another customer is chosen', async () => {
  const { open } = await openWorkbench();
  const page = await open('?view=quotes&tab=documents');
  const { lastAsked } = await openDoorQuotation(page);
  await page.getByLabel('送到哪里').selectOption('destinationPort');
  await openFolds(page);
  await field(page, '起运港').fill('Ningbo');
  await field(page, '手填海运费 / 本票').fill('1200');
  const sea = () => [lastAsked()?.ocean?.destinationPort, lastAsked()?.ocean?.manualAmount];
  // Choosing Antwerp ties the 1200 to that port. Santos gets no amount, and on the way back to
  // Antwerp the 1200 is there again without being typed.
  for (const [customer, port, amount] of [
    [1, 'Antwerp', 1200],
    [2, 'Santos', undefined],
    [1, 'Antwerp', 1200],
  ] as const) {
    await page.getByLabel('报价客户').selectOption({ index: customer });
    await field(page, '报价目的地').fill(port);
    await expect.poll(sea).toEqual([port, amount]);
  }
  // So it does once the quotation was put away.
  await page.getByLabel('报价客户').selectOption({ index: 2 });
  await field(page, '手填海运费 / 本票').fill('1300');
  // Here the port is typed after the amount with nothing in between, so Antwerp takes over the
  // 1300. Once the quotation has rested the tie is fixed, and Santos no longer gets it.
  await field(page, '报价目的地').fill('Antwerp');
  await expect.poll(sea).toEqual(['Antwerp', 1300]);
  await rest(page);
  await field(page, '报价目的地').fill('Santos');
  await expect.poll(sea).toEqual(['Santos', undefined]);
});

test('an emptied field stays so while somebody types there, and then shows what counts instead', async () => {
  const { open } = await openWorkbench();
  const page = await open('?view=quotes&tab=documents');
  const { product, lastAsked } = await openDoorQuotation(page);
  await page.getByLabel('送到哪里').selectOption('destinationPort');
  await openFolds(page);
  await field(page, '起运港').fill('Ningbo');
  await field(page, '手填海运费 / 本票').fill('1200');
  const origin = field(page, '工厂 / 发货地址');
  await expect.poll(() => origin.inputValue()).toBe(product.default_origin);

  // Each row gives the label, a value to type, what the field shows again once it is left empty,
  // and where the request carries the value. The container count is turned into text so that it
  // compares with what was typed.
  for (const [name, typed, usual, counted] of [
    ['工厂 / 发货地址', 'Yiwu', product.default_origin, () => lastAsked()?.freight?.origin],
    ['柜数', '2', '1', () => `${lastAsked()?.ocean?.containerCount}`],
  ] as const) {
    const control = field(page, name);
    await control.fill('');
    // `fill` leaves the focus in the field, so these keys arrive there one by one as from a
    // person, and Tab can later leave it.
    await page.keyboard.type(typed);
    await expect.poll(counted).toBe(typed);
    await control.fill('');
    await expect.poll(counted).not.toBe(typed);
    // The finished calculation is what could write a value into the empty field, so the check for
    // emptiness waits for it.
    await page.getByText('正在核算…').first().waitFor({ state: 'detached' });
    expect(await control.inputValue()).toBe('');
    await page.keyboard.press('Tab');
    expect(await control.inputValue()).toBe(usual);
  }
});

test('a place whose name is too long leads there from the foot, and keeps nothing from being saved once another is chosen', async () => {
  const { open } = await openWorkbench();
  const page = await open('?view=quotes&tab=documents');
  await openDoorQuotation(page);
  // The text has 13 characters and is repeated 20 times, which makes 260 and exceeds the limit of
  // 200.
  await field(page, '报价目的地').fill('Warehouse 7, '.repeat(20));
  await page.getByText('最多 200 个字').waitFor();
  // Door and port each keep a destination of their own. The overlong one is out of the way while
  // the port is chosen, and returns with the door.
  await page.getByLabel('送到哪里').selectOption('destinationPort');
  await field(page, '报价目的地').fill('Hamburg');
  // It comes back with its place, and nobody has typed it now.
  await page.getByLabel('送到哪里').selectOption('door');
  await press(page, '去修改');
  // One element must carry the label, be marked invalid and hold the focus, so a jump to the wrong
  // field isn't enough.
  const fault = '[aria-label="报价目的地"][aria-invalid="true"]:focus';
  await page.locator(fault).waitFor();
  await page.getByLabel('送到哪里').selectOption('destinationPort');
  await rest(page);
  await expect.poll(() => field(page, '报价目的地').inputValue()).toBe('Hamburg');
});

test('a rebate that one customer was promised is promised to no other', async () => {
  const { open, runtime } = await openWorkbench();
  const page = await open('?view=quotes&tab=documents');
  const [promised, next] = await storedChats(runtime.repository);
  await setFees(page, { exportCustoms: 0, portCharges: 0, loadingCost: 0, inlandFreight: 300 });
  const { id: productId } = await addProduct(page, 'R-1');
  const customerRebate = {
    confirmed: true as const,
    period: '2027',
    basis: 'Invoices',
    settlement: 'Credit',
  };
  const concession = { annualQty: 5000, rebatePercent: 3, customerRebate };
  const pricing = { ...emptyPricingWorkbenchState('Ningbo'), concession };
  const lines = [{ productId, qty: 100, pricing }];
  const draft = draftInput({ conversationId: promised?.id ?? '', destination: 'Ningbo', lines });
  const { id } = await api<QuotationDraft>(page, 'POST', 'quotation-drafts', draft);
  // The draft was stored through the API, so the page has to load again before it can offer it.
  await page.reload();
  await page.getByRole('button', { name: '继续修改' }).first().click();
  await page.getByText('返点用途：人工确认对外条款').waitFor();
  await page.getByLabel('报价客户').selectOption(next?.id ?? '');
  await page.getByText('原客户的返点承诺未带入').waitFor();
  // Whether it is promised here, too, is for the user to say.
  await page.getByText('返点用途：仅内部预留，尚未向客户承诺').waitFor();
  const stored = async () => {
    const { lines } = await api<QuotationDraft>(page, 'GET', `quotation-drafts/${id}`);
    return lines[0]?.pricing.concession;
  };
  // The promise with its period and terms is gone from the stored draft. The quantity and the 3
  // percent remain as an internal reserve.
  await expect.poll(stored).toEqual({ annualQty: 5000, rebatePercent: 3 });
});

test('a price that was confirmed without a typed value opens without a word of it, until it is another', async () => {
  const { open } = await openWorkbench();
  const page = await open('?view=quotes&tab=documents');
  const { product } = await openDoorQuotation(page);
  // The 600 from the settings gives the calculation an inland freight to fall back on when the
  // typed 900 no longer counts.
  await setFees(page, { exportCustoms: 0, portCharges: 0, loadingCost: 0, inlandFreight: 600 });
  await page.getByLabel('送到哪里').selectOption('originPort');
  await field(page, '报价目的地').fill('Ningbo');
  // The sale ends at the port of origin, so there is no sea route to fill in and its fold is left
  // out.
  await openFolds(
    page,
    folds.filter((fold) => fold !== '海运航线'),
  );
  await field(page, '内陆运费 / 单').fill('900');
  const quantity = page.getByLabel(`${product.model} 报价数量`);
  const told = page.getByText('数量已变，原来填写的内陆运费（900）未计入');
  const settled = page.getByText('核算已完成，请确认本次价格');
  await quantity.fill('500');
  await told.waitFor();
  await settled.waitFor();
  // Confirming accepts the price without the 900, and that silences the notice. The value isn't
  // forgotten: the change from 500 to 400 pieces brings the notice back.
  await press(page, '确认此价格');
  await told.waitFor({ state: 'detached' });
  await rest(page);
  await settled.waitFor();
  expect(await told.count()).toBe(0);
  await quantity.fill('400');
  await told.waitFor();
});

test('a draft of an earlier version says which of its values nobody can vouch for', async () => {
  const { open } = await openWorkbench();
  const page = await open('?view=quotes&tab=documents');
  await setFees(page, { exportCustoms: 0, portCharges: 0, loadingCost: 0, inlandFreight: 300 });
  const [kept, changed] = [await addProduct(page, 'O-1'), await addProduct(page, 'O-2')];
  const pricing = {
    ...emptyPricingWorkbenchState('Ningbo'),
    freight: { origin: '', destination: 'Ningbo', mode: 'ltl' as const, distanceKm: 200, totalCbm: 9 },
    overrides: { customsPerOrder: '80' },
  };
  // Both lines get the same pricing, so a difference between their notices can come only from what
  // happens to the products afterwards.
  const lines = [kept, changed].map(({ id }) => ({ productId: id, qty: 100, pricing }));
  const draft = draftInput({ title: '旧草稿', currency: 'CNY', destination: 'Ningbo', lines });
  const { id } = await api<QuotationDraft>(page, 'POST', 'quotation-drafts', draft);
  // This has to follow the saving of the draft. The new price is why the notice for O-2 also
  // questions the customs fee of 80, while the one for O-1 doesn't.
  await changeProduct(page, changed, { exwPrice: 30 });
  await page.reload();
  await page.getByRole('button', { name: '新建单据' }).click();
  await press(page, '报价单');
  await page.getByText('内部核算草稿与展示选项').click();
  await page.getByLabel('打开已保存的报价').selectOption({ label: '旧草稿' });
  const told = page.getByText(/^这份草稿由旧版本保存/);
  await expect
    .poll(() => told.allInnerTexts())
    .toEqual([
      expect.stringContaining('其中的本票体积（9）、里程（200）是否'),
      expect.stringContaining('其中的本票体积（9）、里程（200）、报关费（80）是否'),
    ]);

  // Who only looks loses nothing, and who knows better has it counted.
  const stored = () => api<QuotationDraft>(page, 'GET', `quotation-drafts/${id}`);
  // Either message will do, since both show that the page has dealt with the draft. Putting it
  // away sooner could miss a change made by the calculation.
  await page.getByText('请填写或配置内陆运费').or(page.getByText('核算已完成')).first().waitFor();
  await press(page, '收起并继续聊天');
  await page.getByRole('dialog', { name: '报价工作台' }).waitFor({ state: 'detached' });
  // Opening and closing mustn't write the doubtful values out of the draft, even though they are
  // in question.
  expect((await stored()).lines[0]?.pricing.freight).toMatchObject({ distanceKm: 200, totalCbm: 9 });
  await page.getByRole('button', { name: '继续修改' }).first().click();
  await page.getByRole('button', { name: '仍按原值计入' }).first().click();
  // The first button belongs to O-1. Its notice goes and stays away after the rest, while the one
  // for O-2 remains, as each line is decided separately.
  await expect.poll(() => told.count()).toBe(1);
  await rest(page);
  await page.getByText('核算已完成').first().waitFor();
  expect(await told.count()).toBe(1);
  expect((await stored()).lines[0]?.pricing.freight).toMatchObject({ distanceKm: 200, totalCbm: 9 });
});
