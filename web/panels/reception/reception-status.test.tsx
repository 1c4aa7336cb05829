import { expect, test } from 'vitest';
import type { ReceptionJobState, ReceptionOverview } from '../../../shared/reception/reception-records.ts';
import { defaultReception } from '../../../shared/reception/settings-schema.ts';
import { receptionStatus } from './reception-status.ts';

const demo = { id: 'account', status: 'connected', provider: 'demo' } as const;
const on = {
  ...defaultReception(),
  enabled: true,
  accountIds: ['account'],
  deliveryMode: 'automatic',
} as const;
const at = (...states: ReceptionJobState[]) => ({
  jobs: states.map((status) => ({ conversationId: 'chat', status, reason: '' })),
});
const paused = { states: [{ conversationId: 'chat', paused: true, needsHuman: true }] };

test.each([
  ['AI 已关闭', demo, { settings: defaultReception() }],
  ['AI 等待连接', { ...demo, status: 'reconnecting' } as const, at('review')],
  ['人工接管', demo, { ...paused, ...at('review') }],
  ['AI 待确认发送', demo, at('review')],
  ['AI 待确认发送', demo, at('cancelled', 'review')],
  ['AI 接待中', demo, at('sent')],
  ['AI 接待 · 人工确认', { ...demo, provider: 'meta' } as const, at('sent')],
  ['AI 接待异常', demo, { error: '接待任务存储异常', ...paused }],
])('%s', (label, account, given) => {
  const data = { settings: on, states: [], jobs: [], error: '', ...given } as unknown as ReceptionOverview;
  expect(receptionStatus(account, 'chat', { data, error: null }).label).toBe(label);
});
