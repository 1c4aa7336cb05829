// A quotation of a hundred lines is made in at most twelve times the time of one with ten.
import { emptyProduct, type Product } from '../shared/products/product.ts';
import type { Conversation } from '../shared/types.ts';
import { startProduct } from '../test/builders/product.ts';
import { median } from './median.ts';

const ROUNDS = 15;
const LIMIT = 12;

const { runtime, close } = await startProduct();
const { port } = runtime.server.address() as { port: number };

async function ask<Answer>(method: string, path: string, body?: unknown): Promise<Answer> {
  const response = await fetch(`http://127.0.0.1:${port}/api/v1/${path}`, {
    method,
    headers: {
      'content-type': 'application/json',
      authorization: `Bearer ${runtime.access.standalone?.token}`,
    },
    ...(body !== undefined && { body: JSON.stringify(body) }),
  });
  const answer = JSON.parse(await response.text());
  if (!response.ok) throw new Error(answer.error);
  return answer;
}

const [conversation] = await ask<Conversation[]>('GET', 'conversations');
const products: Product[] = [];
for (let index = 0; index < 100; index++) {
  const pump = { ...emptyProduct, model: `P-${index}`, name: '水泵', exwPrice: 80, cartonQty: 10, cbm: 0.05 };
  products.push(await ask<Product>('POST', 'workbench/products', pump));
}

/** As the page sends it, once every price was confirmed. */
async function quotationOf(count: number): Promise<object> {
  const fees = { inlandPerOrder: 800, customsPerOrder: 300, portChargesPerOrder: 500 };
  const calculation = { qty: 10, shipmentQty: count * 10, currency: 'CNY', incoterm: 'FOB', ...fees };
  const lines: object[] = [];
  for (const { id: productId } of products.slice(0, count)) {
    const path = `workbench/products/${productId}/quote-calculation`;
    const quote = await ask<{ tiers: { target: { unitPrice: number } } }>('POST', path, calculation);
    const { unitPrice } = quote.tiers.target;
    const confirmation = { priceConfirmed: true, suggestedPrice: unitPrice, quotedPrice: unitPrice };
    lines.push({ productId, qty: 10, calculation, confirmation });
  }
  return { conversationId: conversation?.id, currency: 'CNY', lines };
}

const quotations = { ten: await quotationOf(10), hundred: await quotationOf(100) };
const costs = { ten: [] as number[], hundred: [] as number[] };
// In turns, so that both meet the machine in the same mood.
for (let round = 0; round < ROUNDS; round++) {
  for (const size of ['ten', 'hundred'] as const) {
    const start = performance.now();
    await ask('POST', 'workbench/documents/from-products', quotations[size]);
    costs[size].push(performance.now() - start);
  }
}
const [ten, hundred] = [median(costs.ten), median(costs.hundred)];
const ratio = hundred / ten;
console.log(
  `100 lines: ${hundred.toFixed(1)} ms, 10 lines: ${ten.toFixed(1)} ms. Ratio ${ratio.toFixed(1)}, at most ${LIMIT}.`,
);
if (ratio > LIMIT) process.exitCode = 1;
await close();
process.exit();
