import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { quoteSafeFields } from '../../../shared/pricing/safe-quote.ts';
import { shipmentFeeKeys } from '../../../shared/pricing/shipment-fees.ts';
import { emptyProduct, type ProductInput } from '../../../shared/products/product.ts';
import type { QuantityTierRow } from '../../../shared/quotation/quantity-tiers.ts';
import { freightRates } from '../../../test/builders/freight.ts';
import { serveRoutes } from '../../../test/builders/route-server.ts';
import { serverRoutes } from '../../../test/builders/server-routes.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { startPricingServices } from '../../../test/stand-ins/pricing-services.ts';

const database = await testDatabase();

/** An owner with a pump that costs 10 dollars, at eight yuan a dollar. */
async function openPricing(given: Partial<ProductInput> = {}) {
  const services = await startPricingServices();
  services.known.dollar = { CNY: 8, EUR: 0.5 };
  const { routes } = await serverRoutes(database, { pricingServices: services.url });
  const { ask, log } = await serveRoutes(routes, randomUUID());
  const pump = {
    ...emptyProduct,
    model: 'A-1',
    name: '水泵',
    exwPrice: 10,
    costCurrency: 'USD',
    rebate_rate: 0,
  };
  const { body: product } = await ask('POST', '/workbench/products', { ...pump, ...given });
  const path = `/workbench/products/${product.id}`;
  const quote = (request: object) =>
    ask('POST', `${path}/quote-calculation`, { incoterm: 'FOB', ...request });
  const setFees = async (amounts: Record<string, number>) => {
    const fees = shipmentFeeKeys.map((key) => [
      key,
      { amount: amounts[key] ?? null, currency: 'CNY', basis: 'perOrder' },
    ]);
    await ask('PUT', '/workbench/fee-templates', { fees: Object.fromEntries(fees) });
  };
  return { ask, log, services, product, path, quote, setFees };
}

const itemOf = (body: { costItems: { key: string }[] }, key: string) =>
  body.costItems.find((item) => item.key === key);

test('a line bears its share of the shipment, and a cost that nobody knows is missing, not free', async () => {
  const { quote, setFees } = await openPricing();
  await setFees({ portCharges: 500, inlandFreight: 0 });
  const line = { qty: 100, shipmentQty: 400 };
  const { body } = await quote({ ...line, customsPerOrder: 800 });
  expect(itemOf(body, 'port')).toMatchObject({
    perUnit: 0.1563,
    source: 'template',
    note: '费用模板 · 500 CNY / 每票 · 本票 400 件分摊',
  });
  expect(itemOf(body, 'customs')).toMatchObject({ perUnit: 2, source: 'input' });
  expect([body.costPerUnit, body.missingCosts]).toEqual([12.1563, []]);

  const { body: open } = await quote(line);
  expect(open.missingCosts).toEqual([{ key: 'customs', label: '出口报关费' }]);
  expect(itemOf(open, 'customs')).toMatchObject({ perUnit: 0, missing: true });
  expect(open.warnings.join()).toContain('出口报关费待询价');
  expect((await quote({ qty: 100, shipmentQty: 99 })).body).toMatchObject({
    code: 'QUOTE_INVALID',
    error: '本票总数量不能小于当前产品数量，请重新核算',
  });
  expect((await quote({ qty: 1, incoterm: 'DDP' })).body.error).toBe('请先填写目的港费用与关税');
  expect((await quote({ qty: -1 })).status).toBe(400);
});

