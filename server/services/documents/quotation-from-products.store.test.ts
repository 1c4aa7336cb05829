import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { freightRates } from '../../../test/builders/freight.ts';
import { openQuotation } from '../../../test/builders/quotation.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { documentRepository } from '../../db/documents/document-repository.ts';

const database = await testDatabase();

const rebate = {
  annualQty: 5000,
  rebatePercent: 2,
  customerRebate: { confirmed: true, period: '2026', basis: 'Paid orders', settlement: 'Credit note' },
};

test('confirmed prices become a quotation that shows no cost, and its rate is the one that was confirmed', async () => {
  const { owner, services, ask, addProduct, confirmedLine, create, workbench } =
    await openQuotation(database);
  const [pump, valve] = [await addProduct('P-1'), await addProduct('V-1', { cartonQty: 0, leadTime: '' })];
  const shipment = { shipmentQty: 300 };
  const lines = [
    await confirmedLine(pump, { ...shipment, concession: { ...rebate, packagingDescription: 'Gift box' } }),
    await confirmedLine(valve, { ...shipment, qty: 200 }, 12.345),
  ];
  // The market moves before the user presses the button.
  services.known.dollar = { CNY: 7 };
  await ask('GET', '/exchange-rates?base=USD&refresh=true');
  const documentTerms = { shippingTerms: 'By sea', payment: 'Cash' };
  const { status, body } = await create(lines, { documentTerms });
  expect(status).toBe(201);
  expect(body).toMatchObject({ type: 'QUOTATION', status: 'draft', revision: 1 });
  const { payload } = body;
  expect(payload).toMatchObject({
    payment: 'Cash',
    buyer: { name: 'Lima Import' },
    exchangeRate: { from: 'USD', to: 'CNY', rate: 8 },
    freightStatement: expect.stringMatching(/subject to final booking/),
    totalCartons: 10,
  });
  expect(payload.lines).toMatchObject([
    { model: 'P-1', specifications: 'Packaging: Gift box', cartons: 10, grossWeight: 120, totalCbm: 0.5 },
    { model: 'V-1', unitPrice: 12.345, subtotal: 2469, cartons: 0, grossWeight: 0 },
  ]);
  expect(payload.shippingTerms).toMatch(/^By sea\nP-1 — Rebate: 5000 pcs/);
  expect(JSON.stringify(body)).not.toMatch(/cost|margin|floor/i);

  const { details } = await documentRepository(database).raw(owner, body.id);
  expect(details).toMatchObject({
    generatedRebateTerms: [expect.stringContaining('P-1 — ')],
    exchangeRates: [{ rate: 1 / 8 }, { rate: 1 / 8 }],
    pricingDecisions: [{ productId: pump.id }, { quotedPrice: 12.345, belowFloor: false }],
  });

  // Its answer was lost, and the product is gone by the time that it is asked for again.
  const requested = { requestId: randomUUID(), documentTerms };
  const valveOnly = [await confirmedLine(valve)];
  const made = await create(valveOnly, requested);
  await workbench.deleteProduct(owner, valve.id);
  expect((await create(valveOnly, requested)).body).toEqual(made.body);

  // The next quotation takes the old promise out before it makes its own.
  const terms = { shippingTerms: payload.shippingTerms, rebateSourceDocumentId: body.id };
  const next = await create([await confirmedLine(pump)], { documentTerms: terms });
  expect(next.body.payload.shippingTerms).toBe('By sea');
});

