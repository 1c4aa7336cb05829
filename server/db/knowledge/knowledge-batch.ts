import { DomainError } from '../../../shared/domain-error.ts';
import type { KnowledgeBatch, KnowledgeEntry } from '../../../shared/knowledge/knowledge.ts';
import { containsPrivateKnowledge } from '../../../shared/knowledge/private-content.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { checkedInput } from './knowledge-entries.ts';
import { deleteEntry, linesOf } from './knowledge-inbox.ts';
import { ownEntries, ownerTransaction, writeEntry } from './owner-knowledge.ts';

export const knowledgeBatches = { batch };

const MOST_TAGS = 20;
const MOST_LINES = 12;

/** Sorts several of the owner's own entries at once: all of them or none. A merge answers with the entry that stays. */
async function batch(
  database: Database,
  owner: string,
  { ids, action, tags }: KnowledgeBatch,
): Promise<{ entryId?: string }> {
  if (containsPrivateKnowledge(tags)) {
    throw new DomainError('KNOWLEDGE_PRIVATE', 422, '标签不接受内部成本或利润资料');
  }
  return ownerTransaction(database, owner, async (transaction) => {
    const entries = await ownEntries(transaction, owner, ids);
    if (entries.length < new Set(ids).size) {
      throw new DomainError('KNOWLEDGE_NOT_FOUND', 404, '选中的条目已不存在或无权整理');
    }
    if (action === 'merge') return { entryId: await merge(transaction, owner, entries) };
    for (const entry of entries) {
      if (action === 'delete') await deleteWithCaptures(transaction, owner, entry.id);
      else await writeEntry(transaction, owner, action === 'tags' ? withTags(entry, tags) : confirmed(entry));
    }
    return {};
  });
}

/** Its captured texts can't be read any more, and a repeated capture brings nothing back. */
async function deleteWithCaptures(
  transaction: DatabaseTransaction,
  owner: string,
  id: string,
): Promise<void> {
  await deleteEntry(transaction, owner, id);
  await transaction.query(
    'UPDATE knowledge_captures SET undone = 1 WHERE entry_id = $1 AND owner_user_id = $2',
    [id, owner],
  );
}

function withTags(entry: KnowledgeEntry, added: readonly string[]): KnowledgeEntry {
  const tags = [...new Set([...entry.review.tags, ...added])];
  if (tags.length > MOST_TAGS) {
    throw new DomainError('KNOWLEDGE_TAG_LIMIT', 422, '每条最多 20 个标签，请减少添加');
  }
  return checkedEntry({ ...entry, review: { ...entry.review, tags } });
}

/** Harmless by itself, one part may say with another what no entry may hold. */
function checkedEntry(entry: KnowledgeEntry): KnowledgeEntry {
  const { data, review } = entry;
  checkedInput({ data, tags: review.tags });
  return entry;
}

function confirmed(entry: KnowledgeEntry): KnowledgeEntry {
  return { ...entry, active: true, review: { ...entry.review, status: 'confirmed' } };
}

/** The oldest entry takes in what the others say, and keeps waiting to be sorted. */
async function merge(
  transaction: DatabaseTransaction,
  owner: string,
  entries: readonly KnowledgeEntry[],
): Promise<string> {
  const [target, ...others] = entries;
  if (!target || others.length === 0) {
    throw new DomainError('KNOWLEDGE_MERGE_COUNT', 422, '至少选择两条再合并');
  }
  if (entries.some(({ review }) => review.status !== 'pending')) {
    throw new DomainError('KNOWLEDGE_MERGE_PENDING', 422, '请只选择待整理条目合并');
  }
  const lines = [...new Set(entries.flatMap(linesOf))];
  if (target.data.kind !== 'case' || lines.length > MOST_LINES) {
    throw new DomainError('KNOWLEDGE_MERGE_SIZE', 422, '一次最多合并 12 条结论，请减少选择');
  }
  const tags = [...new Set(entries.flatMap(({ review }) => review.tags))];
  if (tags.length > MOST_TAGS) {
    throw new DomainError('KNOWLEDGE_TAG_LIMIT', 422, '合并后的标签超过 20 个，请先减少标签');
  }
  for (const { id } of others) {
    await transaction.query(
      'UPDATE knowledge_captures SET entry_id = $1 WHERE entry_id = $2 AND owner_user_id = $3',
      [target.id, id, owner],
    );
    await deleteEntry(transaction, owner, id);
  }
  const merged = checkedEntry({
    ...target,
    data: { ...target.data, reusableLines: lines },
    review: {
      ...target.review,
      tags,
      captureCount: entries.reduce((count, { review }) => count + review.captureCount, 0),
      sources: entries.flatMap(({ review }) => review.sources),
    },
  });
  await writeEntry(transaction, owner, merged);
  return target.id;
}