test('freight comes from the owner’s rates and lanes, and tells what it leaves out or rests on', async () => {
  const { ask, quote, setFees } = await openPricing();
  await setFees({ portCharges: 0, exportCustoms: 0 });
  await ask('PUT', '/workbench/freight', { ...freightRates, updatedAt: '2020-01-01' });
  const freight = { origin: '桂林', destination: '广东佛山', distanceKm: 250, totalCbm: 8 };
  const request = { qty: 100, freight, incoterm: 'CIF', freightPerUnit: 9 };
  const ocean = { originPort: 'Ningbo', destinationPort: 'Santos' };
  const { body: unknown } = await quote({ ...request, ocean });
  expect(itemOf(unknown, 'freight')).toBeUndefined();
  expect(unknown.freight.missing).toEqual(['国际运费（须填写航线或本票货代价）']);

  const dates = { validFrom: '2020-01-01', validUntil: '2020-02-01' };
  const lane = { ...ocean, ...dates, containerType: '40HQ', unit: 'container', rate: 300, currency: 'USD' };
  await ask('POST', '/workbench/lane-rates', lane);
  const { body } = await quote({ ...request, ocean });
  expect(itemOf(body, 'inland')).toMatchObject({ perUnit: 1, estimate: true, expiredOn: '2020-06-29' });
  expect(itemOf(body, 'freight')).toMatchObject({ perUnit: 3, provenance: 'lane', expiredOn: '2020-02-01' });
  expect(body.freight).toMatchObject({
    included: true,
    coverage: { inland: { validity: 'expired' }, ocean: { source: 'lane', validity: 'expired' } },
    statement: expect.stringContaining('Freight rate expired on 2020-02-01'),
  });
  const { body: bulky } = await quote({ ...request, ocean, freight: { ...freight, totalCbm: 160 } });
  expect(itemOf(bulky, 'freight')).toMatchObject({
    perUnit: 9,
    note: expect.stringContaining('1 柜装不下，按 3 柜计'),
  });
  const { body: factory } = await quote({ ...request, ocean, deliveryPlace: 'factory' });
  expect([factory.costPerUnit, factory.freight.statement]).toEqual([10, 'Freight not included.']);
});

test('goods for the sea go by road to the port of loading, wherever they are sold to', async () => {
  const { ask, services, quote, setFees } = await openPricing();
  await setFees({ portCharges: 0, exportCustoms: 0 });
  Object.assign(services.known, { places: { Yiwu: '1,1', Ningbo: '2,2', 香港: '3,3' }, metres: 200_000 });
  const roadOf = async (originPort: string, destination: string, incoterm = 'CIF') => {
    const freight = { origin: 'Yiwu', destination };
    const ocean = { originPort, destinationPort: destination };
    return (await quote({ qty: 100, incoterm, freight, ocean })).body.freight.route.distanceKm;
  };
  expect([await roadOf('Ningbo', 'Hamburg'), await roadOf('Yantian', '香港')]).toEqual([200, null]);
  expect(await roadOf('', 'Ningbo', 'FOB')).toBe(200);
  // This is how its length used to be remembered.
  const remembered = { origin: 'Yiwu', destination: 'Bremen', distanceKm: 210 };
  await ask('PUT', '/workbench/pricing/route', remembered);
  expect([await roadOf('Beilun', 'Bremen'), await roadOf('Ningbo', 'Bremen')]).toEqual([210, 200]);
});

test('customers see seven fields, and the prices that they pay are never read as costs', async () => {
  const tier = { minQty: 1, maxQty: null, basePrice: 6 };
  const { ask, path, quote, setFees, product } = await openPricing({ qtyTiers: [tier] });
  await setFees({ portCharges: 0, exportCustoms: 0, inlandFreight: 0 });
  const request = { qty: 100, incoterm: 'FOB' };
  const { body: safe } = await ask('POST', `${path}/quote`, request);
  expect(Object.keys(safe).toSorted()).toEqual([...quoteSafeFields].toSorted());

  const bands = [100, 500, 1000].map((qty, index) => ({ qty, marginPercent: 40 - index * 10 }));
  expect(await ask('POST', `${path}/quantity-tiers`, { request, bands })).toMatchObject({
    body: { saved: false, rows: [{ unitPrice: 10 }, { unitPrice: 8.5714 }, { unitPrice: 7.5 }] },
  });
  expect((await ask('GET', `${path}/quantity-pricing`)).body).toBeNull();
  for (let time = 0; time < 2; time++) {
    const { body } = await ask('POST', `${path}/quantity-tiers/save`, { request, bands });
    expect(body.product.qtyTiers[0]).toEqual({ minQty: 100, maxQty: 499, basePrice: 10 });
  }
  expect((await quote(request)).body.costPerUnit).toBe(6);
  const preview = { product: { ...product, exwPrice: 7 }, productId: product.id, request };
  expect((await ask('POST', '/workbench/products/quote-preview', preview)).body.costPerUnit).toBe(6);
  const unsaved = await ask('POST', '/workbench/products/quote-preview', { product, request });
  expect([unsaved.status, unsaved.body.exchangeToken]).toEqual([200, undefined]);
  const low = bands.map((band) => ({ ...band, marginPercent: 1 }));
  expect(await ask('POST', `${path}/quantity-tiers/save`, { request, bands: low })).toMatchObject({
    body: { code: 'TIER_BELOW_FLOOR' },
  });
});

