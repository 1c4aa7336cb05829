// Makes the data root of an owner, as a process of its own for which `VORN_DATA_ROOT` names that root. A few chats are had
// with the program itself and then copied with all that belongs to them; products, tasks and documents are stored one by one.
// So every row has the form that the program gives it, also after the program has changed.
import { randomUUID } from 'node:crypto';
import type { AddressInfo } from 'node:net';
import { bindStores } from '../../server/db/bind-stores.ts';
import { clientTasks } from '../../server/db/crm/client-tasks.ts';
import { documentRepository } from '../../server/db/documents/document-repository.ts';
import { tidyTables } from '../../server/db/engine/tidy-tables.ts';
import { calendarDay, dateAfter } from '../../shared/calendar-day.ts';
import type { TradeDocument } from '../../shared/documents/document-types.ts';
import { emptyProduct, type Product, type QuantityTier } from '../../shared/products/product.ts';
import type { Conversation } from '../../shared/types.ts';
import { storedChats } from '../../test/builders/stored-chats.ts';
import { copyChats } from './copied-chats.ts';
import { type OwnerSize, ownerSizes } from './owner-sizes.ts';

// It is read when the server's modules are loaded.
process.env.WHATSAPP_STANDALONE = 'true';
const { loadConfig } = await import('../../server/config.ts');
const { createAppRuntime } = await import('../../server/runtime/create-runtime.ts');

const EXAMPLES = 10;
const MESSAGES = 40;
const LINES = 8;
/** Since when the business has been there. */
const DAYS = 700;
const DAY_MS = 86_400_000;

const asked = [
  'What is your best price for 1,000 bottles, FOB Ningbo?',
  'Could you send me the catalogue with the new colours?',
  'We need the samples before we can confirm the order.',
  'How long does it take to print our logo?',
  'The last shipment arrived, and two cartons were wet.',
  'Please keep the price until the end of the month.',
  'Is a deposit of 30% possible?',
];
const answered = [
  'Thank you for your message. I will check it with the factory and come back to you tomorrow.',
  'The lead time is 30 days after we have your deposit.',
  'Please find the details in the quotation that I have just sent.',
  'We can print your logo on both sides; the mould costs nothing from 3,000 pieces on.',
  'I am sorry to hear that. Could you send me photos of the cartons?',
];

const fees = { inlandPerOrder: 800, customsPerOrder: 300, portChargesPerOrder: 500 };
const request = { qty: 500, shipmentQty: 500 * LINES, currency: 'CNY', incoterm: 'FOB', ...fees };

const size = ownerSizes[process.argv[2] as OwnerSize];
const nobody = 'http://127.0.0.1:9';
const runtime = await createAppRuntime(
  loadConfig({
    NODE_ENV: 'test',
    ALLOW_DEMO_PROVIDER: 'true',
    SEED_DEMO: 'true',
    WA_WEB_PROXY_URL: nobody,
    META_PROXY_URL: nobody,
  }),
);
const { database, repository, workbench } = runtime;
await new Promise<void>((resolve) => runtime.server.listen(0, '127.0.0.1', resolve));
const { port } = runtime.server.address() as AddressInfo;

const examples: string[] = [];
for (let index = 0; index < EXAMPLES; index++) examples.push(await haveChat(index));
await copyChats(database, examples, { count: size.chats - EXAMPLES, days: DAYS });
// As in a program that has run for a while.
await tidyTables(database, process.env.VORN_DATA_ROOT ?? '');
const chats = await storedChats(repository);
const owner = (await repository.accountOfAnyOwner(chats[0]?.accountId ?? ''))?.ownerUserId ?? '';
await addTasks();
await addDocuments(await quotationOf(await addProducts()));
await tidyTables(database, process.env.VORN_DATA_ROOT ?? '');
await runtime.close();
process.exit();

async function ask<Answer>(method: string, path: string, body: object): Promise<Answer> {
  const authorization = `Bearer ${runtime.access.standalone?.token}`;
  const response = await fetch(`http://127.0.0.1:${port}/api/v1/${path}`, {
    method,
    // This process is also the server, and may be busy for longer than a connection is kept.
    headers: { 'content-type': 'application/json', connection: 'close', authorization },
    body: JSON.stringify(body),
  });
  const text = await response.text();
  if (!response.ok) throw new Error(`${path}: ${text}`);
  return JSON.parse(text);
}

/** Two messages a week. Every other chat ends with a question that nobody has answered. */
async function haveChat(index: number): Promise<string> {
  const [account] = await repository.accountsOfAllOwners();
  if (!account) throw new Error('The demo has no account');
  const accountId = account.id;
  const customer = { accountId, displayName: `Buyer ${index}`, phone: `+4420794600${10 + index}` };
  let chat = '';
  for (let count = 0; count < MESSAGES; count++) {
    if (count === 0 || (count + index) % 2 === 0) {
      const body = asked[(count + index) % asked.length] ?? '';
      chat = (await runtime.demo.simulateInbound({ ...customer, body })).conversationId;
    } else {
      const body = answered[(count + index) % answered.length];
      await ask('POST', `conversations/${chat}/messages`, { accountId, body, clientMessageId: randomUUID() });
    }
  }
  await database.query(
    `WITH ages AS (
       SELECT id, row_number() OVER (ORDER BY created_at DESC) * interval '3 days' - interval '3 days' AS age
       FROM messages WHERE conversation_id = $1),
     moved AS (
       UPDATE messages m SET occurred_at = occurred_at - age, created_at = created_at - age, sent_at = sent_at - age
       FROM ages WHERE ages.id = m.id)
     UPDATE followup_events e SET occurred_at = occurred_at - age, created_at = created_at - age
     FROM ages WHERE e.source_key LIKE '%:' || ages.id`,
    [chat],
  );
  await database.query(
    `UPDATE conversations SET created_at = created_at - interval '120 days' WHERE id = $1`,
    [chat],
  );
  await ask('POST', `conversations/${chat}/intelligence/analyze`, {});
  return chat;
}

