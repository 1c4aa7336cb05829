import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { type LaneRateInput, matchLaneRate } from '../../../shared/pricing/lane-rates.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { bindStores } from '../bind-stores.ts';
import { laneRates } from './lane-rates.ts';

const store = bindStores(await testDatabase(), laneRates);
const lane: LaneRateInput = {
  originPort: 'Ningbo',
  destinationPort: 'Santos',
  containerType: '40HQ',
  unit: 'container',
  rate: 2500.5,
  currency: 'USD',
  validFrom: '2026-01-01',
  validUntil: '2026-01-31',
};

test('lanes are added, changed and removed by their owner alone', async () => {
  const request = [[lane, { ...lane, rate: 2600 }], randomUUID()] as const;
  const [first] = await store.addLaneRates('anna', ...request);
  // Its answer was lost.
  expect(await store.addLaneRates('anna', ...request)).toMatchObject([{ id: first?.id }, { rate: 2600 }]);
  const id = first?.id ?? '';
  expect(await store.listLaneRates('anna')).toHaveLength(2);
  expect(await store.editLaneRate('anna', id, { ...lane, rate: 1 })).toMatchObject({ id, rate: 1 });
  for (const change of [store.editLaneRate('ben', id, lane), store.removeLaneRate('ben', id)]) {
    await expect(change).rejects.toMatchObject({ code: 'LANE_NOT_FOUND' });
  }
  await store.removeLaneRate('anna', id);
  expect(await store.listLaneRates('anna')).toMatchObject([{ rate: 2600, updatedBy: 'anna' }]);
});

test('of a list that can’t be stored whole nothing is', async () => {
  const tooLong = { ...lane, originPort: '港'.repeat(200) };
  await expect(store.addLaneRates('cai', [lane, tooLong])).rejects.toThrow();
  expect(await store.listLaneRates('cai')).toEqual([]);
});

test('the rate that is valid today is found, and the last one after its end', async () => {
  await store.addLaneRates('dora', [
    lane,
    { ...lane, rate: 3000, validFrom: '2026-02-01', validUntil: '2026-02-28' },
  ]);
  const on = async (today: string) =>
    matchLaneRate(await store.listLaneRates('dora'), ' NINGBO ', 'Santos', '40HQ', today)?.rate;
  expect([
    await on('2025-12-31'),
    await on('2026-01-31'),
    await on('2026-02-01'),
    await on('2026-03-05'),
  ]).toEqual([undefined, 2500.5, 3000, 3000]);
});
