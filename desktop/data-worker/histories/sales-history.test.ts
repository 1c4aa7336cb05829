import { expect, test } from 'vitest';
import { buildSalesRecord, buildSalesRevisions } from '../../../test/builders/sales-history.ts';
import { checkSalesHistory, type SalesRevision, salesHistories } from './sales-history.ts';

/** A deal whose amount was corrected, and which was then withdrawn. */
function withdrawnDeal() {
  const record = buildSalesRecord();
  const revisions = buildSalesRevisions(record, [
    { action: 'correct', value: { amount: '1300' } },
    { action: 'retract' },
  ]);
  return { record, revisions };
}

test('a sound history passes', () => {
  const { record, revisions } = withdrawnDeal();
  expect(() => checkSalesHistory(record, revisions)).not.toThrow();
});

test.each<[string, number, Partial<SalesRevision> | { request: object }, string]>([
  ['a gap in the versions', 2, { version: 4 }, '修订 owner、动作或版本链无效'],
  ['a correction in the first place', 1, { action: 'correct' }, '修订 owner、动作或版本链无效'],
  ['another actor', 2, { actor_user_id: 'somebody' }, '修订 owner、动作或版本链无效'],
  ['a request that is no JSON', 2, { request_json: '{' }, 'request_json 不是有效 JSON'],
  ['another quotation', 1, { request: { quoteId: 'other' } }, 'request_json 与原始关联或修订不一致'],
  ['a request on another record', 2, { request: { id: 'other' } }, 'request_json 与原始关联或修订不一致'],
  ['an amount that nobody asked for', 1, { amount: '9' }, 'request_json 与修订快照不一致'],
  ['a correction without its value', 2, { request: { value: undefined } }, 'request_json 与撤销快照不一致'],
  ['a withdrawal that changes the amount', 3, { amount: '9' }, 'request_json 与撤销快照不一致'],
  ['another reason', 3, { reason: null }, 'request_json 与更正或撤销原因不一致'],
])('%s is refused', (_, version, damage, detail) => {
  const { record, revisions } = withdrawnDeal();
  const history = revisions.map((revision) => {
    if (revision.version !== version) return revision;
    if (!('request' in damage)) return { ...revision, ...damage };
    const request = { ...JSON.parse(revision.request_json), ...damage.request };
    return { ...revision, request_json: JSON.stringify(request) };
  });
  expect(() => checkSalesHistory(record, history)).toThrow(`销售合并冲突 ${record.id}: ${detail}；`);
});

test('a record without revisions and revisions without their record are refused', () => {
  const { record, revisions } = withdrawnDeal();
  expect(() => salesHistories([record], [])).toThrow('销售记录缺少修订历史');
  expect(() => salesHistories([], revisions)).toThrow(`${record.id}: 修订缺少销售主记录`);
});
