import { expect, test } from 'vitest';
import { queries } from './query-table.ts';

test('each family belongs to one entry, and one that a screen reads in its own way has that screen', () => {
  const entries = Object.entries(queries).map(([name, entry]) => ({
    name,
    ...(typeof entry === 'function' ? entry(undefined as never) : entry),
  }));
  expect(new Set(entries.map(({ queryKey }) => queryKey[0])).size).toBe(entries.length);

  const files = import.meta.glob<string>('../**/*.{ts,tsx}', {
    query: '?raw',
    import: 'default',
    eager: true,
  });
  const { './query-table.ts': _, ...screens } = files;
  const text = Object.values(screens).join('\n');
  const own = entries.filter((entry) => !('queryFn' in entry)).map(({ name }) => name);
  expect(own.filter((name) => !RegExp(`\\bqueries\\.${name}\\b`).test(text))).toEqual([]);
});
