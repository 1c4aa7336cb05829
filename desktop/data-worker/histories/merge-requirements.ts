import { isDeepStrictEqual } from 'node:util';
import { findMessages, type Merge, moveRow } from '../merge-rows.ts';
import { addUnlessEqual, hasConversation, holdsHistory, revisionKeys } from './history-rows.ts';
import type { Refuse } from './record-histories.ts';
import { contradiction, type MessageEvidence, readMessages } from './requirement-evidence.ts';
import {
  checkRequirementHistory,
  type RequirementRecord,
  type RequirementRevision,
  requirementConflict,
  requirementHistories,
} from './requirement-history.ts';

const tables = { records: 'customer_requirements', revisions: 'customer_requirement_revisions' };

const recordKeys = [['id'], ['owner_user_id', 'customer_id', 'account_id', 'conversation_id']];

/**
 * Adds the requirements and revisions that the target lacks, unchanged, or refuses the whole merge. Gives the number of
 * those that stay out.
 */
export async function mergeRequirements(merge: Merge): Promise<number> {
  const { source, target, ids } = merge;
  const { rows: records } = await source.query<RequirementRecord>(`SELECT * FROM ${tables.records}`);
  const { rows: revisions } = await source.query<RequirementRevision>(`SELECT * FROM ${tables.revisions}`);
  let omitted = 0;
  for (const [record, history] of requirementHistories(records, revisions)) {
    const refuse = (detail: string) => requirementConflict(record.id, detail);
    const moved = moveRow(record, ids);
    // Where nothing is added, messages may have been revoked since, and the record may have come there by a merge.
    if (await holdsHistory(target, tables, moved, history)) continue;
    const evidence = checkRequirementHistory(record, history, { mayBeMerged: false });

    const inTarget = () => refuse('目标 owner 或客户会话映射无效');
    const hasPlace = await hasConversation(merge, record, moved, {
      inSource: () => refuse('来源 owner 或客户会话关联无效'),
      inTarget,
      ofPerson: inTarget,
    });
    if (!hasPlace) {
      omitted += 1;
      continue;
    }
    await checkEvidence(merge, record, evidence, refuse);
    await addUnlessEqual(target, tables.records, moved, recordKeys, () =>
      refuse('主记录或所属会话与本地冲突'),
    );
    for (const revision of history) {
      await addUnlessEqual(target, tables.revisions, revision, revisionKeys, () =>
        refuse(`修订 ${revision.version} 或请求编号与本地历史冲突`),
      );
    }
  }
  return omitted;
}

/** Proposals arrive only together with the messages on which they rest. */
async function checkEvidence(
  merge: Merge,
  record: RequirementRecord,
  evidence: readonly MessageEvidence[],
  refuse: Refuse,
): Promise<void> {
  const { source, target, ids } = merge;
  const messages = await readMessages(source, evidence);
  const present = await readMessages(target, evidence);
  await findMessages(
    merge,
    [...messages.values()].map((message) => moveRow(message, ids)),
  );
  for (const proposal of evidence) {
    const [selected, latest] = [messages.get(proposal.selectedId), messages.get(proposal.latestId)];
    if (!selected || !latest) throw refuse('来源消息或选取时基线缺失');
    if (selected.revoked_at !== null) {
      throw refuse('来源消息已撤回，不能作为正常证据合并，请使用覆盖恢复保留历史');
    }
    const detail = contradiction(proposal, record, messages);
    if (detail) throw refuse(detail);
    for (const message of [selected, latest]) {
      const isThere =
        ids.message_id.has(message.id) || isDeepStrictEqual(present.get(message.id), moveRow(message, ids));
      if (!isThere) {
        throw refuse('目标缺少完全对应的来源消息，已有会话不会自动补入消息');
      }
    }
  }
}
