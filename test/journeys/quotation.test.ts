/*
 * Takes quotations through the desk in a browser: choose customer and product, confirm the
 * calculated price, preview, generate and, in one test, turn the result into an invoice and send
 * it. The desk keeps its work on the server as a draft that saves itself, and a generated document
 * takes the draft's place. Much here is about what goes wrong in between, so routes lose, delay or
 * hold answers at a chosen step, and a second page changes drafts or defaults. A confirmed price
 * belongs to the calculation it was confirmed for; when that changes, it has to be confirmed
 * again.
 */
import type { Page, Route } from 'playwright';
import { expect, test } from 'vitest';
import type { TradeDocument } from '../../shared/documents/document-types.ts';
import type { QuotationDraft } from '../../shared/quotation/quotation-draft.ts';
import { accessibilityFaults } from '../builders/accessibility.ts';
import { randomPhone } from '../builders/contacts.ts';
import {
  addProduct,
  api,
  askToSend,
  fillDocumentDefaults,
  loseAnswer,
  press,
  priceProduct,
  setFees,
  slowDown,
  startFrom,
} from '../builders/page-steps.ts';
import { storedChats } from '../builders/stored-chats.ts';
import { openWorkbench } from '../builders/workbench.ts';

const documents = '?view=quotes&tab=documents';
const field = (page: Page, name: string) => page.getByRole('textbox', { name, exact: true });

/** The answers to these requests get lost on their way back, after the server did what they asked. */
async function loseAnswers(page: Page, method: string, work: () => Promise<unknown>) {
  const address = '**/quotation-drafts**';
  await page.route(address, async (route) => {
    if (route.request().method() !== method) return route.fallback();
    // fetch carries the request out, abort then gives the page a network failure instead of the
    // answer. Other methods fall back to the next route, so reading the list still works.
    await route.fetch();
    await route.abort();
  });
  await work();
  // work has to wait for the failure itself, since from here on answers arrive again.
  await page.unroute(address);
}

test('a draft saves itself once, whatever gets lost on the way, and yields to another window', async () => {
  const { open } = await openWorkbench();
  const page = await open(documents);
  await addProduct(page, 'D-1');
  await press(page, '新建单据');
  await press(page, '报价单');
  const drafts = () => api<QuotationDraft[]>(page, 'GET', 'quotation-drafts');

  await loseAnswers(page, 'POST', async () => {
    await page.getByLabel('报价客户').selectOption({ index: 1 });
    await page.getByText('自动保存失败，请手动重试').waitFor();
  });
  await page.getByLabel('选择 D-1').check();
  await page.getByLabel('D-1 报价数量').fill('500');
  await press(page, '保存内部核算');
  await page.getByText('已保存 · ').waitFor();
  // toMatchObject compares the length of an array as well. So one draft here means that the save
  // after the lost POST made no second one beside the draft of that POST.
  expect(await drafts()).toMatchObject([{ title: 'D-1', lines: [{ qty: 500 }] }]);

  // A save that arrived without an answer is no other window.
  await loseAnswers(page, 'PUT', async () => {
    await page.getByLabel('D-1 报价数量').fill('600');
    await page.getByText('自动保存失败，请手动重试').waitFor();
  });
  // However late the list comes, the window gives way to the new one: its rows move under nobody's hand.
  await slowDown(page, '**/quotation-drafts');
  await page.getByLabel('D-1 报价数量').fill('700');
  await press(page, '收起并继续聊天');
  await page.getByRole('dialog', { name: '报价工作台' }).waitFor({ state: 'detached' });
  // Closing has to store the 700 by itself, and count() does not wait: the new figure must be in
  // the list as soon as the desk is gone.
  expect(await page.getByText('1 款产品 · 700 件').count()).toBe(1);

  const other = await open(documents);
  await press(other, '继续修改');
  await other.getByLabel('D-1 报价数量').waitFor();
  // Closed by mistake, and opened again at once.
  await press(other, '收起并继续聊天');
  await press(other, '继续修改');
  await other.getByLabel('D-1 报价数量').waitFor();
  await press(page, '继续修改');
  await page.getByLabel('D-1 报价数量').fill('800');
  // Waits for the pending note first, because 已保存 may still be on show from the state before, and
  // would be taken for the save of 800.
  await page.getByText('等待自动保存…').waitFor();
  await page.getByText('已保存 · ').waitFor();
  // This window still builds on the draft with 700, so its 900 is refused and 800 stands.
  await other.getByLabel('D-1 报价数量').fill('900');
  await other.getByText('这份草稿已在其他窗口修改，请重新打开后再保存').waitFor();
  expect(await accessibilityFaults(other)).toEqual([]);
  await press(other, '重新打开');
  await press(other, '放弃本次修改');
  await expect.poll(() => other.getByLabel('D-1 报价数量').inputValue()).toBe('800');
  expect(await drafts()).toHaveLength(1);

  // What is typed on after the draft was deleted elsewhere is a draft of its own, also when that one goes the same way.
  await slowDown(other, '**/quotation-drafts');
  for (const qty of [1000, 1100]) {
    // The first window keeps the deleted draft open, and typing there has to make a new one with
    // another id: first for 1000, then for 1100 after the draft of the first round is deleted in
    // turn.
    const [{ id: deleted } = {}] = await drafts();
    await other.reload();
    await press(other, '删除草稿');
    await press(other, '确认删除草稿');
    await other.getByRole('dialog').waitFor({ state: 'detached' });
    expect(await other.getByText('继续修改').count()).toBe(0);
    expect(await drafts()).toEqual([]);
    await page.getByLabel('D-1 报价数量').fill(`${qty}`);
    await expect.poll(drafts).toMatchObject([{ title: 'D-1', lines: [{ qty }] }]);
    expect(await drafts()).not.toMatchObject([{ id: deleted }]);
  }
});

