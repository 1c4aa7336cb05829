import type { Page } from 'playwright';
import { afterAll, beforeAll, onTestFinished } from 'vitest';
import { launchBrowser } from './browser.ts';
import { pageAddress, startProduct } from './product.ts';

// The whole product, and a real browser before it.

let browser: Awaited<ReturnType<typeof launchBrowser>>;
let product: Awaited<ReturnType<typeof startProduct>>;

beforeAll(async () => {
  browser = await launchBrowser();
  product = await startProduct();
});

afterAll(async () => {
  await browser?.close();
  await product?.close();
});

/** The demo's accounts and customers behind a web host of the running test. The tests of a file share the records. */
export async function openWorkbench() {
  let isServing = true;
  const serve = () => product.serveWeb(() => isServing);
  let web = await serve();
  onTestFinished(() => web.close());

  return {
    runtime: product.runtime,
    /** While false, the web host answers as it does before the API server has started. */
    setServing(isOn: boolean) {
      isServing = isOn;
    },
    /** Cuts every connection of the page, and takes new ones after the work is done. */
    async cutConnections(work: () => Promise<unknown>) {
      await web.close();
      await work();
      web = await serve();
    },
    async open(address = '', prepare?: (page: Page) => Promise<unknown>): Promise<Page> {
      const page = await browser.newPage();
      onTestFinished(() => page.close());
      await prepare?.(page);
      await page.goto(pageAddress + address);
      return page;
    },
  };
}
