import { expect, test } from 'vitest';
import type { RealtimeEventType } from '../../shared/realtime-event.ts';
import { familiesAfter, queries } from './query-table.ts';

test.each<[RealtimeEventType, string]>([
  ['message.received', 'accounts conversations messages operation-safety'],
  ['translation.completed', 'accounts conversations messages operation-safety'],
  [
    'translation.preference.changed',
    'accounts conversations messages operation-safety translation-preference',
  ],
  ['conversation.upserted', 'accounts conversations operation-safety'],
  ['crm.contact.created', 'accounts contacts conversations crm-contacts operation-safety'],
  ['history.sync.changed', 'accounts contacts conversations history-tasks messages operation-safety'],
  [
    'integration.preference.changed',
    'accounts integration-preference meta-apps meta-configurations operation-safety',
  ],
  ['sending.queued', 'accounts operation-safety'],
])('%s makes old: %s', (event, families) => {
  expect(familiesAfter(event).flat().sort().join(' ')).toBe(families);
});

test('each family belongs to one entry, and a screen reads it', () => {
  const names = Object.values(queries).map(
    (entry) => (typeof entry === 'function' ? entry() : entry).queryKey[0],
  );
  expect(new Set(names).size).toBe(names.length);
  const sources = import.meta.glob<string>('../**/*.{ts,tsx}', {
    query: '?raw',
    import: 'default',
    eager: true,
  });
  const { './query-table.ts': _, ...screens } = sources;
  const text = Object.values(screens).join('\n');
  expect(Object.keys(queries).filter((name) => !RegExp(`\\bqueries\\.${name}\\b`).test(text))).toEqual([]);
});
