// In an open chat of 20,000 messages another one costs and shows like in one of 200, and translations that arrive there don't
// hold up the user's typing.
import { setTimeout as delay } from 'node:timers/promises';
import { chromium, type Page } from 'playwright';
import { addMessages } from '../test/builders/crowd.ts';
import { pageAddress, startProduct } from '../test/builders/product.ts';
import { storedMessages } from '../test/builders/stored-chats.ts';
import { chromiumPath } from '../test/engines/programs.ts';
import { costOf } from './cost-of.ts';
import { median } from './median.ts';
import { slowestLetters } from './slowest-letters.ts';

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
  const chat = await runtime.repository.conversationOfAnyOwner(id);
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
  times.typing.push(await lettersAmidTranslations(page, accountId, id));
  await page.close();
}

/** How long a letter takes to show while ten translations a second arrive. */
async function lettersAmidTranslations(
  page: Page,
  accountId: string,
  conversationId: string,
): Promise<number> {
  const messages = (await storedMessages(runtime.repository, conversationId)).slice(-20);
  const [translation] = messages.flatMap(({ translations }) => translations);
  if (!translation) throw new Error('Nothing is translated');
  let sent = 0;
  const arriving = setInterval(() => {
    const messageId = messages[sent % messages.length]?.id ?? '';
    const record = { ...translation, id: `t-${messageId}`, messageId, translatedText: `译文 ${sent++}` };
    runtime.publish('translation.completed', accountId, { ...record, updatedAt: new Date().toISOString() });
  }, 100);
  const type = async () => {
    for (let letter = 0; letter < 100; letter++) await page.keyboard.press('a', { delay: 20 });
  };
  return slowestLetters(page, type).finally(() => clearInterval(arriving));
}

function tell(what: string, short: number[], long: number[]): void {
  const [small, large] = [median(short), median(long)];
  const ratio = large / small;
  console.log(
    `${what}: ${small.toFixed(0)} and ${large.toFixed(0)} ms. Ratio ${ratio.toFixed(2)}, at most ${LIMIT}.`,
  );
  if (ratio > LIMIT) process.exitCode = 1;
}
