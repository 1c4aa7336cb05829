import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import type { AppRuntime } from '../../server/runtime/create-runtime.ts';
import { dateAfter } from '../../shared/calendar-day.ts';
import type { DocumentSettings } from '../../shared/documents/document-defaults.ts';
import type { TradeDocument } from '../../shared/documents/document-types.ts';
import { documentDay } from '../../shared/documents/validity.ts';
import type { Product } from '../../shared/products/product.ts';
import type { Conversation, Message } from '../../shared/types.ts';
import { accessibilityFaults } from '../builders/accessibility.ts';
import { randomPhone } from '../builders/contacts.ts';
import {
  addProduct,
  api,
  ask,
  askToSend,
  fillDocumentDefaults,
  press,
  priceProduct,
  slowDown,
  startFrom,
} from '../builders/page-steps.ts';
import { openWorkbench } from '../builders/workbench.ts';

const address = '?view=quotes&tab=documents';
const list = (page: Page) => api<TradeDocument[]>(page, 'GET', 'documents');
const titled = (page: Page, number: string) =>
  page.getByRole('dialog').getByRole('heading', { name: number, exact: true }).waitFor();

/** From the product to the quotation that the customer may read. */
async function quote(page: Page, model: string) {
  await fillDocumentDefaults(page);
  await addProduct(page, model);
  await press(page, '新建单据');
  await press(page, '报价单');
  await page.getByLabel('报价客户').selectOption({ index: 1 });
  await priceProduct(page, model);
  await page.getByRole('button', { name: '发送摘要 + PDF' }).waitFor();
  const [quotation] = await list(page);
  if (!quotation) throw new Error('There is no quotation.');
  return quotation;
}

async function chatOf({ repository }: AppRuntime, document: TradeDocument | undefined) {
  const chat = await repository.conversationOfAnyOwner(document?.conversationId ?? '');
  if (!chat) throw new Error('There is no chat.');
  return chat;
}

