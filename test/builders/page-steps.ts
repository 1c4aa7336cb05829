import { setTimeout } from 'node:timers/promises';
import type { Page } from 'playwright';
import type { DocumentSettings } from '../../shared/documents/document-defaults.ts';
import { type ShipmentFeeKey, shipmentFeeKeys } from '../../shared/pricing/shipment-fees.ts';
import { emptyProduct, type Product } from '../../shared/products/product.ts';

// What journeys do again and again on the pages of the workbench.

export const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click();

/** The server does what the page asks for next under this address, and its answer never arrives. */
export const loseAnswer = (page: Page, address: string | RegExp) =>
  page.route(
    address,
    async (route) => {
      await route.fetch();
      await route.abort();
    },
    { times: 1 },
  );

/** What the page asks for under this address comes late, so that it can be seen what it shows meanwhile. */
export const slowDown = (page: Page, address: string) =>
  page.route(address, async (route) => {
    await setTimeout(500);
    await route.continue();
  });

/** Through the page's own connection to the server. */
export function ask<Answer>(page: Page, method: string, path: string, body?: unknown): Promise<Answer> {
  return page.evaluate(
    async ([verb, address, content]) => {
      const headers = { 'content-type': 'application/json' };
      const request = { method: verb, headers, ...(content && { body: content }) };
      const response = await fetch(`/quendral/api/v1/${address}`, request);
      return response.json() as Promise<Answer>;
    },
    [method, path, JSON.stringify(body)] as const,
  );
}

/** The same for what the workbench keeps. */
export const api = <Answer>(page: Page, method: string, path: string, body?: unknown) =>
  ask<Answer>(page, method, `workbench/${path}`, body);

export function addProduct(page: Page, model: string): Promise<Product> {
  const packing = { cartonQty: 24, cbm: 0.05, cartonWeight: 12 };
  const product = { ...emptyProduct, ...packing, model, name: '保温瓶', exwPrice: 26.5 };
  return api(page, 'POST', 'products', { ...product, default_origin: '永康市五金城 8 号' });
}

/** What a shipment costs, in yuan. A fee that is left out is not known. */
export function setFees(page: Page, amounts: Partial<Record<ShipmentFeeKey, number>>) {
  const fees = shipmentFeeKeys.map((key) => {
    return [key, { amount: amounts[key] ?? null, currency: 'CNY', basis: 'perOrder' }];
  });
  return api(page, 'PUT', 'fee-templates', { fees: Object.fromEntries(fees) });
}

/** In a new quotation whose customer is chosen: 60 yuan for one, at the factory. */
export async function priceProduct(page: Page, model: string): Promise<void> {
  await page.getByLabel(`选择 ${model}`).check();
  await page.getByLabel('送到哪里').selectOption('factory');
  await page.getByLabel('报价币种').selectOption('CNY');
  await page.getByText('核算已完成，请确认本次价格').waitFor();
  await press(page, '去核价');
  await page.keyboard.press('Control+A');
  await page.keyboard.insertText('60');
  await press(page, '确认此价格');
  await press(page, '预览客户报价');
}

/** Opens the question before the document leaves, with all that its sender has to know: who confirms earlier is asked again. */
export async function askToSend(page: Page, ask = () => press(page, '发送摘要 + PDF')) {
  const notes = page.waitForResponse(/\/outdated$/);
  await ask();
  await (await notes).finished();
}

/** Of what a sale needs nothing is missing. */
export async function fillDocumentDefaults(page: Page, given: Partial<DocumentSettings> = {}) {
  const defaults = await api<DocumentSettings>(page, 'GET', 'documents/defaults');
  await api(page, 'PUT', 'documents/defaults', {
    ...defaults,
    seller: { name: 'Acme Export', address: '1 Harbour Road, Ningbo', contact: 'sales@acme.example' },
    leadTime: '30 days',
    settlementInstructions: 'Bank data follow by letter',
    ...given,
  });
}

/** On the card of a document, a step that leads to the next one. */
export async function startFrom(page: Page, number: string, step: string) {
  const card = page.getByRole('article', { name: number, exact: true });
  const more = card.getByRole('button', { name: '更多操作' });
  if ((await more.getAttribute('aria-expanded')) !== 'true') await more.click();
  await card.getByRole('button', { name: step }).click();
}
