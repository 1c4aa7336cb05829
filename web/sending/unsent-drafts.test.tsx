import { afterEach, expect, test } from 'vitest';
import { UnsentDraftStore } from './unsent-drafts.ts';

afterEach(() => sessionStorage.clear());

test('unsent texts outlive a reload, each in its own conversation, until their account is removed', () => {
  const drafts = new UnsentDraftStore(sessionStorage);
  drafts.save('a', 'b:c', 'first');
  drafts.save('a:b', 'c', 'second');
  const reloaded = new UnsentDraftStore(sessionStorage);
  expect([reloaded.read('a', 'b:c'), reloaded.read('a:b', 'c')]).toEqual(['first', 'second']);
  reloaded.removeAccount('a');
  expect([reloaded.read('a', 'b:c'), reloaded.read('a:b', 'c')]).toEqual(['', 'second']);
  expect(sessionStorage).toHaveLength(1);
});

test('a browser that keeps nothing loses no text', () => {
  const forbidden = new Proxy(sessionStorage, {
    get: () => {
      throw new DOMException('Access is denied', 'SecurityError');
    },
  });
  const drafts = new UnsentDraftStore(forbidden);
  expect(drafts.read('a', 'c')).toBe('');
  drafts.save('a', 'c', 'typed');
  expect(drafts.replace('a', 'c', 0, 'late')).toBe(false);
  expect(drafts.read('a', 'c')).toBe('typed');
});