test('a sale goes from the product to the quotation and the invoice in the chat, then to packing list and contract', async () => {
  const { open, runtime } = await openWorkbench();
  const page = await open(address);
  const { id, number, payload } = await quote(page, 'S-1');
  expect(payload.lines).toMatchObject([{ unitPrice: 60, quantity: 100, incoterm: 'EXW' }]);

  // Safari opens it only for a link with an opener. No page that the paper links to may reach this one by that.
  const pdf = page.getByRole('link', { name: 'PDF', exact: true });
  expect(await pdf.getAttribute('rel')).toBe('opener');
  const [paper] = await Promise.all([page.waitForEvent('popup'), pdf.click()]);
  await paper.waitForURL(/pdf$/);
  expect(await paper.evaluate('opener')).toBe(null);
  await paper.close();

  // A contract that ends in the middle of a sentence is none.
  const clauses = page.getByLabel('补充交易条款 / 装运条款');
  await clauses.fill('Clause. '.repeat(710));
  await press(page, '保存修改');
  await page.getByText('最多 4000 个字').waitFor();
  expect(await clauses.inputValue()).toHaveLength(5680);
  await clauses.fill('');

  // A new price is asked about, a new quantity has to be worked out.
  await page.getByLabel('单价', { exact: true }).fill('61');
  await press(page, '保存修改');
  await page.getByText(/第 1 行：建议价 .* → 本次 61 CNY/).waitFor();
  expect(await accessibilityFaults(page)).toEqual([]);
  await press(page, '确认此价格');
  await titled(page, `${number}_R2`);
  // On a page that is zoomed to 200 %, its buttons stay inside the window.
  await page.setViewportSize({ width: 640, height: 430 });
  const foot = page.getByRole('dialog').locator('footer');
  expect(await foot.evaluate(({ scrollWidth, clientWidth }) => scrollWidth - clientWidth)).toBe(0);
  await page.setViewportSize({ width: 1280, height: 860 });
  await page.getByLabel('数量', { exact: true }).fill('250');
  await press(page, '保存修改');
  await press(page, '回工作台重算');
  await expect.poll(() => page.getByLabel('S-1 报价数量').inputValue()).toBe('250');
  await press(page, '收起并继续聊天');
  await press(page, '关闭');
  await press(page, '放弃本次修改');

  await page
    .getByRole('article', { name: `${number}_R2` })
    .getByText('查看详情')
    .click();
  await askToSend(page);
  const shown = await page.getByRole('region', { name: '客户将看到以下内容' }).locator('pre').textContent();
  await press(page, '确认发送摘要 + PDF');
  await page.getByRole('dialog').getByText('已发送', { exact: true }).waitFor();
  await press(page, '关闭');
  const sent = (await list(page)).find((document) => document.revision === 2);
  const messages = await page.evaluate(async (conversationId) => {
    const response = await fetch(`/quendral/api/v1/conversations/${conversationId}/messages`);
    return response.json() as Promise<Message[]>;
  }, sent?.conversationId);
  const carrier = messages.find((message) => message.id === sent?.messageId);
  expect(carrier).toMatchObject({ body: shown, media: { fileName: `${number}_R2.pdf` } });

  // The invoice is made, and only the answer gets lost.
  await startFrom(page, `${number}_R2`, '转 PI');
  await page.getByText('NEW PI').waitFor();
  await page.route('**/convert', async (route) => {
    await route.fetch();
    await route.abort();
  });
  await press(page, '生成草稿');
  const retry = page.getByRole('button', { name: '重试并恢复保存结果' });
  await retry.waitFor();
  expect(await page.getByRole('button', { name: '关闭', exact: true }).isDisabled()).toBe(true);
  await page.unroute('**/convert');
  await retry.click();
  await retry.waitFor({ state: 'detached' });
  const invoices = (await list(page)).filter(({ type }) => type === 'PI');
  expect(invoices).toHaveLength(1);
  const invoice = invoices[0]?.number ?? '';
  await titled(page, invoice);
  await askToSend(page);
  await press(page, '确认发送摘要 + PDF');
  await page.getByRole('dialog').getByText('已发送', { exact: true }).waitFor();
  await press(page, '关闭');

  for (const step of ['生成装箱单', '生成合同']) {
    await startFrom(page, invoice, step);
    await press(page, '生成草稿');
    await page.getByRole('dialog').getByText('已保存', { exact: true }).waitFor();
    await press(page, '关闭');
  }
  const all = await list(page);
  expect(all.map(({ type }) => type)).toEqual(['CONTRACT', 'PL', 'PI', 'QUOTATION', 'QUOTATION']);
  expect(all.find((document) => document.id === id)).toMatchObject({ status: 'draft', payload });

  // While a document is read, or a term that a message names, the customer writes on and pushes the message out of sight.
  const { accountId, contactName: displayName, contactPhone: phone } = await chatOf(runtime, sent);
  await page.goto(new URL(`?accountId=${accountId}&conversationId=${sent?.conversationId}`, page.url()).href);
  await page.getByRole('article', { name: invoice }).getByText('查看详情').click();
  await titled(page, invoice);
  const customer = { accountId, displayName, phone };
  async function writeOn(subject: string) {
    for (let count = 1; count <= 20; count++) {
      await runtime.demo.simulateInbound({ ...customer, body: `${subject} ${count}` });
    }
    await page.getByText(`${subject} 20`).last().waitFor({ state: 'attached' });
  }
  await writeOn('Question');
  await titled(page, invoice);
  await press(page, '关闭');

  await runtime.demo.simulateInbound({ ...customer, body: 'What is your lead time?' });
  await page.getByRole('article').getByRole('button', { name: 'Lead Time' }).last().click();
  const entry = page.getByRole('dialog').getByRole('heading', { name: /^Lead Time/ });
  await entry.waitFor();
  await writeOn('Colour');
  expect(await page.getByRole('article').getByText('lead time?').count()).toBe(0);
  expect(await entry.isVisible()).toBe(true);
});

test('what another window does to defaults and documents costs the user nothing that they typed', async () => {
  const { open } = await openWorkbench();
  const page = await open(address);
  const { id, number } = await quote(page, 'S-2');
  await page.getByLabel('交货期 / Lead Time').fill('45 days');
  await api(page, 'DELETE', `documents/${id}`);
  await press(page, '保存修改');
  await press(page, '恢复单据');
  await page.getByText('单据已删除，恢复后可继续修改').waitFor({ state: 'detached' });
  await press(page, '保存修改');
  await titled(page, `${number}_R2`);
  expect((await list(page))[0]?.payload.leadTime).toBe('45 days');
  await press(page, '关闭');

  await press(page, '单据默认');
  await page.getByLabel('默认装运港').fill('Ningbo');
  const stored = await api<DocumentSettings>(page, 'GET', 'documents/defaults');
  await api(page, 'PUT', 'documents/defaults', { ...stored, loadingPort: 'Shanghai', swift: 'BKNBCN2N' });
  await press(page, '保存单据默认');
  await page.getByText('设置已在另一处修改').waitFor();
  expect(await page.getByLabel('默认装运港').inputValue()).toBe('Ningbo');
  await expect.poll(() => page.getByLabel('默认SWIFT').inputValue()).toBe('BKNBCN2N');
  expect(await accessibilityFaults(page)).toEqual([]);
  // Who was told and saves again means it.
  await press(page, '保存单据默认');
  await page.getByText('已保存提交时的单据默认').waitFor();
  const saved = await api<DocumentSettings>(page, 'GET', 'documents/defaults');
  expect(saved).toMatchObject({ loadingPort: 'Ningbo', swift: 'BKNBCN2N' });

  // An invoice that is being made names the bank account that counts when it is made.
  const second = await open(address);
  await startFrom(second, `${number}_R2`, '转 PI');
  await second.getByLabel('交货期 / Lead Time').fill('60 days');
  await second.getByLabel('单价', { exact: true }).fill('61');
  // Another term by mistake takes away none of the places that were typed.
  const term = second.getByLabel('术语', { exact: true });
  await term.selectOption('CIF');
  await second.getByLabel('交付地点 / 目的港').fill('Hamburg');
  await term.selectOption('EXW');
  await term.selectOption('CIF');
  expect(await second.getByLabel('交付地点 / 目的港').inputValue()).toBe('Hamburg');
  await term.selectOption('EXW');
  await api(page, 'PUT', 'documents/defaults', { ...saved, swift: 'ICBKCNBJ' });
  await press(second, '生成草稿');
  await second.getByText(/第 1 行：建议价 .* → 本次 61 CNY/).waitFor();
  await api(page, 'PUT', 'documents/defaults', { ...saved, swift: 'ICBKCNBJ', marks: 'N/M' });
  await press(second, '确认此价格');
  await second.getByRole('dialog').getByText('已保存', { exact: true }).waitFor();
  const [invoice] = await list(page);
  expect(invoice).toMatchObject({
    type: 'PI',
    payload: { leadTime: '60 days', swift: 'ICBKCNBJ', marks: 'N/M' },
  });
});

