// A quotation of twenty lines reacts to a key press in at most twice the time of one with two.
import { fileURLToPath } from 'node:url';
import { chromium } from 'playwright';
import { createServer } from 'vite';
import { emptyProduct } from '../shared/products/product.ts';
import { pageAddress, startProduct } from '../test/builders/product.ts';
import { chromiumPath } from '../test/engines/programs.ts';

const LIMIT = 2;

/** Lines below each other. What one reports is kept above them all, as a quotation does. */
const pageOf = (lines: number) => `<!doctype html><div id="root"></div><script type="module">
  import { QueryClientProvider } from '@tanstack/react-query';
  import { createElement, useCallback, useState } from 'react';
  import { createRoot } from 'react-dom/client';
  import { queryClient } from '/api/query-client.ts';
  import { LandedQuotePanel } from '/workbench/quotation/landed/landed-quote-panel.tsx';

  const product = ${JSON.stringify({ ...emptyProduct, model: 'P-1', name: '保温瓶', exwPrice: 26.5, cartonQty: 24, cbm: 0.05, cartonWeight: 12 })};
  const terms = { product, qty: 100, currency: 'CNY', deliveryPlace: 'originPort', deliveryAddress: '宁波' };
  function Quotation() {
    const [, setLast] = useState();
    const onStateChange = useCallback((state) => setLast(state), []);
    return Array.from({ length: ${lines} }, (_, key) => createElement(LandedQuotePanel, { key, ...terms, onStateChange }));
  }
  createRoot(document.getElementById('root')).render(
    createElement(QueryClientProvider, { client: queryClient }, createElement(Quotation)),
  );
</script>`;

const product = await startProduct();
const host = await product.serveWeb();
process.env.WORKBENCH = new URL(pageAddress).origin;
const root = fileURLToPath(new URL('../web', import.meta.url));
const modules = await createServer({
  root,
  configFile: `${root}/vite.config.ts`,
  appType: 'custom',
  logLevel: 'error',
  server: { host: '127.0.0.1', port: 0, hmr: false },
});
modules.middlewares.use(async (request, response) => {
  const address = request.originalUrl ?? '';
  const lines = Number(new URL(address, pageAddress).searchParams.get('lines'));
  response.setHeader('content-type', 'text/html');
  response.end(await modules.transformIndexHtml(address, pageOf(lines)));
});
await modules.listen();
const address = modules.resolvedUrls?.local[0] ?? '';
const browser = await chromium.launch({ executablePath: chromiumPath ?? '' });

const few = await costOfKeyPress(2);
const many = await costOfKeyPress(20);
await browser.close();
await modules.close();
await host.close();
await product.close();

const ratio = many / few;
console.log(
  `A key press: ${few.toFixed(2)} ms in one of 2 lines, ${many.toFixed(2)} ms in one of 20. Ratio ${ratio.toFixed(2)}, at most ${LIMIT}.`,
);
process.exit(ratio > LIMIT ? 1 : 0);

/** In milliseconds. The best of many rounds tells least of what else the machine does. */
async function costOfKeyPress(lines: number): Promise<number> {
  const page = await browser.newPage({ viewport: { width: 1280, height: 860 }, locale: 'zh-CN' });
  await page.goto(`${address}?lines=${lines}`);
  await page
    .getByRole('button', { name: '目标' })
    .nth(lines - 1)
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
