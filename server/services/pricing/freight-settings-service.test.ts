import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { freightInputSchema } from '../../../shared/pricing/freight-input.ts';
import { buildFreight, buildProduct, freightRates } from '../../../test/builders/freight.ts';
import { startPricingServices } from '../../../test/stand-ins/pricing-services.ts';
import { holdTimeLimits } from '../../../test/stand-ins/time-limits.ts';

const newPath = () => join(mkdtempSync(join(tmpdir(), 'quorvel-pricing-')), 'config/pricing.json');
const shipment = (given: object) =>
  freightInputSchema.parse({
    origin: '桂林',
    destination: '广东佛山',
    distanceKm: 250,
    totalCbm: 7,
    ...given,
  });

test('an estimate learns from a real price, in its region, band and mode, and outlives the process', async () => {
  const path = newPath();
  const freight = buildFreight({ path });
  await freight.load();
  expect(await freight.estimate('anna', shipment({}))).toMatchObject({ status: 'unconfigured' });
  await freight.save('anna', freightRates);
  const first = await freight.estimate('anna', shipment({}));
  expect(first).toMatchObject({ status: 'ready', cost: 700, source: 'automatic', tierMaxKm: 300 });

  const learnt = await freight.calibrate('anna', shipment({}), 780);
  expect(learnt).toMatchObject({ cost: 780, baseCost: 700, bias: 1.1143, source: 'manual' });
  expect(learnt.calibration?.deviationPercent).toBeCloseTo(11.43, 2);
  const restarted = buildFreight({ path });
  await restarted.load();
  const costOf = async (given: object) => (await restarted.estimate('anna', shipment(given))).cost;
  expect([
    await costOf({ destination: '广东东莞', distanceKm: 300 }),
    await costOf({ distanceKm: 301 }),
    await costOf({ destination: '上海' }),
    await costOf({ mode: 'ftl' }),
    await costOf({ totalCbm: 8 }),
  ]).toEqual([780, 1050, 700, 1750, 891.44]);
});

test.each([
  [{ totalCbm: 0 }, ['货物总体积或总重量']],
  [{ totalCbm: 20, mode: 'ftl' }, ['符合载重、容积的车型']],
])('for %o there is no estimate, but its reason', async (given, missing) => {
  const freight = buildFreight({});
  await freight.save('anna', freightRates);
  const estimate = await freight.estimate('anna', shipment(given));
  expect(estimate).toMatchObject({ status: 'missing', cost: null, missing });
});

test('a distance comes from the map, and from memory once the owner has set it', async () => {
  const services = await startPricingServices();
  services.known.places = { 桂林: '110.29,25.27', 深圳盐田: '114.2,22.5' };
  services.known.metres = 512_340;
  const freight = buildFreight({ services: services.url });
  const distance = async (isRefresh?: boolean, destination = '深圳盐田港') =>
    freight.route('anna', '桂林', destination, isRefresh);
  expect(await distance()).toMatchObject({ source: 'automatic', distanceKm: 512.3, durationMinutes: 60 });
  const asked = services.asked.length;
  await distance();
  await freight.saveRoute('anna', ' 桂林', '深圳盐田港', 530);
  expect(await distance()).toMatchObject({ distanceKm: 530, remembered: true });
  expect(services.asked).toHaveLength(asked);
  expect(await distance(true, 'Mars')).toEqual({ source: 'missing', distanceKm: null });
  expect(await distance(true)).toMatchObject({ distanceKm: 512.3 });
  expect(await distance()).not.toHaveProperty('remembered');
});

test.each(['refusing', 'nonsense', 'silent'] as const)(
  'with a %s map service distances are estimated, and say so',
  async (mood) => {
    const services = await startPricingServices();
    services.mood = mood;
    const endLimits = holdTimeLimits();
    const freight = buildFreight({ services: services.url });
    const route = freight.route('anna', '桂林', '深圳');
    if (mood === 'silent') {
      await expect.poll(() => services.asked.length).toBe(2);
      endLimits();
    }
    expect(await route).toMatchObject({
      source: 'estimate',
      distanceKm: 610,
      warning: expect.stringContaining('高德路线暂未获取'),
    });
    if (mood === 'silent') {
      // It has hung: the next one doesn't wait for it.
      expect(await freight.route('anna', '桂林', '深圳')).toMatchObject({ source: 'estimate' });
      expect(services.asked).toHaveLength(2);
    }
  },
);

