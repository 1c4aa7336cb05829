import { expect, test } from 'vitest';
import {
  buildRequirementRecord,
  buildRequirementRevisions,
} from '../../../test/builders/requirement-history.ts';
import {
  checkRequirementHistory,
  type RequirementRevision,
  requirementHistories,
} from './requirement-history.ts';

const message = {
  id: 'b1f0a9a2-0000-4000-8000-000000000001',
  body: 'Steel valve',
  occurredAt: '2026-01-05T08:00:00.000Z',
};

/** A typed value, a proposal of another one, and its confirmation. */
function confirmedHistory() {
  const record = buildRequirementRecord();
  const revisions = buildRequirementRevisions(record, [
    { value: 'Pump', reason: 'said on the phone' },
    { value: 'Valve', message },
    { action: 'confirm', proposal: 1, replaceConfirmed: true },
  ]);
  return { record, revisions };
}

interface Damage extends Partial<RequirementRevision> {
  request?: object;
  source?: object;
}

function damaged(
  revision: RequirementRevision,
  { request, source, ...columns }: Damage,
): RequirementRevision {
  const edited = (text: string, change: object) => JSON.stringify({ ...JSON.parse(text), ...change });
  return {
    ...revision,
    ...(request && { request_json: edited(revision.request_json, request) }),
    ...(source && { source_json: edited(revision.source_json, source) }),
    ...columns,
  };
}

test('a sound history names the messages on which its proposals rest', () => {
  const { record, revisions } = confirmedHistory();
  expect(checkRequirementHistory(record, revisions, { mayBeMerged: false })).toEqual([
    { selectedId: message.id, latestId: message.id, body: message.body, occurredAt: message.occurredAt },
  ]);
});

test('the source of what was typed may be some seconds older than its revision, but not a day', () => {
  const { record, revisions } = confirmedHistory();
  const check = (recordedAt: string) => {
    const history = revisions.map((revision) =>
      revision.version === 1 ? damaged(revision, { source: { recordedAt } }) : revision,
    );
    checkRequirementHistory(record, history, { mayBeMerged: false });
  };
  check('2026-01-05T08:59:57.000Z');
  expect(() => check('2026-01-04T09:00:00.000Z')).toThrow('request_json 与字段快照不一致');
});

test('a record that a merge brought to another account is sound where it is, and no source of another merge', () => {
  const { record, revisions } = confirmedHistory();
  const merged = { ...record, account_id: buildRequirementRecord().account_id };
  expect(checkRequirementHistory(merged, revisions, { mayBeMerged: true })).toHaveLength(1);
  expect(() => checkRequirementHistory(merged, revisions, { mayBeMerged: false })).toThrow(
    '已映射的二次合并',
  );
});

test.each<[string, number, Damage, string]>([
  ['a first request that is no JSON', 1, { request_json: '{' }, 'request_json 不是有效 JSON'],
  ['a source that is no JSON', 2, { source_json: '' }, 'request_json/source_json 不是有效 JSON'],
  ['a request without its field', 1, { request: { field: undefined } }, '不符合需求写入 schema'],
  ['a value that was not trimmed', 1, { request: { value: 'Pump ' } }, '非规范化需求字段'],
  ['a gap in the versions', 2, { version: 4 }, '版本链或操作者无效'],
  ['another actor', 1, { actor_user_id: 'somebody' }, '版本链或操作者无效'],
  ['another customer', 2, { request: { customerId: 'somebody' } }, 'request_json 与原始关联不一致'],
  ['another reason', 1, { reason: null }, 'request_json 与历史动作不一致'],
  ['a source that a machine picked', 2, { source: { engine: 'model' } }, '原始关联或提取来源不一致'],
  ['a source that is no object', 2, { source_json: 'null' }, '原始关联或提取来源不一致'],
  ['another value', 1, { value: 'Crane' }, 'request_json 与字段快照不一致'],
  ['a typed value with a message', 1, { source: { messageId: message.id } }, '手工记录伪造消息来源'],
  ['a proposal from another message', 2, { source: { messageId: 'other' } }, '来源消息快照无效'],
  [
    'a decision on another source',
    3,
    { source: { messageBody: 'Pump' } },
    '候选引用或 source_json 快照不一致',
  ],
  ['an unasked replacement', 3, { request: { replaceConfirmed: false } }, '冲突候选未经明确确认替换'],
])('%s is refused', (_, version, damage, detail) => {
  const { record, revisions } = confirmedHistory();
  const history = revisions.map((revision) =>
    revision.version === version ? damaged(revision, damage) : revision,
  );
  expect(() => checkRequirementHistory(record, history, { mayBeMerged: true })).toThrow(
    new RegExp(`^需求合并冲突 ${record.id}: .*${detail}.*；整次数据库合并已回滚`),
  );
});

test('a candidate is decided on once', () => {
  const { record, revisions } = confirmedHistory();
  const [, , decision] = revisions;
  if (!decision) throw new Error('No decision');
  const request = { expectedVersion: 3, requestId: message.id };
  revisions.push(damaged(decision, { version: 4, request_id: message.id, request }));
  expect(() => checkRequirementHistory(record, revisions, { mayBeMerged: true })).toThrow('候选引用');
});

test('a record without revisions and revisions without their record are refused', () => {
  const { record, revisions } = confirmedHistory();
  expect(() => requirementHistories([record], [])).toThrow('缺少完整历史');
  expect(() => requirementHistories([], revisions)).toThrow(`${record.id}: 修订缺少主记录`);
});
