// Ten years of business against a few months: what the same step costs a large owner against a small one, in milliseconds and
// with the goal beside it. Names of measurements run those alone: `node bench/growth.ts message documents`.
import { randomUUID } from 'node:crypto';
import { setTimeout as delay } from 'node:timers/promises';
import type { Page } from 'playwright';
import type { CustomerPage } from '../shared/crm/crm-customer.ts';
import type { Product } from '../shared/products/product.ts';
import type { Conversation } from '../shared/types.ts';
import { draftInput, draftLine } from '../test/builders/quotation-draft.ts';
import { median } from './median.ts';
import { type OpenOwner, openOwner } from './owner/open-owner.ts';
import { slowestLetters } from './slowest-letters.ts';

const ROUNDS = 3;
/** Longer than the page waits before it asks again for a list of 5,000. */
const IDLE_MS = 160_000;
const TYPING_MS = 20_000;

/** The goal says how many times as much the large owner may take. */
const goals: Record<string, number> = {
  'Message, chat open: server CPU': 2,
  'Message, overview open: server CPU': 2,
  'Message, documents open: server CPU': 2,
  'Message, chat open: longest wait of another request': 3,
  'Message, overview open: longest wait of another request': 3,
  'Message, documents open: longest wait of another request': 3,
  'A letter in the composer while others write (95 %)': 1.5,
  'The server starts': 1.5,
  'First chat after the start': 1.5,
  'CRM overview': 2,
  'Customer list': 2,
  'Customer detail': 2,
  'Customer list after a pause': 5,
  'Search in the customer list: server CPU': 3,
  'Filter of the customer list: server CPU': 3,
  'Next page of the customer list: server CPU': 3,
  'Customer list after a recorded sale: server CPU': 2,
  'Documents page': 2,
  Diagnostics: 3,
  'Quotation of 20 lines opens: server CPU': 2,
  'A chat open and nothing happens: server CPU in a minute': 2,
};
type Figures = Record<string, number>;

