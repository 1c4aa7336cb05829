import { createServer } from 'node:http';
import { expect, test } from 'vitest';
import type { Currency } from '../../../shared/currencies.ts';
import { documentDay } from '../../../shared/documents/validity.ts';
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
  let passed = 0;
  const now = () => Date.now() + passed;
  const exchange = new ExchangeRateService({ store, rateSources: sources, now });
  const { rates, warning } = await exchange.snapshot('anna', 'EUR');
  expect(rates.map(({ quote, rate, source }) => [quote, rate, source])).toEqual([
    ['CNY', 14, 'A'],
    ['USD', 2, 'A'],
    ['EUR', 1, 'identity'],
    ['JPY', 300, 'A / B'],
  ]);
  expect(warning).toBe('GBP、AUD、CAD、HKD、SGD、RUB、AED、BRL、MXN 汇率不可用，请手动设置');
  const known = await exchange.knownRates('anna');
  expect(() => conversionBetween(known, 'USD', 'GBP', new Date(now()))).toThrow('所选币种汇率不可用');

  passed = 30.5 * HOUR_MS;
  Object.assign(first.given, { answer: 'none' });
  Object.assign(second.given, { answer: { base: 'EUR', rates: { CNY: 1 } } });
  const old = await exchange.snapshot('anna');
  expect(old.rates[0]).toMatchObject({ quote: 'CNY', rate: 7 });
  expect(old.warning).toContain('汇率 30 小时前，更新失败，沿用上次值');

  // A price is warned of its own rates alone. Of these the owner has set one.
  await exchange.override('anna', 'USD', 'CNY', 7.5);
  const own = await exchange.knownRates('anna');
  const warningFor = (quote: Currency) => conversionBetween(own, 'CNY', quote, new Date(now())).warning;
  expect([warningFor('USD'), warningFor('EUR')]).toEqual([null, '汇率 30 小时前，更新失败，沿用上次值']);
  // Theirs is never fetched, and grows old all the same; not by a clock that was ahead when they set it.
  passed = -20 * HOUR_MS;
  expect(warningFor('USD')).toBeNull();
  passed = 8 * 24 * HOUR_MS;
  expect(warningFor('USD')).toBe(`手动汇率自 ${documentDay()} 起未更新，请核对`);
});

test('a rate that was fetched while the clock was ahead is no rate of today', async () => {
  const { given, source } = await rateSource('A', { base: 'USD', rates: { CNY: 7 } });
  let passed = 0;
  const now = () => Date.now() + passed;
  const exchange = new ExchangeRateService({ store, rateSources: [source], now });
  const dollar = async () => {
    const rates = await exchange.knownRates('dora');
    const { rate, warning } = conversionBetween(rates, 'USD', 'CNY', new Date(now()));
    return [rate, warning];
  };
  expect(await dollar()).toEqual([7, null]);
  passed = -30 * 24 * HOUR_MS;
  Object.assign(given, { answer: 'none' });
  expect(await dollar()).toEqual([7, '汇率更新失败，沿用上次值']);
  const before = given.asked;
  Object.assign(given, { answer: { base: 'USD', rates: { CNY: 8 } } });
  expect((await dollar())[0]).toBe(8);
  expect(given.asked).toBe(before + 1);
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
  // Cleared in either direction; what was set against other currencies stays the owner's.
  await exchange.override('ben', 'EUR', 'CNY', 5);
  await exchange.override('ben', 'USD', 'CNY', null);
  expect(await dollar()).toBe(7);
  expect((await exchange.snapshot('ben', 'EUR')).rates[0]).toMatchObject({ rate: 5, manual: true });
  await exchange.override('ben', 'USD', 'CNY', 9);
  await exchange.override('ben', 'EUR', 'CNY', null);
  expect(await dollar()).toBe(9);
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
