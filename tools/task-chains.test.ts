import { expect, test } from 'vitest';
import { TaskChains } from './task-chains.ts';

test('tasks of one key run in call order, also after a failure; other keys do not wait', async () => {
  const chains = new TaskChains();
  const events: string[] = [];
  const gate = Promise.withResolvers<void>();

  const first = chains.run('a', async () => {
    await gate.promise;
    events.push('a1');
    throw new Error('a1 failed');
  });
  const second = chains.run('a', () => events.push('a2'));
  await chains.run('b', () => events.push('b'));
  await chains.settled('unknown');
  expect(events).toEqual(['b']);

  gate.resolve();
  await expect(first).rejects.toThrow('a1 failed');
  expect(await second).toBe(3);
  expect(events).toEqual(['b', 'a1', 'a2']);
});

test('settled waits for the tasks there are, idle also for those they add', async () => {
  const chains = new TaskChains();
  const events: string[] = [];
  void chains.run('a', () => {
    events.push('a1');
    void chains.run('b', async () => {
      await new Promise(setImmediate);
      events.push('b');
    });
  });
  await chains.settled('a');
  expect(events).toEqual(['a1']);
  await chains.idle();
  expect(events).toEqual(['a1', 'b']);
});