test('a price that no longer holds is refused with its reason, and nothing is written', async () => {
  const { ask, setFees, addProduct, confirmedLine, create, workbench, owner } = await openQuotation(database);
  const [pump, euro] = [await addProduct('P-1'), await addProduct('E-1', { costCurrency: 'EUR' })];
  const line = await confirmedLine(pump);
  const mixed = [pump, euro].map((product) => confirmedLine(product, { shipmentQty: 200 }));
  const confirmed = (more: object) => ({ ...line, confirmation: { ...line.confirmation, ...more } });
  const byShip = { originPort: 'Ningbo', destinationPort: 'Callao', useManual: true, manualAmount: 100 };
  const cif = await confirmedLine(pump, { incoterm: 'CIF', ocean: byShip, insuranceRatePercent: 1 });
  const buyer = { name: 'Acme', address: '', contact: '' };
  const answers = [
    [await create([{ ...line, qty: 200 }]), 'QUOTE_INVALID'],
    [await create([confirmed({ suggestedPrice: 1 })]), 'QUOTE_INVALID'],
    [await create([confirmed({ quotedPrice: 5 })]), 'QUOTE_INVALID'],
    [await create([confirmed({ exchangeToken: undefined })]), 'QUOTE_EXCHANGE_REQUIRED'],
    [await create(await Promise.all(mixed)), 'QUOTE_EXCHANGE_MIXED'],
    [await create([cif], { destination: 'Santos' }), 'QUOTE_ROUTE_REVIEW_REQUIRED'],
    [await create([line], { conversationId: randomUUID() }), 'CONVERSATION_NOT_FOUND'],
    [await create([line], { documentTerms: { buyer } }), 'BUYER_REVIEW_REQUIRED'],
    [await create([line], { documentTerms: { buyerMode: 'designated' } }), 'BUYER_REVIEW_REQUIRED'],
  ] as const;
  expect(answers.map(([{ body }]) => body.code)).toEqual(answers.map(([, code]) => code));
  await setFees({ inlandFreight: 900, exportCustoms: 0, portCharges: 0 });
  expect((await create([line])).body.error).toBe('建议价已变化，请重新核算并确认此价格');
  await setFees({ inlandFreight: 800 });
  expect((await create([line])).body).toMatchObject({
    code: 'QUOTE_COSTS_REQUIRED',
    error: expect.stringMatching(/^出口报关费、起运港杂费待询价/),
  });
  await workbench.deleteProduct(owner, pump.id);
  expect((await create([line])).body).toMatchObject({ code: 'PRODUCT_NOT_FOUND' });
  expect(await documentRepository(database).list(owner)).toEqual([]);
  expect((await ask('POST', '/workbench/documents/from-products', { lines: [] })).status).toBe(400);
});

test('ports are named as the lane names them, and a price below the floor needs a second word', async () => {
  const { addProduct, confirmedLine, create } = await openQuotation(database);
  const pump = await addProduct('P-1');
  const ocean = { originPort: 'Ningbo', destinationPort: 'Callao', useManual: true, manualAmount: 100 };
  const line = await confirmedLine(pump, { incoterm: 'CFR', ocean }, 10);
  const confirmation = { ...line.confirmation, belowFloorConfirmed: true };
  const { body } = await create([{ ...line, confirmation }], { documentTerms: { loadingPort: 'NINGBO ' } });
  expect(body.payload).toMatchObject({ loadingPort: 'Ningbo', destination: 'Callao', total: 1000 });
});

test('however many lines it has, a quotation asks the map no more often than one line does', async () => {
  const { services, ask, setFees, addProduct, confirmedLine, create } = await openQuotation(database);
  await setFees({ exportCustoms: 0, portCharges: 0 });
  await ask('PUT', '/workbench/freight', freightRates);
  services.mood = 'refusing';
  const products = await Promise.all(['P-1', 'P-2', 'P-3'].map((model) => addProduct(model)));
  const askedFor = async (count: number) => {
    const freight = { origin: '桂林', destination: '深圳盐田港', totalCbm: 8 };
    const given = { shipmentQty: count * 100, currency: 'CNY', freight };
    const lines = await Promise.all(products.slice(0, count).map((product) => confirmedLine(product, given)));
    const before = services.asked.length;
    expect((await create(lines, { currency: 'CNY' })).status).toBe(201);
    return services.asked.length - before;
  };
  const one = await askedFor(1);
  expect(one).toBeGreaterThan(0);
  expect(await askedFor(3)).toBe(one);
});

test('prices of larger quantities are told only while none of them is a loss', async () => {
  const { ask, addProduct, confirmedLine, create, conversation } = await openQuotation(database);
  const { id } = await addProduct('P-1');
  const path = `/workbench/products/${id}`;
  const bands = [100, 500, 1000].map((qty) => ({ qty, marginPercent: 10 }));
  const request = { qty: 100, currency: 'USD' };
  const { body } = await ask('POST', `${path}/quantity-tiers/save`, { request, bands });
  const toldAt = async (exwPrice: number, more = {}) => {
    const { id: _, createdAt, updatedAt, ...input } = body.product;
    const { body: product } = await ask('PUT', path, { ...input, exwPrice, status: 'active' });
    const made = await create([await confirmedLine(product, more)]);
    const { body: catalogue } = await ask('GET', `/conversations/${conversation.id}/client-panel/catalogue`);
    return [made.body.payload.lines[0].quantityPrices, catalogue.products[0].tierPrices];
  };
  const told = await toldAt(80);
  expect(told).toMatchObject([{ length: 3 }, { length: 3 }]);
  expect(await toldAt(85)).toEqual(told);
  expect(await toldAt(100)).toEqual([[], []]);
  expect(told[1][1]).toEqual({
    quantity: '500+ pcs',
    unitPrice: expect.stringMatching(/^USD 11[.]\d+ FOB$/),
  });

  // A supplier asked less for one order, and the tiers were made with that.
  const concession = { exwUnitPrice: 40, leadTime: '40 days' };
  const cheaper = { request: { ...request, concession }, bands };
  body.product = (await ask('POST', `${path}/quantity-tiers/save`, cheaper)).body.product;
  expect(await toldAt(60, { concession })).toEqual([[], []]);

  // A forwarder named 100 dollars for a hundred pumps, which bring no thousand across the sea.
  const way = { originPort: 'Ningbo', destinationPort: 'Callao' };
  const ocean = { ...way, useManual: true, manualAmount: 100 };
  const abroad = { request: { ...request, incoterm: 'CIF', insuranceRatePercent: 1, ocean }, bands };
  body.product = (await ask('POST', `${path}/quantity-tiers/save`, abroad)).body.product;
  const toldAbroad = async () => (await toldAt(60))[1];
  expect(await toldAbroad()).toEqual([]);
  const dates = { validFrom: '2020-01-01', validUntil: '2099-01-01' };
  const lane = { ...way, ...dates, containerType: '40HQ', unit: 'container', rate: 100, currency: 'USD' };
  expect((await ask('POST', '/workbench/lane-rates', lane)).status).toBe(201);
  expect(await toldAbroad()).toHaveLength(3);
});