test('freight that was typed for one load is doubted for larger ones, where it is paid at all', async () => {
  const { ask, path, setFees } = await openPricing();
  await setFees({ portCharges: 0, exportCustoms: 0 });
  const bands = [100, 500, 1000].map((qty) => ({ qty, marginPercent: 10 }));
  const byShip = (manualAmount: number) => ({
    incoterm: 'CIF',
    ocean: { originPort: 'Ningbo', destinationPort: 'Santos', manualAmount },
  });
  const doubt = '手填运费按 500 件填写，数量更大的档位成本可能偏低';
  for (const [typed, doubted] of [
    [{ incoterm: 'FOB', inlandPerOrder: 800 }, [1000]],
    [{ ...byShip(900), inlandPerOrder: 0 }, [1000]],
    [{ ...byShip(0), inlandPerOrder: 800 }, [1000]],
    [{ ...byShip(0), inlandPerOrder: 0 }, []],
    [{ incoterm: 'EXW', inlandPerOrder: 800 }, []],
  ] as const) {
    const request = { qty: 500, ...typed };
    const { body } = await ask('POST', `${path}/quantity-tiers`, { request, bands });
    const rows: QuantityTierRow[] = body.rows;
    expect(rows.filter(({ warnings }) => warnings.includes(doubt)).map(({ qty }) => qty)).toEqual(doubted);
  }
});

test('however many quantities a negotiation tries, it asks outside no more than one quote', async () => {
  const { ask, path, services, quote, setFees } = await openPricing();
  await setFees({ portCharges: 4000, exportCustoms: 0 });
  await ask('PUT', '/workbench/freight', freightRates);
  await ask('PUT', '/exchange-rates/override', { base: 'USD', quote: 'CNY', rate: 8 });
  services.mood = 'refusing';
  const freight = { origin: '桂林', destination: '深圳盐田港', totalCbm: 8 };
  const request = { qty: 100, currency: 'USD', freight };
  const asked = async (work: () => Promise<unknown>) => {
    const before = services.asked.length;
    await work();
    return services.asked.length - before;
  };
  const once = await asked(() => quote(request));
  const input = { request, currentUnitPrice: 20, discountPercent: 20 };
  const many = await asked(async () => {
    const { body } = await ask('POST', `${path}/negotiation-plans`, input);
    expect(body.plans[0]).toMatchObject({ kind: 'volume', available: true, belowFloor: false });
    expect(body.plans[0].qty).toBeGreaterThan(100);
  });
  expect(once).toBeGreaterThan(0);
  expect(many).toBe(once);
});

test('a broken database is no reason for the user to read', async () => {
  const { ask, path, log } = await openPricing();
  await database.query('ALTER TABLE lane_rates RENAME TO lane_rates_away', []);
  try {
    const ocean = { originPort: 'Ningbo', destinationPort: 'Santos' };
    const { status, body } = await ask('POST', `${path}/quote-calculation`, {
      qty: 1,
      incoterm: 'CIF',
      ocean,
    });
    expect([status, body.error]).toEqual([500, 'Internal server error']);
    expect(log.join()).not.toContain('lane_rates');
  } finally {
    await database.query('ALTER TABLE lane_rates_away RENAME TO lane_rates', []);
  }
});
