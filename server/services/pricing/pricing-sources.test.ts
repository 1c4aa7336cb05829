import { expect, test } from 'vitest';
import { startPricingServices } from '../../../test/stand-ins/pricing-services.ts';
import { holdTimeLimits } from '../../../test/stand-ins/time-limits.ts';
import { geocodeCandidates, PricingSources } from './pricing-sources.ts';

test.each([
  ['深圳盐田港', ['深圳盐田港', '深圳盐田', '深圳盐田市']],
  ['天津港口', ['天津港口', '天津', '天津市']],
  ['宁波', ['宁波']],
  ['香港', ['香港']],
])('%s is looked for as %o', (address, candidates) => {
  expect(geocodeCandidates(address)).toEqual(candidates);
});

test('answers are kept for six hours, failures are not', async () => {
  const services = await startPricingServices();
  const { url } = services;
  const row = { HSCode: '9617002000', HSName: '保温杯', ExportTaxRebateRate: '13%' };
  services.known.tariff = { 保温杯: [row, { ...row, ExportTaxRebateRate: '13' }] };
  let now = 0;
  const keys = { amap: '', hsciq: 'a/b' };
  const sources = new PricingSources({ keys, urls: { amap: url, hsciq: url }, now: () => now });
  const find = async () => (await sources.lookupHs(' 保温杯 ')).map(({ rebateRate }) => rebateRate);
  services.mood = 'refusing';
  expect(await find()).toEqual([]);
  services.mood = 'well';
  expect([await find(), await find()]).toEqual([[13], [13]]);
  now = 6 * 3_600_000;
  await find();
  expect(services.asked).toEqual(Array(3).fill('/SearchInstance/a%2Fb/1'));
  expect(await sources.geocode('宁波')).toBeNull();
  expect(services.asked).toHaveLength(3);
});

test('one slow answer about a code keeps nobody from the next', async () => {
  const services = await startPricingServices();
  const { url } = services;
  services.known.tariff = { '9617002000': { HSCode: '9617002000', ExportTaxRebateRate: '13%' } };
  const sources = new PricingSources({
    keys: { amap: '', hsciq: 'k' },
    urls: { amap: url, hsciq: url },
    now: () => 0,
  });
  const endTimeLimits = holdTimeLimits();
  services.mood = 'silent';
  const slow = sources.lookupByCode('9617002000');
  await expect.poll(() => services.asked.length).toBe(1);
  endTimeLimits();
  expect(await slow).toBeNull();
  services.mood = 'well';
  expect(await sources.lookupByCode('9617002000')).toMatchObject({ rebateRate: 13 });
});
