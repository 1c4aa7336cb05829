import { expect, onTestFinished, test } from 'vitest';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { PriceChanges } from './price-changes.ts';

test('a write that names an owner is told to them, and one that names nobody to all who look at prices', async () => {
  const database = await testDatabase();
  const told: string[] = [];
  const changes = new PriceChanges({ database, tell: (owner) => told.push(owner) });
  onTestFinished(() => changes.close());
  for (const owner of ['u_anna', 'u_ben']) changes.follow(owner);
  await database.query('DELETE FROM lane_rates WHERE owner_user_id = $1', ['u_ben']);
  await expect.poll(() => told).toEqual(['u_ben']);
  await database.query('DELETE FROM lane_rates');
  await expect.poll(() => told.toSorted()).toEqual(['u_anna', 'u_ben', 'u_ben']);
});
