import { expect, test } from 'vitest';
import { landedQuoteRequestSchema } from '../../../shared/pricing/quote-request.ts';
import { emptyProduct, type ProductInput } from '../../../shared/products/product.ts';
import type { QuantityPricingContext } from '../../../shared/quotation/quantity-tiers.ts';
import { defaultWorkbenchSettings } from '../../../shared/settings/workbench-settings.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { workbenchRepository } from '../settings/workbench-repository.ts';

const database = await testDatabase();
const workbench = workbenchRepository(database);
const { business, identity, privacy, pricing } = defaultWorkbenchSettings;

const costTiers = [{ minQty: 1, maxQty: null, basePrice: 3 }];
const pump: ProductInput = {
  ...emptyProduct,
  model: 'A-1',
  name: '水泵',
  exwPrice: 3.5,
  qtyTiers: costTiers,
};

const saleContext = (marginPercent = 10): QuantityPricingContext => ({
  kind: 'sale',
  currency: 'USD',
  request: landedQuoteRequestSchema.parse({ qty: 100 }),
  rows: [100, 500, 1000].map((qty) => ({
    qty,
    marginPercent,
    unitPrice: 9,
    costPerUnit: 3,
    actualMargin: marginPercent,
    belowFloor: false,
    warnings: [],
  })),
  costTiers,
  generatedAt: '2026-01-01T00:00:00.000Z',
});
const saleTiers = [
  { minQty: 100, maxQty: 499, basePrice: 9 },
  { minQty: 500, maxQty: 999, basePrice: 9 },
  { minQty: 1000, maxQty: null, basePrice: 9 },
];

test('a product is kept for its owner alone, and reads what older rows lack as its default', async () => {
  const created = await workbench.createProduct('anna', pump);
  expect(await workbench.listProducts('anna')).toEqual([created]);
  expect(await workbench.getProduct('ben', created.id)).toBeNull();
  expect(await workbench.updateProduct('ben', created.id, pump)).toBeNull();
  expect(await workbench.deleteProduct('ben', created.id)).toBe(false);
  await database.query('UPDATE workbench_products SET data_json = $1 WHERE id = $2', [
    JSON.stringify({ model: 'A-1', name: '水泵' }),
    created.id,
  ]);
  expect(await workbench.getProduct('anna', created.id)).toMatchObject({
    unit: '件',
    feeBasis: { bankFee: 'perOrder' },
  });
  expect(await workbench.deleteProduct('anna', created.id)).toBe(true);
  expect(await workbench.listProducts('anna')).toEqual([]);
});

test('sale tiers take the place of the cost tiers, and are never read as costs', async () => {
  const owner = 'cai';
  const product = await workbench.createProduct(owner, pump);
  await workbench.saveQuantityPricing(owner, product, saleContext(), business);

  const priced = await workbench.getProduct(owner, product.id);
  expect(priced?.qtyTiers).toEqual(saleTiers);
  expect(await workbench.getQuantityPricing(owner, product.id)).toMatchObject({ costTiers });
  const dearer = { ...pump, exwPrice: 4, qtyTiers: saleTiers };
  expect(await workbench.updateProduct(owner, product.id, dearer)).toMatchObject({ exwPrice: 4 });
  // The tiers would be read in the other currency, and as prices of the other unit.
  for (const change of [pump, { ...dearer, costCurrency: 'JPY' as const }, { ...dearer, unit: '套' }]) {
    await expect(workbench.updateProduct(owner, product.id, change)).rejects.toMatchObject({
      code: 'SALE_TIERS_MANAGED',
    });
  }
  await workbench.deleteProduct(owner, product.id);
  expect(await workbench.getQuantityPricing(owner, product.id)).toBeNull();
});

test('without its sale tiers a product has its cost tiers back, and may change its currency', async () => {
  const owner = 'hugo';
  const product = await workbench.createProduct(owner, pump);
  await workbench.saveQuantityPricing(owner, product, saleContext(), business);
  await workbench.deleteQuantityPricing('ivo', product.id);
  expect(await workbench.getQuantityPricing(owner, product.id)).toMatchObject({ costTiers });
  await workbench.deleteQuantityPricing(owner, product.id);
  expect(await workbench.getQuantityPricing(owner, product.id)).toBeNull();
  const inDollars = { ...pump, costCurrency: 'USD' as const };
  expect(await workbench.updateProduct(owner, product.id, inDollars)).toMatchObject(inDollars);
});

