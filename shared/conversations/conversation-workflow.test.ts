import { expect, test } from 'vitest';
import type { Conversation } from '../types.ts';
import {
  conversationInteraction,
  conversationStatus,
  dueConversations,
  sortConversations,
} from './conversation-workflow.ts';

const now = Date.parse('2026-03-10T12:00:00.000Z');
const hoursAgo = (hours: number) => new Date(now - hours * 3_600_000).toISOString();

function conversation(given: Partial<Conversation> = {}): Conversation {
  return {
    id: 'a',
    accountId: 'account',
    contactId: 'contact',
    providerConversationId: 'chat',
    contactName: 'Ana',
    contactAlias: '',
    contactDisplayName: 'Ana',
    contactPhone: '+34600000000',
    contactAvatarUrl: null,
    unreadCount: 0,
    lastMessage: null,
    lastMessageAt: null,
    lastDirection: null,
    lastInboundAt: null,
    lastOutboundMessage: null,
    nextAction: '',
    dueAt: null,
    isStepSuggested: false,
    nextActionStatus: 'pending',
    stageOverride: null,
    imported: false,
    hiddenAt: null,
    archivedAt: null,
    createdAt: hoursAgo(1000),
    updatedAt: hoursAgo(1000),
    ...given,
  };
}

const overdue = { nextAction: '回访', dueAt: hoursAgo(1) };

test.each([
  [hoursAgo(7 * 24), 'silent', 7],
  [hoursAgo(7 * 24 - 1), 'active', 6],
  [hoursAgo(-5), 'active', 0],
  ['soon', 'unknown', null],
  [null, 'unknown', null],
])('a customer who last wrote at %s is %s', (lastInboundAt, status, silenceDays) => {
  expect(conversationInteraction(lastInboundAt, now)).toMatchObject({ status, silenceDays });
});

test('the list starts with overdue steps, then the longest silence, then the latest message, then the id', () => {
  const sorted = [
    conversation({ id: 'overdue', ...overdue }),
    conversation({ id: 'silent', lastInboundAt: hoursAgo(100) }),
    conversation({ id: 'latest', lastMessageAt: hoursAgo(2), lastInboundAt: hoursAgo(2) }),
    conversation({ id: 'new', createdAt: hoursAgo(3) }),
    conversation({ id: 'old 1' }),
    conversation({ id: 'old 2', ...overdue, nextActionStatus: 'completed' }),
    conversation({ id: 'old 3', ...overdue, nextAction: '  ' }),
    conversation({ id: 'old 4', ...overdue, isStepSuggested: true }),
  ];
  expect(sortConversations(sorted.toReversed(), now)).toEqual(sorted);
});

test('due today are open steps until local midnight, the earliest first', () => {
  const at = (...time: [day: number, hour: number]) => new Date(2026, 2, ...time).toISOString();
  const rows = [
    conversation({ id: 'tonight', nextAction: '回访', dueAt: at(10, 23) }),
    conversation({ id: 'tomorrow', nextAction: '回访', dueAt: at(11, 0) }),
    conversation({ id: 'late', nextAction: '回访', dueAt: at(9, 8) }),
    conversation({ id: 'done', nextAction: '回访', dueAt: at(9, 8), nextActionStatus: 'completed' }),
  ];
  expect(dueConversations(rows, new Date(2026, 2, 10, 9)).map(({ id }) => id)).toEqual(['late', 'tonight']);
});

test.each<[string, Partial<Conversation>]>([
  ['已导入', { imported: true, unreadCount: 2 }],
  ['新消息', { unreadCount: 1, ...overdue }],
  ['待跟进', { ...overdue, lastDirection: 'inbound' }],
  ['等你回', { lastDirection: 'inbound', stageOverride: 'quoting' }],
  ['已报价', { lastDirection: 'outbound', lastOutboundMessage: 'USD 5 each' }],
  ['已报价', { stageOverride: 'quoting' }],
  ['待跟进', { lastDirection: 'outbound', lastOutboundMessage: 'Hello' }],
])('status in the list: %s (%#)', (label, given) => {
  expect(conversationStatus(conversation(given), now).label).toBe(label);
});