test('a quotation that ran out is renewed from the notice above the page', async () => {
  const { open } = await openWorkbench();
  const page = await open(address);
  const { number } = await quote(page, 'S-3');
  await slowDown(page, '**/documents?*');
  await page.getByLabel('有效期').fill('2026-01-02');
  await press(page, '保存修改');
  await titled(page, `${number}_R2`);
  // Who closes the window goes on with the new version, however late the list comes.
  await press(page, '关闭');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  expect(await page.getByRole('article', { name: `${number}_R2` }).count()).toBe(1);
  const notice = page.getByRole('button', { name: `${number}_R2 已过期` });
  await notice.waitFor();
  await press(page, '关闭报价有效期提示');
  await press(page, '会话');
  await page.goBack();
  await page.getByRole('heading', { name: '单据', exact: true }).waitFor();
  expect(await notice.count()).toBe(0);
  await page.reload();
  await notice.click();
  const renewed = await renew(page);
  expect(renewed.revision).toBe(3);

  // One that still holds for a day is renewed for as long as a new one holds.
  await page.getByLabel('有效期').fill(dateAfter(documentDay(), 1));
  await press(page, '保存修改');
  await titled(page, `${renewed.number}_R4`);
  const last = await renew(page);

  // Nor does who deletes one meet it in the list behind the window.
  await press(page, '删除单据');
  await press(page, '确认删除单据');
  await page.getByRole('dialog').first().waitFor({ state: 'detached' });
  expect(await page.getByRole('article', { name: last.number }).count()).toBe(0);
});

async function renew(page: Page) {
  await press(page, '一键续报');
  await press(page, '确认此价格');
  await press(page, '预览客户报价');
  await page.getByRole('region', { name: '报价版本链' }).waitFor();
  const [renewed] = await list(page);
  if (!renewed) throw new Error('There is no quotation.');
  await titled(page, renewed.number);
  expect(renewed.payload.validUntil).toBe(dateAfter(renewed.payload.issueDate, 15));
  return renewed;
}

test('a quotation is renewed for the customer’s present number once their former one is somebody else’s', async () => {
  const { open, runtime } = await openWorkbench();
  const page = await open(address);
  const quotation = await quote(page, 'S-4');
  const { accountId, contactId, contactPhone: phone } = await chatOf(runtime, quotation);
  const number = { phone: randomPhone(), company: '' };
  await ask(page, 'PATCH', `contacts/${contactId}/details`, number);
  await ask(page, 'POST', 'contacts', { accountId, phone, displayName: 'Paula', createCrmContact: false });

  const priceAgain = async () => {
    await press(page, '历史版本');
    await press(page, '以此版本重新报价');
  };
  await priceAgain();
  await page.getByText('这个号码现在属于另一位联系人').waitFor();
  await press(page, '收起并继续聊天');
  const present = await ask<Conversation>(page, 'POST', `contacts/${contactId}/conversation`);
  // The page may not have heard of that chat yet.
  await page.reload();
  const card = page.getByRole('article', { name: quotation.number, exact: true });
  await card.getByText('查看详情').click();
  await priceAgain();
  await press(page, '确认此价格');
  await press(page, '预览客户报价');
  await expect
    .poll(async () => (await list(page))[0])
    .toMatchObject({
      revision: 2,
      conversationId: present.id,
      payload: { buyer: { contact: number.phone } },
    });
});

