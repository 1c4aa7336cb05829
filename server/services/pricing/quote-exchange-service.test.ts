import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import type { Currency } from '../../../shared/currencies.ts';
import { QuoteExchangeService } from './quote-exchange-service.ts';

const receipts = new QuoteExchangeService({ now: () => Date.now() });
const fetchedAt = '2026-03-02T08:00:00.000Z';

/** A rate that moves with every question. */
function movingRates() {
  let rate = 0.125;
  return {
    async conversion(base: Currency, quote: Currency) {
      rate *= 2;
      return { base, quote, rate: rate / 2, source: 'A', fetchedAt, manual: false, warning: null };
    },
  };
}

const subject = { owner: 'anna', productId: randomUUID(), request: { qty: 5 }, from: 'CNY' as Currency };
const refusal = { code: 'QUOTE_EXCHANGE_REQUIRED' };

async function receiptFor(given = subject) {
  const { resolver, finish } = receipts.capture(movingRates(), given);
  await resolver.conversion('CNY', 'USD');
  expect((await resolver.conversion('USD', 'CNY')).rate).toBe(8);
  return finish();
}

test('a receipt repeats its rates though they have moved, and converts nothing else', async () => {
  const { exchangeToken, exchangeRate } = await receiptFor();
  // The day of the rate, not that of the price.
  expect(exchangeRate).toEqual({ from: 'USD', to: 'CNY', rate: 8, source: 'api', capturedAt: fetchedAt });
  // Defaults that are spelled out change nothing.
  const request = { ...subject.request, currency: 'USD', capitalDays: 0 } as const;
  const restored = receipts.restore(exchangeToken, { ...subject, request });
  expect(restored.exchangeRate).toEqual(exchangeRate);
  expect((await restored.resolver.conversion('CNY', 'USD')).rate).toBe(0.125);
  await expect(restored.resolver.conversion('CNY', 'EUR')).rejects.toMatchObject(refusal);
  const bare = receipts.restore(undefined, subject).resolver;
  expect((await bare.conversion('CNY', 'CNY')).rate).toBe(1);
  await expect(bare.conversion('CNY', 'USD')).rejects.toMatchObject(refusal);
});

test.each([
  ['another quantity', { request: { qty: 6 } }],
  ['another product', { productId: randomUUID() }],
  ['another owner', { owner: 'ben' }],
  ['another currency', { from: 'EUR' as Currency }],
])('a receipt is refused for %s', async (_, other) => {
  const { exchangeToken } = await receiptFor();
  expect(() => receipts.restore(exchangeToken, { ...subject, ...other })).toThrow('汇率记录已失效');
});

test('a receipt that was changed, or is from before a restart, is refused', async () => {
  const { exchangeToken = '' } = await receiptFor();
  const [content = '', signature = ''] = exchangeToken.split('.');
  const forged = Buffer.from(content, 'base64url').toString().replace('0.125', '0.5');
  const tokens = [
    `${Buffer.from(forged).toString('base64url')}.${signature}`,
    `${signature}.${content}`,
    `${exchangeToken}.x`,
    content,
  ];
  for (const token of tokens) expect(() => receipts.restore(token, subject)).toThrow('汇率记录已失效');
  const restarted = new QuoteExchangeService({ now: () => Date.now() });
  expect(() => restarted.restore(exchangeToken, subject)).toThrow('请刷新报价并重新确认价格');
});
