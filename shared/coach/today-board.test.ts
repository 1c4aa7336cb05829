import { expect, test } from 'vitest';
import { partOfBoard, visibleTodayTasks } from './today.ts';
import {
  type TodayBoardInput,
  type TodayConversation,
  type TodayDocument,
  type TodayProduct,
  todayBoard,
} from './today-board.ts';

// Noon in China.
const now = Date.parse('2026-03-10T04:00:00Z');
const chat: TodayConversation = {
  id: 'chat',
  accountId: 'sales',
  contactId: 'ana',
  name: 'Ana',
  lastMessage: null,
  lastInboundAt: null,
};
const line = { productId: 'lamp', name: 'L-1', price: 5, marginPercent: null, floorMarginPercent: null };
const quote: TodayDocument = {
  id: 'q1',
  rootId: 'q1',
  revision: 1,
  number: 'Q-1',
  type: 'QUOTATION',
  conversationId: 'chat',
  contactId: 'ana',
  createdAt: '2026-03-01T04:00:00.000Z',
  status: 'sent',
  deleted: false,
  validUntil: '2026-04-01',
  sentAt: '2026-03-01T04:00:00.000Z',
  messageId: 'm1',
  lines: [line],
  manuallyResolved: false,
  manuallyResolvedAt: null,
  freightExcluded: false,
};
const product: TodayProduct = { id: 'lamp', name: 'L-1', archived: false, unitVolumeCbm: 1, unitWeightKg: 1 };
const sent = (at: string) => ({ lastMessage: { id: 'm1', direction: 'outbound' as const, at } });
const margin = (marginPercent: number) => [{ ...line, marginPercent, floorMarginPercent: 10 }];

type Given = {
  chat?: Partial<TodayConversation>;
  documents?: Partial<TodayDocument>[];
  product?: Partial<TodayProduct>;
};

function board(given: Given) {
  const input: TodayBoardInput = {
    conversations: [{ ...chat, ...given.chat }],
    documents: (given.documents ?? []).map((document) => ({ ...quote, ...document })),
    products: [{ ...product, ...given.product }],
  };
  return todayBoard(input, now);
}

const newDraft = { id: 'q2', revision: 2, status: 'draft', sentAt: null };

test.each<[string, Given, string[]]>([
  [
    'a quotation of yesterday',
    { documents: [{ validUntil: '2026-03-09' }] },
    ['Q-1 已于 2026-03-09 过期，客户还没答复'],
  ],
  [
    'one that was answered',
    { documents: [{ validUntil: '2026-03-09' }], chat: { lastInboundAt: '2026-03-02' } },
    [],
  ],
  [
    'one that never left',
    { documents: [{ validUntil: '2026-03-09', sentAt: null }] },
    ['Q-1 已于 2026-03-09 过期'],
  ],
  ['the last day', { documents: [{ validUntil: '2026-03-10' }] }, ['Q-1 今天到期']],
  ['three days left', { documents: [{ validUntil: '2026-03-13' }] }, ['Q-1 还有 3 天到期']],
  ['four days left', { documents: [{ validUntil: '2026-03-14' }] }, []],
  ['no real day', { documents: [{ validUntil: '2026-02-30' }] }, []],
  ['a newer draft', { documents: [{ validUntil: '2026-03-09' }, newDraft] }, []],
  ['a voided revision', { documents: [{ validUntil: '2026-03-09' }, { ...newDraft, status: 'void' }] }, []],
  ['three days of silence', { chat: sent('2026-03-07T04:00:00Z') }, ['Ana 这边 3 天没回了']],
  ['a little less', { chat: sent('2026-03-07T05:00:00Z') }, []],
  [
    'silence after a quotation whose answer is known',
    {
      chat: sent('2026-03-01T04:00:00Z'),
      documents: [{ manuallyResolved: true, manuallyResolvedAt: '2026-03-02' }],
    },
    [],
  ],
  ['a thin margin', { documents: [{ lines: margin(12.5) }] }, ['L-1 这次的利润有点薄']],
  ['a margin with some reserve', { documents: [{ lines: margin(13) }] }, []],
  ['freight left out', { documents: [{ type: 'PI', freightExcluded: true }] }, ['Q-1 的运费再核对一下']],
  ['a packing list', { documents: [{ type: 'PL', freightExcluded: true }] }, []],
  ['no size', { product: { unitVolumeCbm: null, unitWeightKg: 0 } }, ['L-1 还差每件体积和每件重量']],
  ['an archived product', { product: { unitVolumeCbm: null, archived: true } }, []],
])('%s', (_, given, titles) => {
  expect(board(given).tasks.map(({ title }) => title)).toEqual(titles);
});

test('the most urgent comes first, five are shown, and what was put aside today stays away', () => {
  const documents = Array.from({ length: 7 }, (_, index) => {
    const id = `q${index}`;
    return { id, rootId: id, validUntil: index === 6 ? '2026-03-01' : '2026-03-11' };
  });
  const today = board({ documents, chat: sent('2026-03-01T00:00:00Z') });
  const shown = (ids: string[], day = today.day, limit?: number) =>
    visibleTodayTasks(today, { day, ids }, limit).map(({ id }) => id);
  expect(shown([])).toEqual(['expired:q6', 'no-reply:chat', 'expiring:q0', 'expiring:q1', 'expiring:q2']);
  expect(shown(['expired:q6'])[0]).toBe('no-reply:chat');
  expect(shown(['expired:q6'], '2026-03-09', 9)).toHaveLength(5);
  expect(shown([], today.day, -1)).toEqual([]);
  const part = partOfBoard(today, 2, { day: today.day, ids: ['expired:q6'] });
  expect([part.count, part.tasks.map(({ id }) => id)]).toEqual([7, ['no-reply:chat', 'expiring:q0']]);
  expect(today.stats).toEqual({ customers: 1, monthlyQuotes: 7 });
});
