// A message that comes in while the overview of customers and today's work are open and AI reception is on costs the server
// at most twice as much as without them.
import { setTimeout as delay } from 'node:timers/promises';
import { chromium } from 'playwright';
import { defaultReception } from '../shared/reception/settings-schema.ts';
import { pageAddress, startProduct } from '../test/builders/product.ts';
import { storedChats } from '../test/builders/stored-chats.ts';
import { chromiumPath } from '../test/engines/programs.ts';
import { startModelServer } from '../test/stand-ins/model-server.ts';
import { costOf } from './cost-of.ts';
import { median } from './median.ts';

const LIMIT = 2;
const ROUNDS = 7;
/** Until all that follows a message is done, an answer of the model included. */
const SETTLED_MS = 5000;

const { runtime, ...product } = await startProduct();
const web = await product.serveWeb();
const browser = await chromium.launch({ executablePath: chromiumPath ?? '' });
const [chat] = await storedChats(runtime.repository);
if (!chat) throw new Error('The demo has no chat');
const { accountId, contactPhone: phone, contactName: displayName } = chat;
const open = async (address: string) => {
  const page = await browser.newPage({ viewport: { width: 1280, height: 860 }, locale: 'zh-CN' });
  await page.goto(pageAddress + address);
  return page;
};
const cost = async () => {
  const idle = await costOf(() => delay(SETTLED_MS));
  const busy = await costOf(async () => {
    await runtime.demo.simulateInbound({ accountId, phone, displayName, body: `Price? ${Math.random()}` });
    await delay(SETTLED_MS);
  });
  return busy - idle;
};
const page = await open(`?accountId=${accountId}&conversationId=${chat.id}`);
await page.getByLabel('收到的消息正文').first().waitFor();
await delay(SETTLED_MS);
const alone: number[] = [];
for (let round = 0; round < ROUNDS; round++) alone.push(await cost());

const models = await startModelServer();
const owner = 'u_admin';
const model = await runtime.repository.createAiProfile({
  name: 'Ours',
  kind: 'openai',
  model: 'm-1',
  baseUrl: models.url,
  ownerUserId: owner,
  apiKeyCipher: runtime.encryption.encrypt('key'),
});
const { revision: _, enabledAt: _at, ...settings } = defaultReception();
const reception = {
  ...settings,
  enabled: true,
  providerId: model.id,
  accountIds: [accountId],
  debounceSeconds: 2,
  companyInfo: 'We make lamps.',
};
const saved = await page.evaluate(
  async (body) =>
    (
      await fetch('api/v1/reception/settings', {
        method: 'PUT',
        headers: { 'content-type': 'application/json' },
        body,
      })
    ).status,
  JSON.stringify(reception),
);
if (saved !== 200) throw new Error(`AI reception could not be switched on: ${saved}`);
await open('?view=overview');
await delay(SETTLED_MS);
const together: number[] = [];
for (let round = 0; round < ROUNDS; round++) together.push(await cost());
await browser.close();
await web.close();
await product.close();
const [few, many] = [median(alone), median(together)];
const ratio = many / few;
console.log(
  `A message costs the server ${few.toFixed(0)} ms alone, ${many.toFixed(0)} ms with all that follows customers. Ratio ${ratio.toFixed(2)}, at most ${LIMIT}.`,
);
process.exit(ratio > LIMIT ? 1 : 0);
