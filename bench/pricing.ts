// A negotiation that tries some sixty quantities takes at most 80 times as long as one quote. Fifty changes of the freight
// settings at once take at most 60 times as long as one.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { shipmentFeeKeys } from '../shared/pricing/shipment-fees.ts';
import { emptyProduct } from '../shared/products/product.ts';
import { startProduct } from '../test/builders/product.ts';
import { median } from './median.ts';

const ROUNDS = 25;

const { runtime, close } = await startProduct();
const { port } = runtime.server.address() as { port: number };

async function ask(method: string, path: string, body: unknown) {
  const response = await fetch(`http://127.0.0.1:${port}/api/v1/workbench/${path}`, {
    method,
    headers: {
      'content-type': 'application/json',
      authorization: `Bearer ${runtime.access.standalone?.token}`,
    },
    body: JSON.stringify(body),
  });
  const answer = JSON.parse(await response.text());
  if (!response.ok) throw new Error(answer.error);
  return answer;
}

await measureNegotiation();
await measureChanges();
await close();
process.exit();

/** Only near a thousand million units does the fee of the order weigh little enough. */
async function measureNegotiation(): Promise<void> {
  const fee = { amount: 0, currency: 'CNY', basis: 'perOrder' };
  const fees = Object.fromEntries(shipmentFeeKeys.map((key) => [key, fee]));
  await ask('PUT', 'fee-templates', { fees: { ...fees, portCharges: { ...fee, amount: 1e9 } } });
  const pump = { ...emptyProduct, model: 'A-1', name: '水泵', exwPrice: 10, rebate_rate: 0 };
  const { id } = await ask('POST', 'products', pump);
  const request = { qty: 1, currency: 'CNY' };
  const input = { request, currentUnitPrice: 12.4, discountPercent: 0 };
  const { plans } = await ask('POST', `products/${id}/negotiation-plans`, input);
  if (!plans[0].available) throw new Error('The search ended too early');
  await compare(
    'A negotiation',
    () => ask('POST', `products/${id}/quote-calculation`, request),
    () => ask('POST', `products/${id}/negotiation-plans`, input),
    80,
  );
}

async function measureChanges(): Promise<void> {
  const { buildFreight } = await import('../test/builders/freight.ts');
  const folder = mkdtempSync(join(tmpdir(), 'bench-pricing-'));
  const freight = buildFreight({ path: join(folder, 'pricing.json') });
  await freight.load();
  const change = (town: number) => freight.saveRoute('owner', `Town ${town}`, 'Port', 9);
  const fifty = () => Promise.all(Array.from({ length: 50 }, (_, town) => change(town)));
  await fifty();
  await compare('Fifty changes', () => change(1), fifty, 60);
  rmSync(folder, { recursive: true });
}

type Work = () => Promise<unknown>;

/** In turns, so that both meet the machine in the same mood. */
async function compare(what: string, once: Work, often: Work, limit: number): Promise<void> {
  const costs = { once: [] as number[], often: [] as number[] };
  for (let round = 0; round < ROUNDS; round++) {
    costs.once.push(await costOf(once));
    costs.often.push(await costOf(often));
  }
  const [one, many] = [median(costs.once), median(costs.often)];
  const ratio = many / one;
  console.log(
    `${what}: ${many.toFixed(1)} ms against ${one.toFixed(1)} ms. Ratio ${ratio.toFixed(1)}, at most ${limit}.`,
  );
  if (ratio > limit) process.exitCode = 1;
}

async function costOf(work: Work): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}