test('confirmed prices become one quotation, asked about twice below the floor', async () => {
  const { open } = await openWorkbench();
  const page = await open(documents);
  const { id, createdAt, updatedAt, ...product } = await addProduct(page, 'Q-1');
  await press(page, '新建单据');
  await press(page, '报价单');
  await page.getByLabel('报价客户').selectOption({ index: 1 });
  await page.getByLabel('选择 Q-1').check();
  await page.getByLabel('送到哪里').selectOption('factory');
  await page.getByLabel('报价币种').selectOption('CNY');
  expect(await page.getByLabel('报价目的地').inputValue()).toBe('永康市五金城 8 号');

  const preview = page.getByRole('button', { name: '预览客户报价' });
  await page.getByText('核算已完成，请确认本次价格').waitFor();
  await press(page, '去核价');
  await field(page, '本次报价单价').and(page.locator(':focus')).waitFor();
  expect(await preview.isDisabled()).toBe(true);
  await page.keyboard.press('Control+A');
  // 20 lies below the floor, which brings the second question, 确认低于底线保存, after the one about
  // missing details.
  await page.keyboard.insertText('20');
  await press(page, '确认此价格');
  await preview.click();
  await page.getByText('有几项还没填，可以补好再生成').waitFor();
  expect(await accessibilityFaults(page)).toEqual([]);
  await press(page, '仍然生成');

  // Meanwhile the product costs more: nobody has answered for that price.
  let pricings = 0;
  page.on('requestfinished', (request) => {
    if (request.url().endsWith('/quote-calculation')) pricings += 1;
  });
  // Raises the cost to 30 after the click and before the server sees the request, so the confirmed
  // price rests on an outdated cost. The limit of one time leaves the second attempt alone.
  const changeFirst = async (route: Route) => {
    await api(page, 'PUT', `products/${id}`, { ...product, exwPrice: 30 });
    await route.continue();
  };
  await page.route('**/documents/from-products', changeFirst, { times: 1 });
  await press(page, '确认低于底线保存');
  await page.getByText('建议价已变化，请重新核算并确认此价格').waitFor();
  await page.getByText('核算条件或单价已变更，请重新确认价格').waitFor();
  // Asked for after the refusal, and once more when the change is told: nothing can be confirmed in that moment.
  await expect.poll(() => pricings).toBeGreaterThan(1);
  // The same 20 has to be confirmed anew, now against a cost of 30.
  await field(page, '本次报价单价').fill('20');
  await press(page, '确认此价格');
  await preview.click();
  await press(page, '仍然生成');

  // The quotation is made, and only its answer gets lost.
  await page.route('**/documents/from-products', async (route) => {
    await route.fetch();
    await route.abort();
  });
  await press(page, '确认低于底线保存');
  await press(page, '关闭');
  // The page got no answer, so the quotation can show up here only if the page reads the list
  // again. The exact length of the list below rules out a second one.
  await page.getByRole('region', { name: '草稿', exact: true }).getByRole('article').waitFor();
  // Its draft is no unfinished work any more.
  await expect.poll(() => page.getByText('1 款产品 · 100 件').count()).toBe(0);
  const made = await api<TradeDocument[]>(page, 'GET', 'documents');
  expect(made).toMatchObject([{ type: 'QUOTATION', payload: { lines: [{ unitPrice: 20, quantity: 100 }] } }]);
});

