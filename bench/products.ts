// Typing costs the same in an empty product and in one with thirty tiers and a long specification. Searching costs the
// same for each product among 200 and among 2,000.
import { chromium, type Locator, type Page } from 'playwright';
import { emptyProduct, type ProductInput } from '../shared/products/product.ts';
import { pageAddress, startProduct } from '../test/builders/product.ts';
import { chromiumPath } from '../test/engines/programs.ts';

const LIMIT = 2;

const product = await startProduct();
const web = await product.serveWeb();
const browser = await chromium.launch({ executablePath: chromiumPath ?? '' });
const page = await browser.newPage({ viewport: { width: 1280, height: 860 }, locale: 'zh-CN' });
await page.goto(`${pageAddress}?view=quotes&tab=products`);

const qtyTiers = Array.from({ length: 30 }, (_, tier) => ({
  minQty: tier * 100 + 1,
  maxQty: tier * 100 + 100,
  basePrice: 30 - tier / 2,
}));
await addProducts(page, 1, { name: '满', specifications: '规'.repeat(5000), qtyTiers, exwPrice: 1 });
const name = page.getByRole('textbox', { name: '品名' });

await page.reload();
await page.getByRole('button', { name: '新增产品' }).first().click();
const empty = await costOfTenLetters(name);
await page.reload();
await page.getByTitle('打开产品资料').click();
compare('Ten letters in a product', empty, await costOfTenLetters(name), 'empty', 'full');

const search = page.getByRole('textbox', { name: '搜索产品' });
await addProducts(page, 199);
const few = (await costOfTenLetters(search)) / 200;
await addProducts(page, 1800);
compare('Searching, for each product', few, (await costOfTenLetters(search)) / 2000, '200', '2,000');

await browser.close();
await web.close();
await product.close();
process.exit();

function compare(what: string, usual: number, full: number, ...among: [string, string]): void {
  const ratio = full / usual;
  console.log(
    `${what}: ${usual.toPrecision(3)} ms (${among[0]}), ${full.toPrecision(3)} ms (${among[1]}). Ratio ${ratio.toFixed(2)}, at most ${LIMIT}.`,
  );
  if (ratio > LIMIT) process.exitCode = 1;
}

async function addProducts(to: Page, count: number, input: Partial<ProductInput> = {}): Promise<void> {
  await to.evaluate(
    async ([body, times]) => {
      for (let added = 0; added < times; added++) {
        await fetch('/quendral/api/v1/workbench/products', {
          method: 'POST',
          headers: { 'content-type': 'application/json' },
          body,
        });
      }
    },
    [JSON.stringify({ ...emptyProduct, model: 'HX-75', name: '保温瓶', ...input }), count] as const,
  );
  await to.reload();
}

/** In milliseconds. The best of many rounds tells least of what else the machine does. */
async function costOfTenLetters(field: Locator): Promise<number> {
  return field.evaluate((element) => {
    element.focus();
    const rounds = Array.from({ length: 60 }, () => {
      const start = performance.now();
      for (let letter = 0; letter < 10; letter++) {
        // Every product has it in its model: the list stays as long as it is.
        element.ownerDocument.execCommand('selectAll');
        element.ownerDocument.execCommand('insertText', false, letter % 2 ? 'x' : '7');
        element.getBoundingClientRect();
      }
      return performance.now() - start;
    });
    return Math.min(...rounds);
  });
}