async function addTasks(): Promise<void> {
  const { createClientTask } = bindStores(database, clientTasks);
  for (const [index, chat] of everyOther(size.tasks)) {
    const dueAt = new Date(Date.now() + (index % 30) * DAY_MS).toISOString();
    await createClientTask(owner, chat, { text: 'Ask whether the samples have arrived', done: false, dueAt });
  }
}

/** As many chats as are asked for, from all over the list. */
function everyOther(count: number): [number, Conversation][] {
  return Array.from({ length: count }, (_, index) => {
    const chat = chats[Math.floor((index * chats.length) / count)];
    if (!chat) throw new Error('There are no chats');
    return [index, chat];
  });
}

/** Each with prices by quantity. Those of the first one are worked out and saved by the program; the others get the same. */
async function addProducts(): Promise<Product[]> {
  const first = await addProduct(0);
  const bands = [18, 12, 8].map((marginPercent, band) => ({ qty: 500 * 4 ** band, marginPercent }));
  await ask('POST', `workbench/products/${first.id}/quantity-tiers/save`, { request, bands });
  const priced = await workbench.getProduct(owner, first.id);
  if (!priced) throw new Error('The prices by quantity were not saved');
  const products = [priced];
  for (let index = 1; index < size.products; index++) products.push(await addProduct(index, priced.qtyTiers));
  await database.query(
    `UPDATE workbench_products SET quantity_pricing_json = (
       SELECT priced.quantity_pricing_json FROM workbench_products priced WHERE priced.id = $1)`,
    [first.id],
  );
  return products;
}

function addProduct(index: number, qtyTiers: QuantityTier[] = []): Promise<Product> {
  return workbench.createProduct(owner, {
    ...emptyProduct,
    model: `HX-${1000 + index}`,
    name: `保温瓶 ${index + 1}`,
    category: '水具',
    unit: '个',
    hsCode: '9617009000',
    specifications: '双层不锈钢真空，500 ml，杯盖可作水杯。'.repeat(5),
    moq: '500 个',
    leadTime: '30 天',
    exwPrice: 20 + (index % 50),
    cartonQty: 24,
    cartonSize: '60 x 40 x 30 cm',
    cartonWeight: 12,
    cbm: 0.072,
    packaging: '彩盒',
    certifications: 'LFGB, FDA',
    sellingPoints: ['保温 24 小时', '不含双酚 A', '可印标志'],
    qtyTiers,
  });
}

/** As the page makes it, once every price was confirmed. */
async function quotationOf(products: Product[]): Promise<TradeDocument> {
  const lines: object[] = [];
  for (const { id: productId } of products.slice(0, LINES)) {
    const path = `workbench/products/${productId}/quote-calculation`;
    const quote = await ask<{ tiers: { target: { unitPrice: number } } }>('POST', path, request);
    const { unitPrice } = quote.tiers.target;
    const confirmation = { priceConfirmed: true, suggestedPrice: unitPrice, quotedPrice: unitPrice };
    lines.push({ productId, qty: request.qty, calculation: request, confirmation });
  }
  const [chat] = chats;
  return ask('POST', 'workbench/documents/from-products', {
    conversationId: chat?.id,
    currency: 'CNY',
    lines,
  });
}

/** The same quotation for others, spread over the years. All but every fifth one have been sent. */
async function addDocuments({ id }: TradeDocument): Promise<void> {
  const documents = documentRepository(database);
  const { document, details } = await documents.raw(owner, id);
  for (const [index, { id: conversationId, accountId, contactId, contactName }] of everyOther(
    size.documents,
  )) {
    if (index === 0) continue;
    const time = new Date(Date.now() - (index / size.documents) * DAYS * DAY_MS);
    const issueDate = calendarDay(time, 'Asia/Shanghai');
    const payload = {
      ...document.payload,
      issueDate,
      validUntil: dateAfter(issueDate, 15),
      buyer: { ...document.payload.buyer, name: contactName },
    };
    const context = { accountId, contactId, conversationId };
    const made = await documents.create(owner, 'QUOTATION', payload, context, details);
    if (index % 5 > 0) {
      await documents.claimSend(owner, made.id, issueDate);
      const message = await repository.createMessage({
        accountId,
        conversationId,
        direction: 'outbound',
        status: 'read',
        messageType: 'file',
        body: `${made.number}.pdf`,
        occurredAt: time.toISOString(),
        providerMessageId: `demo-media-${made.id}`,
        media: { fileName: `${made.number}.pdf`, mimeType: 'application/pdf', sizeBytes: 90_000 },
      });
      await documents.sent(owner, made.id, message.id);
    }
    await database.query('UPDATE workbench_documents SET created_at = $2 WHERE id = $1', [
      made.id,
      time.toISOString(),
    ]);
  }
}