test('keys are sealed in the file, and an empty one switches its service off', async () => {
  const services = await startPricingServices();
  const path = newPath();
  const freight = buildFreight({ path, services: services.url });
  await freight.load();
  expect(freight.sourceStatus('anna').amap).toMatchObject({ configured: true, source: '环境变量' });
  const status = await freight.saveKeys('anna', { amap: '', hsciq: 'secret-key-1' });
  expect(status).toMatchObject({
    amap: { configured: false, source: '设置' },
    hsciq: { mask: 'secr••••••', source: '设置' },
  });
  expect(readFileSync(path, 'utf8')).not.toContain('secret-key-1');
  const { results } = await freight.testSource('anna', 'amap');
  expect(results.map(({ kind, ok }) => [kind, ok])).toEqual([
    ['geocode', false],
    ['route', false],
  ]);
  expect(services.asked).toEqual([]);

  // As after a master key was lost: what prices do without must not stop them, nor hide where it is typed again.
  writeFileSync(path, readFileSync(path, 'utf8').replace(/tag[^,]+/, 'tag\\":\\"\\"'));
  const restored = buildFreight({ path, services: services.url });
  await restored.load();
  expect(restored.sourceStatus('anna').hsciq).toMatchObject({ configured: false });
  expect(restored.sources('anna').hsEnabled).toBe(false);
});

test('fifty changes at once all reach the file, and one that can’t be written changes nothing', async () => {
  const path = newPath();
  const freight = buildFreight({ path });
  await freight.load();
  const routes = Array.from({ length: 50 }, (_, index) => `Town ${index}`);
  await Promise.all(routes.map((town, index) => freight.saveRoute(`owner ${index % 2}`, town, 'Port', 9)));
  const { owners } = JSON.parse(readFileSync(path, 'utf8'));
  const stored = ['owner 0', 'owner 1'].map((owner) => Object.keys(owners[owner].routes).length);
  expect(stored).toEqual([25, 25]);

  rmSync(dirname(path), { recursive: true });
  writeFileSync(dirname(path), 'in the way');
  await expect(freight.save('anna', freightRates)).rejects.toMatchObject({ code: 'PRICING_CONFIG_WRITE' });
  expect(freight.settings('anna').config).toBeNull();
});

test.each(['{"version":2,"owners":{}}', '{"version":1,'])(
  'a file like %s ends the start',
  async (content) => {
    const path = join(mkdtempSync(join(tmpdir(), 'quorvel-pricing-')), 'pricing.json');
    writeFileSync(path, content);
    await expect(buildFreight({ path }).load()).rejects.toThrow('运费与数据源配置无法读取');
  },
);

test('fees of products become one template, before anybody changes them', async () => {
  const products = [
    buildProduct({ id: 'old', portCharges: 300, exportCustoms: 200, updatedAt: '2025-01-01T00:00:00.000Z' }),
    buildProduct({ id: 'new', portCharges: 500, feeBasis: { portCharges: 'perOrder' } }),
  ];
  const freight = buildFreight({ products });
  const { fees, legacy } = await freight.templates('anna');
  expect([fees.portCharges, fees.exportCustoms.amount, fees.lastMile.amount, legacy.length]).toEqual([
    { amount: 500, currency: 'CNY', basis: 'perOrder' },
    200,
    null,
    2,
  ]);
  products.length = 0;
  await freight.saveTemplates('anna', { ...fees, lastMile: { ...fees.lastMile, amount: 0 } });
  await freight.acknowledgeMigration('anna', 'old');
  expect(await freight.acknowledgeMigration('anna', 'old')).toMatchObject({
    acknowledged: ['old'],
    fees: { lastMile: { amount: 0 }, portCharges: { amount: 500 } },
    legacy,
  });
});