test('of two windows on a product the later one does not undo the other', async () => {
  const { id } = await workbench.createProduct('jan', pump);
  await database.query('UPDATE workbench_products SET updated_at = $1 WHERE id = $2', ['2026-01-01', id]);
  const dearer = { ...pump, exwPrice: 4 };
  const save = (input: ProductInput, readAt: string) => workbench.updateProduct('jan', id, input, readAt);
  expect(await save(dearer, '2026-01-01')).toMatchObject(dearer);
  await expect(save({ ...pump, name: '泵' }, '2025-12-31')).rejects.toMatchObject({
    code: 'PRODUCT_CHANGED',
  });
  // The answer to the first save was lost, and the page repeats it.
  expect(await save(dearer, '2026-01-01')).toMatchObject(dearer);
});

test('tiers are refused once what they were worked out from has changed, and nothing is stored', async () => {
  const owner = 'dora';
  const product = await workbench.createProduct(owner, pump);
  const save = (given = product, context = saleContext(), margins = business) =>
    workbench.saveQuantityPricing(owner, given, context, margins);

  await expect(save({ ...product, exwPrice: 1 })).rejects.toMatchObject({ code: 'PRODUCT_CHANGED' });
  await expect(save(product, saleContext(3))).rejects.toMatchObject({ code: 'TIER_BELOW_FLOOR' });
  await expect(save({ ...product, id: '0' })).rejects.toMatchObject({ code: 'PRODUCT_NOT_FOUND' });
  const manyTiers = { ...saleContext(), costTiers: Array(200_000).fill(costTiers[0]) };
  await expect(save(product, manyTiers)).rejects.toMatchObject({ code: 'PRICING_SETTINGS_FULL' });
  await workbench.saveSections(owner, { business: { ...business, taxMode: 'manufacture' } });
  await expect(save()).rejects.toMatchObject({ code: 'PRICING_CHANGED' });
  expect(await workbench.getProduct(owner, product.id)).toEqual(product);
});

test('sections saved at the same moment are all kept, beside the tiers of products', async () => {
  const owner = 'emil';
  const product = await workbench.createProduct(owner, pump);
  await workbench.saveQuantityPricing(owner, product, saleContext(), business);
  const sections = {
    identity: { ...identity, company: 'Emil & Co' },
    privacy: { ...privacy, prohibited: ['保证'] },
    pricing: { ...pricing, profitRate: 12 },
    business: { ...business, taxMode: 'manufacture' as const },
    appearance: 'light' as const,
  };
  await Promise.all(
    Object.entries(sections).map(([name, value]) => workbench.saveSections(owner, { [name]: value })),
  );
  expect(await workbench.getSettings(owner)).toMatchObject(sections);
  expect(await workbench.getSettings(owner)).not.toHaveProperty('quantityPricing');
  expect(await workbench.getQuantityPricing(owner, product.id)).toMatchObject({ kind: 'sale' });
});

test("a whole document keeps, replaces or removes the model's key", async () => {
  const document = {
    identity,
    privacy,
    model: { baseUrl: 'https://example.com', model: 'm', temperature: 0 },
  };
  const hasKey = async (key?: string | null) =>
    (await workbench.saveSettings('fred', document, key)).model.hasApiKey;
  expect([await hasKey('sealed'), await hasKey(), await hasKey(null)]).toEqual([true, true, false]);
});

test('the inbox lists an address and a file, without where the file lies', async () => {
  const file = {
    fileName: '价目表.pdf',
    storageKey: 'a/b.pdf',
    mimeType: 'application/octet-stream',
    sizeBytes: 5,
  };
  const received = [
    await workbench.createImport('gina', { sourceUrl: 'https://example.com' }),
    await workbench.createImport('gina', file),
  ];
  expect(received).toMatchObject([
    { sourceType: 'url', status: 'pending_fetch', sizeBytes: null },
    { sourceType: 'file', status: 'pending_parse', fileName: '价目表.pdf' },
  ]);
  const listed = await workbench.listImports('gina');
  expect(listed).toHaveLength(2);
  expect(listed).toEqual(expect.arrayContaining(received));
  expect(JSON.stringify(listed)).not.toContain('a/b.pdf');
});
