/*
 * Turns sentences of adopted drafts into knowledge and can take them back. A capture either raises
 * the count on a similar entry or inserts a pending one, and in the same transaction stores a row
 * with the original text under the capture id. That row answers repeated requests, serves the
 * source text and tells an undo which entry to lower or delete. Undone rows are marked and kept,
 * so their ids stay used.
 */
import { DomainError } from '../../../shared/domain-error.ts';
import {
  emptyKnowledgeReview,
  type KnowledgeCapture,
  type KnowledgeCaptureSource,
  type KnowledgeEntry,
  knowledgeContent,
  type StoredCapture,
} from '../../../shared/knowledge/knowledge.ts';
import {
  captureConclusion,
  KNOWLEDGE_SIMILARITY_THRESHOLD,
  knowledgeSimilarity,
} from '../../../shared/knowledge/knowledge-capture.ts';
import type { KnowledgeCase } from '../../../shared/knowledge/knowledge-schema.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { now, requireOwner, toBoolean } from '../records.ts';
import { insertEntry, ownEntries, ownerTransaction, writeEntry } from './owner-knowledge.ts';

/** Sentences of adopted drafts on their way into the owner's knowledge. */
export const knowledgeInbox = { capture, captureSource, undoCapture };

interface CaptureRow {
  entry_id: string;
  data_json: string;
  undone: unknown;
}

/**
 * Keeps the one sentence of the text that is worth it: counted on an entry that says the same, or as a new one that
 * waits to be sorted. The page draws the id, so that a repeated request changes nothing. Null when nothing was kept.
 */
async function capture(
  database: Database,
  owner: string,
  captureId: string,
  text: string,
  facts: Omit<KnowledgeCaptureSource, 'captureId' | 'capturedAt'>,
): Promise<KnowledgeCapture | null> {
  const content = captureConclusion(text);
  if (!content) return null;
  return ownerTransaction(database, owner, async (transaction) => {
    const earlier = await findCapture(transaction, owner, captureId);
    // The answer comes from the stored row, not from the text just sent, so a repeated id with
    // another text still returns the first sentence. After an undo the same id gives null and
    // captures nothing.
    if (earlier) {
      const { content, merged }: StoredCapture = JSON.parse(earlier.data_json);
      return toBoolean(earlier.undone) ? null : { captureId, entryId: earlier.entry_id, content, merged };
    }
    const capturedAt = now();
    const source = { ...facts, captureId, capturedAt };
    // The comparison runs inside the transaction, against the entries as they are when the count
    // is raised.
    const similar = mostSimilar(await ownEntries(transaction, owner), content);
    if (similar) {
      const { captureCount, sources } = similar.review;
      // The count and the source list grow together; undoCapture later finds its source in that
      // list by captureId.
      const review = { ...similar.review, captureCount: captureCount + 1, sources: [...sources, source] };
      await writeEntry(transaction, owner, { ...similar, review });
    }
    const { id: entryId } = similar ?? (await insertCaptured(transaction, owner, content, source));
    const stored: StoredCapture = { content, originalText: text, source, merged: similar !== undefined };
    // Written last because it needs the entry id. If this insert fails, the transaction takes the
    // new entry or the raised count back with it.
    await transaction.query(
      `INSERT INTO knowledge_captures (id, owner_user_id, entry_id, data_json, undone, created_at)
       VALUES ($1, $2, $3, $4, 0, $5)`,
      [captureId, owner, entryId, JSON.stringify(stored), capturedAt],
    );
    return { captureId, entryId, content, merged: stored.merged };
  });
}

/**
 * Returns undone rows as well, so that callers can tell an undone capture from one that never was.
 */
async function findCapture(
  handle: DatabaseTransaction,
  owner: string,
  captureId: string,
): Promise<CaptureRow | undefined> {
  const { rows } = await handle.query<CaptureRow>(
    'SELECT entry_id, data_json, undone FROM knowledge_captures WHERE id = $1 AND owner_user_id = $2',
    [captureId, owner],
  );
  return rows[0];
}

