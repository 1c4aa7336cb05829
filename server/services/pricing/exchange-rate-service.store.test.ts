import { createServer } from 'node:http';
import { expect, test } from 'vitest';
import { conversionBetween } from '../../../shared/pricing/exchange-rate.ts';
import { serve } from '../../../test/builders/loopback-server.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { startPricingServices } from '../../../test/stand-ins/pricing-services.ts';
import { holdTimeLimits } from '../../../test/stand-ins/time-limits.ts';
import { bindStores } from '../../db/bind-stores.ts';
import { exchangeRates } from '../../db/pricing/exchange-rates.ts';
import { ExchangeRateService } from './exchange-rate-service.ts';

const store = bindStores(await testDatabase(), exchangeRates);
const HOUR_MS = 3_600_000;

/** A rate service whose answer a test may change. */
async function rateSource(label: string, answer: unknown) {
  const given = { answer, asked: 0 };
  const url = await serve(
    createServer((_request, response) => {
      given.asked += 1;
      response.end(JSON.stringify(given.answer));
    }),
  );
  return { given, source: { label, url } };
}

test('dollars are fetched once a day, and what one service lacks comes from the other', async () => {
  const first = await rateSource('A', { base: 'USD', rates: { CNY: 7, EUR: 0.5, JPY: '150', GBP: 0 } });
  const second = await rateSource('B', { base_code: 'USD', rates: { CNY: 8, JPY: 150 } });
  const sources = [first.source, second.source];
  let now = Date.now();
  const exchange = new ExchangeRateService({ store, rateSources: sources, now: () => now });
  const { rates, warning } = await exchange.snapshot('anna', 'EUR');
  expect(rates.map(({ quote, rate, source }) => [quote, rate, source])).toEqual([
    ['CNY', 14, 'A'],
    ['USD', 2, 'A'],
    ['EUR', 1, 'identity'],
    ['JPY', 300, 'A / B'],
  ]);
  expect(warning).toBe('GBP、AUD、CAD、HKD、SGD、RUB、AED、BRL、MXN 汇率不可用，请手动设置');
  const known = await exchange.knownRates('anna');
  expect(() => conversionBetween(known, 'USD', 'GBP', new Date(now))).toThrow('所选币种汇率不可用');

  // The store writes its own time, some milliseconds later.
  now += 30.5 * HOUR_MS;
  Object.assign(first.given, { answer: 'none' });
  Object.assign(second.given, { answer: { base: 'EUR', rates: { CNY: 1 } } });
  const old = await exchange.snapshot('anna');
  expect(old.rates[0]).toMatchObject({ quote: 'CNY', rate: 7 });
  expect(old.warning).toContain('汇率 30 小时前，更新失败，沿用上次值');
});

test('a rate of the owner counts both ways, is never fetched over, and gives its place back', async () => {
  const { source } = await rateSource('A', { base: 'USD', rates: { CNY: 7 } });
  const exchange = new ExchangeRateService({ store, rateSources: [source], now: () => Date.now() });
  const dollar = async () => (await exchange.snapshot('ben')).rates[0]?.rate;
  expect(await dollar()).toBe(7);
  await exchange.override('ben', 'USD', 'CNY', 9);
  await exchange.override('ben', 'CNY', 'USD', 0.125);
  await exchange.snapshot('ben', 'USD', true);
  expect(await dollar()).toBe(8);
  await exchange.override('ben', 'CNY', 'USD', null);
  expect(await dollar()).toBe(7);
  await expect(exchange.override('ben', 'CNY', 'CNY', 1)).rejects.toMatchObject({
    code: 'RATE_PAIR_INVALID',
  });
});

test('a rate service that hung is left alone for a minute, unless the user asks for new rates', async () => {
  const services = await startPricingServices();
  services.known.dollar = { CNY: 7 };
  services.mood = 'silent';
  let now = Date.now();
  const rateSources = [{ label: 'A', url: services.url }];
  const exchange = new ExchangeRateService({ store, rateSources, now: () => now });
  const endLimits = holdTimeLimits();
  const waiting = exchange.snapshot('cai');
  await expect.poll(() => services.asked.length).toBe(1);
  endLimits();
  await waiting;
  services.mood = 'well';
  expect((await exchange.snapshot('cai')).rates).toHaveLength(1);
  expect((await exchange.snapshot('cai', 'USD', true)).rates).toHaveLength(2);
  now += 60_000;
  await exchange.snapshot('cai');
  expect(services.asked).toHaveLength(3);
});
