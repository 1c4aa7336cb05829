import { expect, test } from 'vitest';
import { SharedLoad } from './shared-load.ts';

test('who asks while a load runs gets the next one with all others who do, also after a failure', async () => {
  const runs: { wishes: readonly string[]; answer: PromiseWithResolvers<number> }[] = [];
  const shared = new SharedLoad((wishes: readonly string[]) => {
    const answer = Promise.withResolvers<number>();
    runs.push({ wishes, answer });
    return answer.promise;
  });
  const first = shared.ask('a');
  await expect.poll(() => runs.length).toBe(1);
  const later = [shared.ask('b'), shared.ask('c')];
  expect(runs).toHaveLength(1);
  runs[0]?.answer.reject(new Error('broken'));
  await expect(first).rejects.toThrow('broken');
  await expect.poll(() => runs.length).toBe(2);
  expect(runs[1]?.wishes).toEqual(['b', 'c']);
  runs[1]?.answer.resolve(7);
  expect(await Promise.all(later)).toEqual([7, 7]);
});