test('no button moves when a draft saves itself, and an impatient second Enter does nothing', async () => {
  const { open } = await openWorkbench();
  const page = await open(documents);
  await addProduct(page, 'E-1');
  await press(page, '新建单据');
  await press(page, '报价单');
  const place = async () => {
    const box = await page.getByRole('button', { name: '收起并继续聊天' }).boundingBox();
    // Rounded, so that fractions of a pixel do not count as a move.
    return Math.round(box?.x ?? 0);
  };
  const before = await place();
  await page.getByLabel('报价客户').selectOption({ index: 1 });
  // This button appears with the first automatic save and must not push the close button aside.
  await page.getByRole('button', { name: '删除草稿' }).waitFor();
  expect(await place()).toBe(before);

  await priceProduct(page, 'E-1');
  await page.getByText('已保存 · ').waitFor();
  const { promise: making, resolve: make } = Promise.withResolvers<void>();
  await page.route('**/documents/from-products', (route) => making.then(() => route.continue()));
  await page.getByRole('button', { name: '仍然生成' }).press('Enter');
  await page.getByRole('button', { name: '正在生成…' }).waitFor();
  // With the request held back, nothing on the page has the focus, so another Enter has no button
  // to press.
  await expect.poll(() => page.locator(':focus').count()).toBe(0);
  make();
  await page.getByRole('button', { name: '发送摘要 + PDF' }).waitFor();
});

test('a price for delivery on board names its port, up to the invoice that the customer gets', async () => {
  const { open } = await openWorkbench();
  const page = await open(documents);
  await fillDocumentDefaults(page, { loadingPort: 'Shanghai', destination: 'Rotterdam' });
  await setFees(page, { inlandFreight: 600, exportCustoms: 300, portCharges: 400, loadingCost: 0 });
  await addProduct(page, 'B-1');
  // Holds the lookup of the buyer until the preview has been asked for, so the quotation has to
  // come about although the buyer arrives late.
  const { promise: reading, resolve: readBuyer } = Promise.withResolvers<void>();
  await page.route('**/documents/buyer?*', (route) => reading.then(() => route.continue()));
  await press(page, '新建单据');
  await press(page, '报价单');
  await page.getByLabel('报价客户').selectOption({ index: 1 });
  await page.getByLabel('选择 B-1').check();
  await page.getByLabel('报价币种').selectOption('CNY');
  await page.getByLabel('报价目的地').fill('Ningbo');
  await page.getByText('核算已完成，请确认本次价格').waitFor();
  await press(page, '确认此价格');
  await press(page, '预览客户报价');
  readBuyer();
  await page.getByRole('button', { name: '发送摘要 + PDF' }).waitFor();
  expect(await page.getByLabel('装运港').inputValue()).toBe('Ningbo');
  // Who fetches the goods is told a place that somebody names for them.
  const term = page.getByRole('combobox', { name: /术语/ });
  // Under EXW the place starts empty and the port of Ningbo is not reused; back on FOB it returns.
  // These trials are discarded afterwards, and the invoice still says FOB and Ningbo.
  await term.selectOption('EXW');
  expect(await page.getByLabel('工厂交货地点（EXW）').inputValue()).toBe('');
  await press(page, '保存修改');
  await page.getByText('未填目的港 / 交付地点').waitFor();
  await term.selectOption('FOB');
  expect(await page.getByLabel('装运港').inputValue()).toBe('Ningbo');
  await press(page, '关闭');
  await press(page, '放弃本次修改');

  const list = () => api<TradeDocument[]>(page, 'GET', 'documents');
  const [quotation] = await list();
  await startFrom(page, quotation?.number ?? '', '转 PI');
  await press(page, '生成草稿');
  await askToSend(page);
  await press(page, '确认发送摘要 + PDF');
  await page.getByRole('dialog').getByText('已发送', { exact: true }).waitFor();
  // Relies on the newest document coming first: before the conversion that was the quotation, now
  // it is the invoice. The shared quoteId ties the two.
  const [invoice] = await list();
  expect(invoice).toMatchObject({
    type: 'PI',
    status: 'sent',
    quoteId: quotation?.quoteId,
    payload: { loadingPort: 'Ningbo', lines: [{ incoterm: 'FOB' }] },
  });
});

