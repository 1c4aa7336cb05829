import { expect, test } from 'vitest';
import type { DocumentLine, DocumentPayload } from '../../../shared/documents/document-payload.ts';
import type { TradeDocument } from '../../../shared/documents/document-types.ts';
import type { EditConfirmation } from '../../../shared/documents/pricing-review.ts';
import { freightRates } from '../../../test/builders/freight.ts';
import { openQuotation } from '../../../test/builders/quotation.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { documentRepository } from '../../db/documents/document-repository.ts';
import { pricingFeature } from '../../runtime/features/pricing.ts';
import { confirmReview, reviewPricing } from './pricing-review.ts';

const database = await testDatabase();

/** A quotation for 100 pumps that cost 11 dollars with their way to the port, offered at 15, and edits of it. */
async function openEdit() {
  const world = await openQuotation(database);
  const pump = await world.addProduct('P-1');
  const { body } = await world.create([await world.confirmedLine(pump, {}, 15)], {
    documentTerms: { loadingPort: 'Ningbo', payment: '100% T/T in advance' },
  });
  const quotation: TradeDocument = body;
  const edited = (line: Partial<DocumentLine>, payload: Partial<DocumentPayload> = {}): DocumentPayload => ({
    ...quotation.payload,
    lines: quotation.payload.lines.map((former) => ({ ...former, ...line })),
    ...payload,
  });
  const review = async (line: Partial<DocumentLine>, payload?: Partial<DocumentPayload>) => {
    const path = `/workbench/documents/${quotation.id}/pricing-review`;
    return (await world.ask('POST', path, { payload: edited(line, payload) })).body;
  };
  return { ...world, quotation, edited, review };
}

test('an edit that needs other freight goes back to the workbench; prices are compared with their floor', async () => {
  const { review, setFees } = await openEdit();
  const refusals = [
    [await review({ unit: 'box' }), 'QUOTE_UNIT_CHANGED'],
    [await review({}, { loadingPort: 'Shanghai' }), '目的地或装运港已变化'],
    [await review({ quantity: 90 }), '数量已变更'],
    [await review({ productId: null }), '商品行已变化'],
    [await review({}, { currency: 'EUR' }), '币种已变化'],
    [await review({ incoterm: 'CIF' }), '改为 CIF 需要海运费，当前未配置'],
    [await review({ incoterm: 'DDP' }), '改为 DDP 需要目的港费用与关税，当前未配置'],
  ] as const;
  for (const [answer, expected] of refusals) expect(JSON.stringify(answer)).toContain(expected);

  expect(await review({}, { loadingPort: ' NINGBO', marks: 'N/M' })).toMatchObject({ changed: false });
  expect(await review({ unitPrice: 5 })).toEqual({
    changed: true,
    belowFloor: true,
    rows: [expect.objectContaining({ index: 0, costPerUnit: 11, quotedPrice: 5, belowFloor: true })],
    paymentReview: null,
  });
  // At the factory's gate nobody pays for the way to the port, whatever that costs by now.
  await setFees({ inlandFreight: 5000, exportCustoms: 0, portCharges: 0 });
  expect(await review({ incoterm: 'EXW' })).toMatchObject({ changed: true, rows: [{ costPerUnit: 10 }] });
});

test('an edit is kept with its reasons only after the user has confirmed each of them', async () => {
  const world = await openEdit();
  const { owner, quotation, edited } = world;
  const { lookupsOf } = pricingFeature(world);
  const stored = await documentRepository(database).raw(owner, quotation.id);
  const confirm = async (
    line: Partial<DocumentLine>,
    payload: Partial<DocumentPayload>,
    confirmation: EditConfirmation,
  ) => {
    const review = await reviewPricing({ ...world, lookupsOf }, owner, stored, edited(line, payload));
    return confirmReview(review, confirmation, new Date());
  };
  const refused = (code: string) => expect.objectContaining({ code });
  await expect(confirm({ unitPrice: 5 }, {}, {})).rejects.toEqual(refused('PRICE_CONFIRM_REQUIRED'));
  await expect(confirm({ unitPrice: 5 }, {}, { priceConfirmed: true })).rejects.toEqual(
    refused('BELOW_FLOOR_CONFIRM_REQUIRED'),
  );
  expect(
    await confirm({ unitPrice: 5 }, {}, { priceConfirmed: true, belowFloorConfirmed: true }),
  ).toMatchObject({
    pricingDecisions: [{ quotedPrice: 5, marginPercent: -120, belowFloorConfirmed: true, costPerUnit: 11 }],
  });
  expect(await confirm({}, { marks: 'N/M' }, {})).toEqual(stored.details);

  // The same terms in another language are no others.
  expect(await confirm({}, { payment: '100% 预付', language: 'zh' }, {})).toEqual(stored.details);
  const onCredit = { payment: '60 days after delivery' };
  const reviewed = { paymentCostConfirmed: true, paymentCostReason: ' ok. ' };
  await expect(confirm({}, onCredit, reviewed)).rejects.toEqual(refused('PAYMENT_COST_REVIEW_REQUIRED'));
  expect(await confirm({}, onCredit, { ...reviewed, paymentCostReason: 'Old customer' })).toMatchObject({
    paymentCostReviews: [{ after: '60 days after delivery', capitalDays: [0], reason: 'Old customer' }],
  });
});