test('a price of a larger quantity is told to whom it pays for, whoever it was worked out for', async () => {
  const { ask, setFees, addProduct, confirmedLine, create, conversation } = await openQuotation(database);
  await setFees({ inlandFreight: 8000, exportCustoms: 0, portCharges: 0, loadingCost: 0 });
  const valve = await addProduct('V-1');
  const bands = [100, 500, 1000].map((qty) => ({ qty, marginPercent: 10 }));
  const saveTiers = async (model: string, request: object) => {
    const product = await addProduct(model, { packagingCost: 16, status: 'active' });
    const path = `/workbench/products/${product.id}/quantity-tiers/save`;
    return (await ask('POST', path, { request: { qty: 100, currency: 'USD', ...request }, bands })).body
      .product;
  };
  const toldOf = async (lines: object[]) => {
    const { body } = await create(lines);
    return body.payload.lines[0].quantityPrices.length;
  };
  const inCatalogue = async () => {
    const { body } = await ask('GET', `/conversations/${conversation.id}/client-panel/catalogue`);
    return body.products[0].tierPrices.length;
  };

  // A truck brought a hundred pumps among ten thousand pieces.
  const shared = { shipmentQty: 10_000 };
  const pump = await saveTiers('P-1', shared);
  const beside = await confirmedLine(valve, { ...shared, qty: 9900 });
  expect(await toldOf([await confirmedLine(pump, shared), beside])).toBe(3);
  expect([await toldOf([await confirmedLine(pump)]), await inCatalogue()]).toEqual([0, 0]);

  // One customer took them without their boxes.
  await setFees({ inlandFreight: 0, exportCustoms: 0, portCharges: 0, loadingCost: 0 });
  const concession = { packagingPerUnit: 0 };
  const bare = await saveTiers('P-2', { concession });
  expect([await toldOf([await confirmedLine(bare, { concession })]), await inCatalogue()]).toEqual([3, 0]);

  // Margins of one's own may be forbidden later.
  const free = await saveTiers('P-3', { customMargin: 12 });
  const { business } = (await ask('GET', '/workbench/settings')).body;
  const marginTiers = { ...business.marginTiers, allowCustom: false };
  await ask('PATCH', '/workbench/settings/business', { ...business, marginTiers });
  expect([await toldOf([await confirmedLine(free)]), await inCatalogue()]).toEqual([3, 3]);
});

test('cartons that were corrected since the price was confirmed, or costs in another currency, make it another', async () => {
  const { ask, setFees, addProduct, confirmedLine, create, workbench, owner } = await openQuotation(database);
  await setFees({ exportCustoms: 0, portCharges: 0, loadingCost: 0 });
  await ask('PUT', '/workbench/freight', freightRates);
  const { id, createdAt, updatedAt, ...input } = await addProduct('P-1');
  const freight = { origin: '桂林', destination: '深圳盐田港', distanceKm: 500, totalCbm: 0.5, totalKg: 120 };
  const line = await confirmedLine(
    { ...input, id, createdAt, updatedAt },
    { freight, freightTotalsMode: 'automatic', costCurrency: 'CNY', customsPerOrder: 80 },
  );
  const change = (changes: object) => workbench.updateProduct(owner, id, { ...input, ...changes });
  await change({ cbm: 5, cartonWeight: 500 });
  expect((await create([line])).body.error).toBe('建议价已变化，请重新核算并确认此价格');
  await change({ costCurrency: 'EUR' });
  const path = `/workbench/products/${id}/quote-calculation`;
  expect(await ask('POST', path, line.calculation)).toMatchObject({
    status: 422,
    body: { code: 'QUOTE_INVALID', details: { costCurrency: 'EUR' } },
  });
  await change({});
  expect((await create([line])).status).toBe(201);
});
