import { expect, test } from 'vitest';
import { ReceptionFences } from './fences.ts';

test('what happened since a reply was begun stops it at the last check, stored or not', () => {
  const fences = new ReceptionFences();
  const run = fences.begin('owner', 'chat');
  expect(fences.watch('owner', 'chat')()).toBe(false);
  fences.fence('chat');
  expect(fences.watch('owner', 'chat')()).toBe(true);
  run.end();
  expect(fences.watch('owner', 'chat')()).toBe(false);
});