test('what an edit may not touch comes from the document that it is made of', async () => {
  const world = await openEdit();
  const { owner, quotation, edited } = world;
  const { lookupsOf } = pricingFeature(world);
  const stored = await documentRepository(database).raw(owner, quotation.id);
  const forged = edited({
    mainImage: 'a'.repeat(64),
    quantityPrices: [{ minQty: 1, maxQty: null, unitPrice: 1 }],
  });
  const rate = {
    from: 'USD',
    to: 'CNY',
    rate: 1,
    source: 'manual',
    capturedAt: '2026-01-01T00:00:00Z',
  } as const;
  const payload = { ...forged, exchangeRate: rate, freightStatement: 'Free' };
  const review = await reviewPricing({ ...world, lookupsOf }, owner, stored, payload);
  expect(review.payload).toEqual(quotation.payload);

  // What larger quantities cost on one term says nothing of another.
  const tiers = [{ minQty: 500, maxQty: null, unitPrice: 12 }];
  const lines = quotation.payload.lines.map((line) => ({ ...line, quantityPrices: tiers }));
  const document = { ...stored.document, payload: { ...quotation.payload, lines } };
  const tiersOn = async (incoterm: DocumentLine['incoterm']) => {
    const source = { document, details: stored.details };
    const { payload } = await reviewPricing({ ...world, lookupsOf }, owner, source, edited({ incoterm }));
    return payload.lines[0]?.quantityPrices;
  };
  expect([await tiersOn('FOB'), await tiersOn('EXW')]).toEqual([tiers, []]);
});

test('decimals that an older document doesn’t print are no other price, unless its amount moves with them', async () => {
  const world = await openEdit();
  const { lookupsOf } = pricingFeature(world);
  const { document, details } = await documentRepository(database).raw(world.owner, world.quotation.id);
  const isChanged = async (former: Partial<DocumentLine>) => {
    const lines = document.payload.lines.map((line) => ({ ...line, ...former }));
    const stored = { document: { ...document, payload: { ...document.payload, lines } }, details };
    return (await reviewPricing({ ...world, lookupsOf }, world.owner, stored, world.edited({}))).changed;
  };
  expect(await isChanged({ unitPrice: 15.00001 })).toBe(false);
  expect(await isChanged({ unitPrice: 15.00001, subtotal: 1500.01 })).toBe(true);
});

test('a line on another term travels with the rest of its shipment, however little the page told of that', async () => {
  const { ask, addProduct, confirmedLine, create, setFees } = await openQuotation(database);
  await setFees({ exportCustoms: 0, portCharges: 0, loadingCost: 0 });
  await ask('PUT', '/workbench/freight', freightRates);
  const freight = { origin: '桂林', destination: '深圳盐田港', distanceKm: 500 };
  const lines = [];
  for (const model of ['P-1', 'P-2']) {
    // 100 pieces fill ten cartons: together they are one cubic metre.
    const shipment = {
      freight: { ...freight, totalCbm: 1, totalKg: 240 },
      shipmentQty: 200,
      currency: 'CNY',
    };
    const { confirmation, ...line } = await confirmedLine(await addProduct(model), shipment);
    const calculation = { ...line.calculation, freight };
    lines.push({ ...line, calculation, confirmation: { ...confirmation, exchangeToken: undefined } });
  }
  const { body: quotation } = await create(lines, { currency: 'CNY' });
  const [first, second] = quotation.payload.lines;
  const onTerm = (incoterm: string) => {
    const payload = { ...quotation.payload, lines: [{ ...first, incoterm }, second] };
    return ask('POST', `/workbench/documents/${quotation.id}/pricing-review`, { payload });
  };
  const { body } = await onTerm('FCA');
  // 300 yuan bring 200 pieces to the port.
  expect(body.rows).toMatchObject([{ costPerUnit: 80 + 1.5 }, { changed: false }]);
  // A document names one place: half of the goods can't stay behind.
  expect((await onTerm('EXW')).body).toMatchObject({ code: 'QUOTE_RECALCULATE' });
});

test('on another term a document never names the place where the old one delivers', async () => {
  const { ask, addProduct, confirmedLine, create } = await openQuotation(database);
  const pump = await addProduct('P-1', { default_origin: 'Wenzhou Road 8, Yongkang' });
  const ocean = { originPort: 'Ningbo', destinationPort: 'Hamburg', useManual: true, manualAmount: 100 };
  const atSea = { incoterm: 'CIF', ocean, insuranceRatePercent: 1 };
  const onBoard = { freight: { destination: 'Ningbo' }, freightPerUnit: 1, insuranceRatePercent: 1 };
  const onTerm = async (request: object, incoterm: string, places: Partial<DocumentPayload> = {}) => {
    const { body } = await create([await confirmedLine(pump, request)]);
    const { id, payload } = body;
    const lines = payload.lines.map((line: DocumentLine) => ({ ...line, incoterm }));
    const confirmation = { priceConfirmed: true, belowFloorConfirmed: true };
    const path = `/workbench/documents/${id}/revise`;
    return (await ask('POST', path, { payload: { ...payload, lines, ...places }, confirmation })).body;
  };
  const elsewhere = { code: 'QUOTE_RECALCULATE', error: expect.stringContaining('交货地点不同') };
  expect(await onTerm(onBoard, 'CIF')).toMatchObject(elsewhere);
  expect(await onTerm(atSea, 'FOB')).toMatchObject(elsewhere);
  expect(await onTerm(atSea, 'CFR')).toMatchObject({ payload: { destination: 'Hamburg' } });
  // Where the supplier is stays with the owner: only a place that was typed for the customer is named.
  expect(await onTerm(atSea, 'EXW')).toMatchObject({ payload: { loadingPort: '', destination: '' } });
  for (const destination of ['Our warehouse, Yiwu', 'Hamburg']) {
    const typed = { loadingPort: '', destination };
    expect(await onTerm(atSea, 'EXW', typed)).toMatchObject({ payload: typed });
  }
  expect(await onTerm(atSea, 'CFR', { destination: 'Bremen' })).toMatchObject({ code: 'QUOTE_RECALCULATE' });
});
