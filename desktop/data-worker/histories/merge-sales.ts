import { type Merge, moveRow } from '../merge-rows.ts';
import { addUnlessEqual, hasConversation, holdsHistory, revisionKeys } from './history-rows.ts';
import { type ResolvedQuotes, resolveQuote } from './quotation-version.ts';
import type { Refuse } from './record-histories.ts';
import {
  checkSalesHistory,
  type SalesRecord,
  type SalesRevision,
  salesConflict,
  salesHistories,
} from './sales-history.ts';

const tables = { records: 'customer_sales_records', revisions: 'customer_sales_revisions' };

/**
 * Adds the sales records and revisions that the target lacks, unchanged, or refuses the whole merge. Gives the number of
 * those that stay out.
 */
export async function mergeSales(merge: Merge): Promise<number> {
  const { source, target, ids } = merge;
  const { rows: records } = await source.query<SalesRecord>(`SELECT * FROM ${tables.records}`);
  const { rows: revisions } = await source.query<SalesRevision>(`SELECT * FROM ${tables.revisions}`);
  const { rows: accounts } = await source.query<{ id: string; owner_user_id: string | null }>(
    'SELECT id, owner_user_id FROM channel_accounts',
  );
  const owners = new Map(accounts.map((account) => [account.id, account.owner_user_id]));
  const quotes: ResolvedQuotes = new Map();
  let omitted = 0;
  for (const [record, history] of salesHistories(records, revisions)) {
    const refuse = (detail: string) => salesConflict(record.id, detail);
    if (owners.get(record.account_id) !== record.owner_user_id) {
      throw refuse('来源账号已删除或 owner 已改变');
    }
    const moved = moveRow(record, ids);
    // Where nothing is added, the quotation may have changed since, and the record may have come there by a merge.
    if (await holdsHistory(target, tables, moved, history)) continue;
    checkSalesHistory(record, history);

    const hasPlace = await hasConversation(merge, record, moved, {
      inSource: () => refuse('来源 owner、客户或联系人会话关联无效（含已删除来源历史）'),
      inTarget: () => refuse('账号 owner 或客户会话关联不一致'),
      ofPerson: () => refuse('客户身份或联系人映射冲突'),
    });
    if (!hasPlace) {
      omitted += 1;
      continue;
    }
    if (record.quote_id) moved.quote_id = await findQuote(merge, quotes, record.quote_id, moved, refuse);
    await addUnlessEqual(target, tables.records, moved, [['id']], () =>
      refuse('同销售 ID 的本地关联或主记录不同'),
    );
    for (const revision of history) {
      const { version, request_id } = revision;
      await addUnlessEqual(target, tables.revisions, revision, revisionKeys, () =>
        refuse(`修订 ${version} 或请求 ${request_id} 与本地历史冲突`),
      );
    }
  }
  return omitted;
}

async function findQuote(
  merge: Merge,
  quotes: ResolvedQuotes,
  id: string,
  { owner_user_id, account_id, conversation_id }: SalesRecord,
  refuse: Refuse,
): Promise<string> {
  const quote = await resolveQuote(merge, quotes, id, refuse);
  const isOfRecord =
    quote.type === 'QUOTATION' &&
    quote.owner_user_id === owner_user_id &&
    quote.account_id === account_id &&
    quote.conversation_id === conversation_id;
  if (!isOfRecord) throw refuse('报价版本缺失或归属不一致');
  return quote.id;
}