/** The oldest of those that come closest. */
function mostSimilar(entries: readonly KnowledgeEntry[], content: string): KnowledgeEntry | undefined {
  let best: KnowledgeEntry | undefined;
  let bestScore = 0;
  for (const entry of entries) {
    // The best line speaks for the whole entry. The leading 0 covers a case without lines, where
    // Math.max alone would give -Infinity.
    const score = Math.max(0, ...linesOf(entry).map((line) => knowledgeSimilarity(content, line)));
    // The strict comparison keeps the earlier entry on a tie: with scores 0.9, 0.95 and 0.95 above
    // the threshold, the second one wins. "Oldest" therefore rests on the order in which the
    // entries come in.
    if (score >= KNOWLEDGE_SIMILARITY_THRESHOLD && score > bestScore) [best, bestScore] = [entry, score];
  }
  return best;
}

/** What an entry says, line by line. */
export function linesOf({ data }: KnowledgeEntry): string[] {
  return data.kind === 'case' ? data.reusableLines : [knowledgeContent(data)];
}

function insertCaptured(
  transaction: DatabaseTransaction,
  owner: string,
  content: string,
  source: KnowledgeCaptureSource,
): Promise<KnowledgeEntry> {
  // The sentence fills several fields, but linesOf reads only reusableLines for a case, so that
  // field is what later captures are compared with. Array.from cuts the scene at 70 code points
  // and so never splits a surrogate pair.
  const data: KnowledgeCase = {
    kind: 'case',
    scene: Array.from(content).slice(0, 70).join(''),
    customerSay: '采纳的 AI 草稿结论',
    blocker: content,
    response: content,
    result: '未知',
    reusableLines: [content],
    source: { author: source.customer, title: 'AI 草稿采纳 · 待整理', url: '' },
  };
  // Pending keeps the entry out of search until somebody confirms it. The count starts at 1 for
  // this capture, which lets a single undo bring it to 0.
  const review = {
    ...emptyKnowledgeReview(),
    status: 'pending' as const,
    captureCount: 1,
    sources: [source],
  };
  return insertEntry(transaction, owner, { data, review });
}

/** The whole text that the sentence was taken from. */
async function captureSource(database: Database, owner: string, captureId: string): Promise<StoredCapture> {
  // This read opens no owner transaction, so the owner is checked here.
  requireOwner(owner);
  const row = await findCapture(database, owner, captureId);
  if (!row || toBoolean(row.undone)) {
    throw new DomainError('KNOWLEDGE_SOURCE_NOT_FOUND', 404, '原文已撤销或无权查看');
  }
  return JSON.parse(row.data_json);
}

/** An entry that only this capture made, and that nobody has confirmed, goes with it. */
async function undoCapture(database: Database, owner: string, captureId: string): Promise<void> {
  await ownerTransaction(database, owner, async (transaction) => {
    const row = await findCapture(transaction, owner, captureId);
    if (!row) throw new DomainError('KNOWLEDGE_NOT_FOUND', 404, '收录记录不存在或无权查看');
    // A second undo stops here; without this the count would drop twice for one capture.
    if (toBoolean(row.undone)) return;
    const [entry] = await ownEntries(transaction, owner, [row.entry_id]);
    // The entry may be gone by now; the capture is marked as undone all the same.
    if (entry) {
      const captureCount = Math.max(0, entry.review.captureCount - 1);
      const sources = entry.review.sources.filter((source) => source.captureId !== captureId);
      // With two captures on a pending entry, the first undo takes the count from 2 to 1 and keeps
      // the entry, the second takes it to 0 and deletes it. A confirmed entry stays even at 0.
      if (captureCount === 0 && entry.review.status === 'pending') {
        await deleteEntry(transaction, owner, entry.id);
      } else {
        await writeEntry(transaction, owner, {
          ...entry,
          review: { ...entry.review, captureCount, sources },
        });
      }
    }
    await transaction.query('UPDATE knowledge_captures SET undone = 1 WHERE id = $1 AND owner_user_id = $2', [
      captureId,
      owner,
    ]);
  });
}

/**
 * Needs both id and owner to match. An id of another owner deletes no row and raises no error.
 */
export async function deleteEntry(
  transaction: DatabaseTransaction,
  owner: string,
  id: string,
): Promise<void> {
  await transaction.query('DELETE FROM knowledge_entries WHERE id = $1 AND owner_user_id = $2', [id, owner]);
}
