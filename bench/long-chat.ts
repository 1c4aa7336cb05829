// In an open chat of 20,000 messages another one costs and shows like in one of 200, and translations that arrive there don't
// hold up the user's typing.
import { setTimeout as delay } from 'node:timers/promises';
import { chromium, type Page } from 'playwright';
import { addMessages } from '../test/builders/crowd.ts';
import { pageAddress, startProduct } from '../test/builders/product.ts';
import { chromiumPath } from '../test/engines/programs.ts';
import { costOf } from './cost-of.ts';

const LIMIT = 2;
const ROUNDS = 7;
const MESSAGES = 5;
/** Until all that follows a message is done. */
const SETTLED_MS = 1500;

const product = await startProduct();
const { runtime } = product;
const web = await product.serveWeb();
const browser = await chromium.launch({ executablePath: chromiumPath ?? '' });

const short = await addMessages(runtime, 'Diego Morales', 200);
const long = await addMessages(runtime, 'Carmen Ruiz', 20_000);

const usual = { cost: [] as number[], wait: [] as number[], typing: [] as number[] };
const endless = { cost: [] as number[], wait: [] as number[], typing: [] as number[] };
for (let round = 0; round < ROUNDS; round++) {
  await measure(short, usual);
  await measure(long, endless);
}
await browser.close();
await web.close();
await product.close();

tell('A message costs the server in a chat of 200 and of 20,000 messages', usual.cost, endless.cost);
tell('A message shows in a chat of 200 and of 20,000 messages after', usual.wait, endless.wait);
tell('A typed letter shows there, while translations arrive, after', usual.typing, endless.typing);
process.exit();

async function measure(address: string, times: typeof usual): Promise<void> {
  const id = new URLSearchParams(address).get('conversationId') ?? '';
  const chat = await runtime.repository.getConversation(id);
  if (!chat) throw new Error('The chat is missing');
  const { accountId, contactPhone: phone, contactName: displayName } = chat;
  const page = await browser.newPage({ viewport: { width: 1280, height: 860 }, locale: 'zh-CN' });
  await page.goto(pageAddress + address);
  const received = page.getByLabel('收到的消息正文');
  await received.first().waitFor();
  await delay(2 * SETTLED_MS);

  const idle = await costOf(() => delay(SETTLED_MS));
  for (let count = 0; count < MESSAGES; count++) {
    const body = `New ${crypto.randomUUID()}`;
    const cost = await costOf(async () => {
      const start = performance.now();
      const shown = received.getByText(body).waitFor();
      await runtime.demo.simulateInbound({ accountId, phone, displayName, body });
      await shown;
      times.wait.push(performance.now() - start);
      await delay(SETTLED_MS);
    });
    times.cost.push(cost - idle);
  }
  times.typing.push(await slowestLetters(page, accountId, id));
  await page.close();
}

/** How long the slowest twentieth of what is typed takes to show, in ms, while ten translations a second arrive. */
async function slowestLetters(page: Page, accountId: string, conversationId: string): Promise<number> {
  const messages = (await runtime.repository.listMessages(conversationId)).slice(-20);
  const [translation] = messages.flatMap(({ translations }) => translations);
  if (!translation) throw new Error('Nothing is translated');
  let sent = 0;
  const arriving = setInterval(() => {
    const messageId = messages[sent % messages.length]?.id ?? '';
    const record = { ...translation, id: `t-${messageId}`, messageId, translatedText: `译文 ${sent++}` };
    runtime.publish('translation.completed', accountId, { ...record, updatedAt: new Date().toISOString() });
  }, 100);
  const field = page.getByRole('textbox', { name: '消息输入框' });
  await field.focus();
  await field.evaluate((element) => {
    const waits: number[] = [];
    Object.assign(globalThis, { waits });
    const { defaultView } = element.ownerDocument;
    element.addEventListener('keydown', ({ timeStamp }: { timeStamp: number }) => {
      defaultView.requestAnimationFrame(() => setTimeout(() => waits.push(performance.now() - timeStamp)));
    });
  });
  for (let letter = 0; letter < 100; letter++) await page.keyboard.press('a', { delay: 20 });
  const waits = await page.evaluate(() => (globalThis as unknown as { waits: number[] }).waits);
  clearInterval(arriving);
  return waits.sort((a, b) => a - b)[Math.floor(waits.length * 0.95)] ?? Number.NaN;
}

function tell(what: string, short: number[], long: number[]): void {
  const [small, large] = [median(short), median(long)];
  const ratio = large / small;
  console.log(
    `${what}: ${small.toFixed(0)} and ${large.toFixed(0)} ms. Ratio ${ratio.toFixed(2)}, at most ${LIMIT}.`,
  );
  if (ratio > LIMIT) process.exitCode = 1;
}

function median(times: number[]): number {
  return times.toSorted((a, b) => a - b)[Math.floor(times.length / 2)] ?? Number.NaN;
}
