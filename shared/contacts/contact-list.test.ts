import { expect, test } from 'vitest';
import { contactMatches, orderContacts } from './contact-list.ts';

const contact = (id: string, alias: string, displayName: string, createdAt = '') => ({
  id,
  alias,
  displayName,
  phone: '+4917139200142',
  createdAt,
});

test('contacts stand under the name their owner gave them, in the order of a Chinese directory', () => {
  const contacts = [
    contact('a', '', '仓库 10', '2025-03-01'),
    contact('b', '阿丽', 'Zoe', '2025-03-02'),
    contact('c', ' ', '仓库 9', '2025-03-03'),
    contact('d', '', 'Émile', '2025-03-02'),
    contact('e', '', 'emile', '2025-03-01'),
  ];
  const ids = (order: 'name' | 'recent') => orderContacts(contacts, order).map(({ id }) => id);
  expect(ids('name')).toEqual(['b', 'c', 'a', 'd', 'e']);
  expect(ids('recent')).toEqual(['c', 'b', 'd', 'a', 'e']);
});

test.each([
  ['阿丽', true],
  [' zoe ', true],
  ['9200', true],
  ['wang', false],
])('a search for "%s" finds the contact: %s', (query, found) => {
  expect(contactMatches(contact('b', '阿丽', 'Zoe'), query)).toBe(found);
});
