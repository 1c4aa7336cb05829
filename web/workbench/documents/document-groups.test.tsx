import { expect, test } from 'vitest';
import { dateAfter } from '../../../shared/calendar-day.ts';
import type { DocumentStatus, TradeDocument } from '../../../shared/documents/document-types.ts';
import { documentDay } from '../../../shared/documents/validity.ts';
import { documentGroups } from './document-groups.ts';

test('documents stand where it shows what to do with them, whatever failed first', () => {
  const today = documentDay();
  const document = (status: DocumentStatus, days: number) =>
    ({ id: `${status} ${days}`, status, payload: { validUntil: dateAfter(today, days) } }) as TradeDocument;
  const documents = [
    document('sent', 9),
    document('uncertain', 9),
    document('sent', 3),
    document('sent', -1),
    document('failed', -1),
    document('void', 9),
  ];
  const groups = documentGroups(documents, false);
  expect(groups.map(({ name, documents: members }) => [name, ...members.map(({ id }) => id)])).toEqual([
    ['草稿', 'uncertain 9'],
    ['已发送', 'sent 9'],
    ['即将到期', 'sent 3'],
    ['已过期', 'sent -1'],
    ['其他', 'failed -1', 'void 9'],
  ]);
  expect(documentGroups(documents, true)).toEqual([{ name: '已删除', documents }]);

  const versions = (['draft', 'draft', 'void'] as const).map((status, index) => ({
    ...document(status, 9),
    rootId: 'one',
    revision: index + 1,
  }));
  const [first, second] = versions as [TradeDocument, TradeDocument];
  // Also where a filter hides the later one.
  expect(documentGroups([first], false, versions)).toEqual([{ name: '其他', documents: [first] }]);
  expect(documentGroups([second], false, versions)).toEqual([{ name: '草稿', documents: [second] }]);
});