test('a buyer who is named right before a paper leaves stands in it, or it stays', async () => {
  const { open, runtime } = await openWorkbench();
  const page = await open(address);
  await fillDocumentDefaults(page);
  await addProduct(page, 'S-6');
  const [{ accountId } = { accountId: '' }] = await ask<Conversation[]>(page, 'GET', 'conversations');
  const unnamed = { accountId, phone: randomPhone(), source: 'demo', origin: 'manual' } as const;
  const { id } = await runtime.repository.upsertContact(unnamed);
  const chat = await ask<Conversation>(page, 'POST', `contacts/${id}/conversation`);
  await page.reload();
  await press(page, '新建单据');
  await press(page, '报价单');
  await page.getByLabel('报价客户').selectOption(chat.id);
  await priceProduct(page, 'S-6');
  await press(page, '仍然生成');
  await page.getByRole('button', { name: '发送摘要 + PDF' }).waitFor();
  // Meanwhile they give themselves a name, then get another number, and the seller another name.
  await runtime.repository.upsertContact({ ...unnamed, profileName: 'Anna' });
  await ask(page, 'PATCH', `contacts/${id}/details`, { phone: randomPhone(), company: '' });
  await fillDocumentDefaults(page, { seller: { name: 'Acme Trading', address: '', contact: '' } });
  await askToSend(page);

  const send = page.getByRole('button', { name: '确认发送摘要 + PDF' });
  const buyer = page.getByLabel('买方名称');
  await buyer.fill('Berg GmbH');
  await press(page, '发送摘要 + PDF');
  expect(await send.isDisabled()).toBe(true);
  await page.getByText('买方名称已改，还没有写进此单').waitFor();
  await buyer.fill('');
  expect(await send.isEnabled()).toBe(true);
  await buyer.fill('Berg GmbH');
  // A new version may name the buyer by itself: what was typed is written first.
  const takeDefaults = page.getByRole('button', { name: '改为单据默认' });
  expect(await takeDefaults.isDisabled()).toBe(true);
  expect(await page.getByRole('button', { name: '改发到现在的号码' }).isDisabled()).toBe(true);
  await press(page, '写为买方');
  await buyer.waitFor({ state: 'detached' });
  await takeDefaults.click();
  await takeDefaults.waitFor({ state: 'detached' });
  await send.click();
  await page.getByRole('dialog').getByText('已发送', { exact: true }).first().waitFor();
  expect((await list(page))[0]).toMatchObject({ status: 'sent', payload: { buyer: { name: 'Berg GmbH' } } });
});

test('what is no longer true is named before a paper leaves, each with the way to mend it', async () => {
  const { open } = await openWorkbench();
  const page = await open(address);
  const { number, payload } = await quote(page, 'S-5');
  const ask = () => askToSend(page);
  const send = () => press(page, '确认发送摘要 + PDF');
  const notes = page.getByRole('status', { name: '发送前请核对' });
  await ask();

  // Another window changes the defaults while the question stands open: it is asked again instead of answered.
  await fillDocumentDefaults(page, { seller: { ...payload.seller, name: 'Acme Trading' } });
  await send();
  await notes.getByText('卖方名称：Acme Export → Acme Trading').waitFor();
  expect((await list(page))[0]).toMatchObject({ status: 'draft' });
  expect(await accessibilityFaults(page)).toEqual([]);
  await press(page, '改为单据默认');
  await titled(page, `${number}_R2`);
  await page.getByRole('button', { name: '确认发送摘要 + PDF' }).waitFor();
  expect((await list(page))[0]).toMatchObject({ revision: 2, payload: { seller: { name: 'Acme Trading' } } });
  await press(page, '关闭');

  const others = page.getByRole('region', { name: '其他', exact: true });
  await others.getByRole('article', { name: number, exact: true }).getByText('查看详情').click();
  await ask();
  await press(page, '查看 V2');
  await titled(page, `${number}_R2`);

  const products = await api<Product[]>(page, 'GET', 'products');
  const { id, createdAt, updatedAt, ...product } = products.find(({ model }) => model === 'S-5') as Product;
  await api(page, 'PUT', `products/${id}`, { ...product, exwPrice: 70 });
  await ask();
  await notes.getByText(/S-5 单价 60，低于当前保本价 61\.9\d* CNY/).waitFor();
  await press(page, '重新报价');
  await page.getByText('已带入原报价参数与单据条款').waitFor();
  await press(page, '收起并继续聊天');
  // The user may know better. The question still stands open.
  await press(page, '发送摘要 + PDF');
  await notes.waitFor();
  await send();
  await page.getByRole('dialog').getByText('已发送', { exact: true }).first().waitFor();
});