const measurements: Record<string, (owner: OpenOwner) => Promise<Figures>> = {
  async start(owner) {
    const ready: number[] = [];
    const shown = await medianOf(async () => {
      ready.push(await timeOf(owner.restart));
      const page = await owner.open();
      // The first one is open already.
      await page.getByRole('list', { name: '会话列表' }).getByRole('listitem').nth(2).click();
      const time = await timeOf(() => page.getByLabel('收到的消息正文').first().waitFor());
      await page.close();
      return time;
    });
    return { 'The server starts': median(ready), 'First chat after the start': shown };
  },

  async message(owner) {
    const figures: Figures = {};
    const [chat] = await owner.ask<Conversation[]>('GET', 'conversations');
    if (!chat) throw new Error('There is no chat');
    const places = {
      chat: `?accountId=${chat.accountId}&conversationId=${chat.id}`,
      overview: '?view=overview',
      documents: '?view=quotes&tab=documents',
    };
    for (const [place, address] of Object.entries(places)) {
      const page = await owner.open(address);
      await owner.quiet();
      const waits: number[] = [];
      figures[`Message, ${place} open: server CPU`] = await medianOf(() =>
        owner.cost(async () => {
          await receive(owner, chat);
          waits.push(await longestWait(owner));
        }),
      );
      figures[`Message, ${place} open: longest wait of another request`] = median(waits);
      await page.close();
    }
    return figures;
  },

  async typing(owner) {
    const chats = await owner.ask<Conversation[]>('GET', 'conversations');
    const page = await owner.open();
    await owner.quiet();
    const write = () => receive(owner, chats[Math.floor(Math.random() * 20)]);
    const time = await slowestLetters(page, () => typeAmid(page, write));
    await page.close();
    return { 'A letter in the composer while others write (95 %)': time };
  },

  async customers(owner) {
    const times: Record<'overview' | 'list' | 'detail', number[]> = { overview: [], list: [], detail: [] };
    const costs: Record<'search' | 'filter' | 'next', number[]> = { search: [], filter: [], next: [] };
    for (let round = 0; round < ROUNDS; round++) {
      const page = await owner.open();
      await owner.quiet();
      const rows = page.getByRole('table', { name: '客户' }).getByRole('row');
      await page.getByRole('button', { name: '客户', exact: true }).click();
      times.overview.push(await timeOf(() => page.getByText(/数据更新 \d/).waitFor()));
      await owner.quiet();
      await page.getByRole('tab', { name: '客户列表' }).click();
      times.list.push(await timeOf(() => rows.nth(1).waitFor()));
      await owner.quiet();
      await rows.nth(3).click();
      times.detail.push(await timeOf(() => page.getByText('正在读取客户资料…').waitFor({ state: 'hidden' })));
      await page.keyboard.press('Escape');
      await owner.quiet();
      costs.next.push(await owner.cost(() => page.getByRole('button', { name: '下一页' }).click()));
      costs.filter.push(await owner.cost(() => page.getByRole('button', { name: '等我回复' }).click()));
      costs.search.push(
        await owner.cost(() => page.getByRole('textbox', { name: '搜索客户' }).fill('Keller')),
      );
      await page.close();
    }
    return {
      'CRM overview': median(times.overview),
      'Customer list': median(times.list),
      'Customer detail': median(times.detail),
      'Search in the customer list: server CPU': median(costs.search),
      'Filter of the customer list: server CPU': median(costs.filter),
      'Next page of the customer list: server CPU': median(costs.next),
    };
  },

  /** Nobody has looked at a customer for a quarter of an hour. */
  async pause(owner) {
    await owner.ask('GET', 'crm/customers?page=1');
    const time = await medianOf(async () => {
      await owner.quiet();
      owner.pass(20 * 60_000);
      return timeOf(() => owner.ask('GET', 'crm/customers?page=1'));
    });
    return { 'Customer list after a pause': time };
  },

  async sale(owner) {
    const {
      items: [customer],
    } = await owner.ask<CustomerPage>('GET', 'crm/customers?page=1');
    const chats = await owner.ask<Conversation[]>('GET', 'conversations');
    const chat = chats.find(({ id }) => customer?.conversationIds.includes(id));
    if (!customer || !chat) throw new Error('There is no customer');
    const place = { accountId: chat.accountId, conversationId: chat.id };
    const cost = await medianOf(async () => {
      await owner.quiet();
      return owner.cost(async () => {
        await owner.ask('POST', `crm/customers/${customer.id}/sales`, {
          ...place,
          requestId: randomUUID(),
          kind: 'outcome',
          outcome: 'won',
          occurredAt: new Date().toISOString(),
        });
        await owner.ask('GET', 'crm/customers?page=2');
      });
    });
    return { 'Customer list after a recorded sale: server CPU': cost };
  },

  documents: (owner) =>
    opening(owner, 'Documents page', async (page) => {
      await page.getByRole('button', { name: '报价', exact: true }).click();
      await page.getByText(/^[0-9]+ 份单据$/).waitFor();
    }),

  diagnostics: (owner) =>
    opening(owner, 'Diagnostics', async (page) => {
      await page.getByRole('button', { name: '设置', exact: true }).click();
      await page
        .getByRole('link', { name: '诊断与备份' })
        .or(page.getByRole('button', { name: '诊断与备份' }))
        .click();
      await page.getByText(/上次体检/).waitFor();
    }),

  async quotation(owner) {
    const products = await owner.ask<Product[]>('GET', 'workbench/products');
    const lines = products.slice(0, 20).map(({ id }) => draftLine(id, 500));
    const terms = { currency: 'CNY', deliveryPlace: 'factory', destination: '永康' } as const;
    await owner.ask(
      'POST',
      'workbench/quotation-drafts',
      draftInput({ title: 'Twenty lines', lines, ...terms }),
    );
    const cost = await medianOf(async () => {
      const page = await owner.open('?view=quotes&tab=documents');
      await owner.quiet();
      const opened = await owner.cost(async () => {
        await page
          .locator('[data-quotation-draft]', { hasText: 'Twenty lines' })
          .getByText('继续修改')
          .click();
        await page.getByRole('button', { name: '目标' }).nth(19).waitFor();
      });
      await page.close();
      return opened;
    });
    return { 'Quotation of 20 lines opens: server CPU': cost };
  },

  async idle(owner) {
    // The first look at all customers after a start reads them, and belongs to no idle page.
    await owner.ask('GET', 'crm/customers?page=1');
    const page = await owner.open();
    await owner.quiet();
    const cost = await owner.cost(() => delay(IDLE_MS));
    await page.close();
    return { 'A chat open and nothing happens: server CPU in a minute': (cost * 60_000) / IDLE_MS };
  },
};

