import { afterEach, expect, test, vi } from 'vitest';
import { inTurn } from './send-turns.ts';

afterEach(() => vi.useRealTimers());

test('sends that hang keep no other waiting, and each is asked for until it is answered', async () => {
  vi.useFakeTimers();
  const asked: string[] = [];
  const line = Promise.withResolvers<void>();
  const send = (name: string) =>
    inTurn((signal) => {
      asked.push(name);
      return new Promise<string>((resolve, reject) => {
        line.promise.then(() => resolve(name));
        signal.addEventListener('abort', () => reject(signal.reason));
      });
    });
  const answers = Promise.all(['a', 'b', 'c', 'd'].map(send));
  expect(asked).toEqual(['a', 'b']);
  await vi.advanceTimersByTimeAsync(1000);
  expect(asked).toEqual(['a', 'b', 'c', 'd']);
  await vi.advanceTimersByTimeAsync(1000);
  expect(asked.slice(4)).toEqual(['a', 'b']);
  line.resolve();
  expect(await answers).toEqual(['a', 'b', 'c', 'd']);
  await expect(inTurn(() => Promise.reject(new Error('refused')))).rejects.toThrow('refused');
});