test('a name that only the salesperson may read is no buyer, and the one that they type stays', async () => {
  const { open, runtime } = await openWorkbench();
  const { repository } = runtime;
  const [{ accountId = '' } = {}] = await storedChats(repository);
  const phone = randomPhone();
  const named = {
    accountId,
    phone,
    displayName: '巴西 Ana 砍价狠',
    source: 'demo' as const,
  };
  const contact = await repository.upsertContact(named);
  // WhatsApp names a chat by the number without its leading sign, which slice(1) takes off.
  await repository.ensureConversationForContact(contact.id, `${phone.slice(1)}@s.whatsapp.net`);

  const page = await open(documents);
  await fillDocumentDefaults(page);
  await addProduct(page, 'N-1');
  const startQuotation = async () => {
    await press(page, '新建单据');
    await press(page, '报价单');
    await page.getByLabel('报价客户').selectOption({ label: `${contact.displayName} · ${phone}` });
  };
  await startQuotation();
  // The contact's name holds a private remark about bargaining, so the buyer stays open until a
  // name is typed.
  await page.getByText('单据买方：待补').waitFor();
  await page.getByText('指定第三方买方 / 买方抬头').click();
  await page.getByLabel('指定买方名称').fill('Souza Ltda');
  await page.getByText('单据买方：Souza Ltda').waitFor();
  await page.getByLabel('选择 N-1').check();
  await page.getByLabel('送到哪里').selectOption('factory');
  // Where the product comes from is known to the owner alone.
  const isPrinted = page.getByText('客户会在单据上看到这个产品发货地');
  await isPrinted.waitFor();
  await page.getByLabel('报价目的地').fill('Our warehouse, Yiwu');
  await isPrinted.waitFor({ state: 'detached' });
  await page.getByLabel('报价币种').selectOption('CNY');
  await page.getByText('核算已完成，请确认本次价格').waitFor();
  await press(page, '确认此价格');
  await press(page, '预览客户报价');
  await page.getByRole('button', { name: '发送摘要 + PDF' }).waitFor();

  await press(page, '关闭');
  await startQuotation();
  // The second quotation for this customer begins with the buyer typed in the first, not with the
  // contact's name.
  await page.getByText('单据买方：Souza Ltda').waitFor();
});

test('a new quotation begins with the usual term and port, and follows them while another window changes them', async () => {
  const { open } = await openWorkbench();
  const page = await open(documents);
  const other = await open();
  await fillDocumentDefaults(other, { incoterm: 'CIF', destination: 'Hamburg', loadingPort: 'Ningbo' });
  await press(page, '新建单据');
  await press(page, '报价单');
  const place = page.getByLabel('送到哪里');
  const port = page.getByLabel('报价目的地');
  await expect.poll(() => port.inputValue()).toBe('Hamburg');
  expect(await place.inputValue()).toBe('destinationPort');
  await fillDocumentDefaults(other, { destination: 'Antwerp' });
  await expect.poll(() => port.inputValue()).toBe('Antwerp');
  // Another place brings its own default: the port of destination stood at Antwerp, and originPort
  // takes the loading port, Ningbo.
  await place.selectOption('originPort');
  expect(await port.inputValue()).toBe('Ningbo');

  // One that was put away stays on its term: the customer may have agreed to it.
  await addProduct(page, 'U-1');
  await page.getByLabel('选择 U-1').check();
  const priced = (term: string) => page.getByText(`内部核算 · ${term} · `).waitFor();
  await priced('FOB');
  await fillDocumentDefaults(other, { incoterm: 'FAS' });
  await priced('FAS');
  await press(page, '收起并继续聊天');
  await page.getByRole('button', { name: '继续修改' }).first().click();
  await priced('FAS');
  const payment = '100% T/T in advance';
  // The reopened draft keeps FAS although the default term becomes FCA, while the payment terms
  // changed in the same step do reach it.
  await fillDocumentDefaults(other, { incoterm: 'FCA', payment });
  await page.getByText(`付款条件：${payment}`).waitFor();
  await priced('FAS');
  const usual = '30% T/T deposit, 70% before shipment';
  // Ends on FOB without ports, so that the terms tried out above do not stay behind as defaults.
  await fillDocumentDefaults(other, { incoterm: 'FOB', destination: '', loadingPort: '', payment: usual });
});

test('a quotation that was corrected after a lost answer is another one', async () => {
  const { open } = await openWorkbench();
  const page = await open(documents);
  await fillDocumentDefaults(page);
  await addProduct(page, 'C-1');
  await press(page, '新建单据');
  await press(page, '报价单');
  await page.getByLabel('报价客户').selectOption({ index: 1 });
  // Nor is it found right after that.
  const reading = /\/documents(\?|\/[\w-]{36}$)/;
  await page.route(reading, (route) => route.abort());
  await loseAnswer(page, '**/documents/from-products');
  await priceProduct(page, 'C-1');
  const desk = page.getByRole('dialog', { name: '报价工作台' });
  await desk.getByText('未能确认操作结果').waitFor();
  await page.unroute(reading);
  // With another delivery time the open question about the lost answer no longer applies: the
  // notice goes, and the next request makes a new quotation instead of giving back the earlier
  // one.
  await field(page, '交期').fill('45 days');
  expect(await desk.getByText('未能确认操作结果').count()).toBe(0);
  await press(page, '预览客户报价');
  await page.getByRole('button', { name: '发送摘要 + PDF' }).waitFor();
  const [latest] = await api<TradeDocument[]>(page, 'GET', 'documents');
  expect(latest?.payload.leadTime).toBe('45 days');
  await page
    .getByRole('dialog')
    .getByText(latest?.number ?? '')
    .first()
    .waitFor();
});