const chosen = process.argv.slice(2);
const unknown = chosen.find((name) => !(name in measurements));
if (unknown) throw new Error(`"${unknown}" is none of: ${Object.keys(measurements).join(', ')}`);
const [few, many] = [await openOwner('small'), await openOwner('large')];
const rows: object[] = [];
for (const [name, measure] of Object.entries(measurements)) {
  if (chosen.length > 0 && !chosen.includes(name)) continue;
  // One right after the other, so that both meet the machine in the same mood.
  const [small, large] = [await measure(few), await measure(many)];
  const measured = Object.entries(small).map(([what, figure]) => {
    const ratio = Number(((large[what] ?? Number.NaN) / figure).toFixed(1));
    return { what, small: rounded(figure), large: rounded(large[what]), ratio, goal: goals[what] };
  });
  console.table(measured);
  rows.push(...measured);
}
console.table(rows);
await few.close();
await many.close();
process.exit();

function rounded(figure = Number.NaN): number {
  return Number(figure.toPrecision(3));
}

async function medianOf(measureOnce: () => Promise<number>): Promise<number> {
  const figures: number[] = [];
  for (let round = 0; round < ROUNDS; round++) figures.push(await measureOnce());
  return median(figures);
}

async function timeOf(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

/** How long it takes until the page shows what it is about, and what it has read by then. */
async function opening(
  owner: OpenOwner,
  name: string,
  open: (page: Page) => Promise<unknown>,
): Promise<Figures> {
  const read: number[] = [];
  const time = await medianOf(async () => {
    const page = await owner.open();
    await owner.quiet();
    let bytes = 0;
    page.on('requestfinished', async (request) => {
      bytes += (await request.sizes()).responseBodySize;
    });
    const taken = await timeOf(() => open(page));
    await owner.quiet();
    read.push(bytes / 1e6);
    await page.close();
    return taken;
  });
  return { [name]: time, [`${name}: MB read`]: median(read) };
}

async function receive(owner: OpenOwner, chat: Conversation | undefined): Promise<void> {
  if (!chat) throw new Error('There is no chat');
  const { accountId, contactName: displayName, contactPhone: phone } = chat;
  await owner.ask('POST', 'demo/inbound', {
    accountId,
    displayName,
    phone,
    body: `Is it ready? ${Math.random()}`,
  });
}

/** Of those that are asked one after the other for some seconds. */
async function longestWait(owner: OpenOwner): Promise<number> {
  const end = performance.now() + 6000;
  let longest = 0;
  while (performance.now() < end) {
    longest = Math.max(longest, await timeOf(() => owner.ask('GET', 'accounts')));
    await delay(20);
  }
  return longest;
}

/** Types for some seconds while others write all the time. */
async function typeAmid(page: Page, write: () => Promise<void>): Promise<void> {
  let isTyping = true;
  const writing = (async () => {
    while (isTyping) {
      await write();
      await delay(300);
    }
  })();
  const end = performance.now() + TYPING_MS;
  while (performance.now() < end) await page.keyboard.press('a', { delay: 20 });
  isTyping = false;
  await writing;
}
