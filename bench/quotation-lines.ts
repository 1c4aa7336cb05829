// A quotation of twenty lines reacts to a key press in at most twice the time of one with two.
import { chromium } from 'playwright';
import { emptyProduct, type Product } from '../shared/products/product.ts';
import { pageAddress, startProduct } from '../test/builders/product.ts';
import { draftInput, draftLine } from '../test/builders/quotation-draft.ts';
import { chromiumPath } from '../test/engines/programs.ts';

const LIMIT = 2;

const product = await startProduct();
const host = await product.serveWeb();
const browser = await chromium.launch({ executablePath: chromiumPath ?? '' });
const few = await costOfKeyPress(2);
const many = await costOfKeyPress(20);
await browser.close();
await host.close();
await product.close();

const ratio = many / few;
console.log(
  `A key press: ${few.toFixed(2)} ms in one of 2 lines, ${many.toFixed(2)} ms in one of 20. Ratio ${ratio.toFixed(2)}, at most ${LIMIT}.`,
);
process.exit(ratio > LIMIT ? 1 : 0);

async function post<Answer>(path: string, body: object): Promise<Answer> {
  const headers = { 'content-type': 'application/json' };
  const request = { method: 'POST', headers, body: JSON.stringify(body) };
  const response = await fetch(`${pageAddress}api/v1/workbench/${path}`, request);
  return (await response.json()) as Answer;
}

/** In milliseconds. The best of many rounds tells least of what else the machine does. */
async function costOfKeyPress(count: number): Promise<number> {
  const packing = { cartonQty: 24, cbm: 0.05, cartonWeight: 12 };
  const given = { ...emptyProduct, ...packing, name: '保温瓶', exwPrice: 26.5 };
  const lines = [];
  for (let place = 1; place <= count; place++) {
    const { id } = await post<Product>('products', { ...given, model: `${count}-${place}` });
    lines.push(draftLine(id));
  }
  const title = `${count} lines`;
  const draft = draftInput({ title, currency: 'CNY', deliveryPlace: 'factory', destination: '永康', lines });
  await post('quotation-drafts', draft);

  const page = await browser.newPage({ viewport: { width: 1280, height: 860 }, locale: 'zh-CN' });
  await page.goto(`${pageAddress}?view=quotes&tab=documents`);
  await page.locator('[data-quotation-draft]', { hasText: title }).getByText('继续修改').click();
  await page
    .getByRole('button', { name: '目标' })
    .nth(count - 1)
    .waitFor();
  const price = page.getByRole('textbox', { name: '本次报价单价' }).first();
  const cost = await price.evaluate((element) => {
    element.focus();
    const rounds = Array.from({ length: 200 }, () => {
      const start = performance.now();
      element.ownerDocument.execCommand('insertText', false, '1');
      element.getBoundingClientRect();
      const taken = performance.now() - start;
      element.ownerDocument.execCommand('delete');
      return taken;
    });
    return Math.min(...rounds);
  });
  await page.close();
  return cost;
}
