// Typing costs the same in a chat of 100 messages and in one of 10,000 beside 10,000 other chats.
import { chromium } from 'playwright';
import { addCrowd, addMessages } from '../test/builders/crowd.ts';
import { pageAddress, startProduct } from '../test/builders/product.ts';
import { chromiumPath } from '../test/engines/programs.ts';

const LIMIT = 1.5;

const product = await startProduct();
const web = await product.serveWeb();
const browser = await chromium.launch({ executablePath: chromiumPath ?? '' });
const usual = await costOfTenLetters(await addMessages(product.runtime, 'Carmen Ruiz', 100));
const address = await addMessages(product.runtime, 'Diego Morales', 10_000);
await addCrowd(product.runtime, address, 10_000);
const crowded = await costOfTenLetters(address);
await browser.close();
await web.close();
await product.close();

const ratio = crowded / usual;
console.log(
  `Ten letters: ${usual.toFixed(1)} ms among few, ${crowded.toFixed(1)} ms among many. Ratio ${ratio.toFixed(2)}, at most ${LIMIT}.`,
);
process.exit(ratio > LIMIT ? 1 : 0);

/** In milliseconds. The best of many rounds tells least of what else the machine does. */
async function costOfTenLetters(address: string): Promise<number> {
  const page = await browser.newPage({ viewport: { width: 1280, height: 860 }, locale: 'zh-CN' });
  await page.goto(pageAddress + address);
  await page.getByLabel('收到的消息正文').first().waitFor();
  const cost = await page.getByRole('textbox', { name: '消息输入框' }).evaluate((element) => {
    element.focus();
    const rounds = Array.from({ length: 200 }, () => {
      const start = performance.now();
      for (let letter = 0; letter < 10; letter++) {
        element.ownerDocument.execCommand('insertText', false, 'a');
        element.getBoundingClientRect();
      }
      return performance.now() - start;
    });
    return Math.min(...rounds);
  });
  await page.close();
  return cost;
}
