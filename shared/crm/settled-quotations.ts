import type { ListedDocument } from '../documents/document-types.ts';
import { type CurrentSalesRecord, newestFeedback } from './sales-records.ts';

type Offer = Pick<ListedDocument, 'id' | 'rootId' | 'createdAt'> & { conversationId: string | null };

/** The form in which a deal is noted has no seconds. */
const MINUTE_MS = 60_000;

/** What of a person's notes counts: nothing that was taken back, and nothing that is still to come. */
export function standingSales(sales: readonly CurrentSalesRecord[], now: number): CurrentSalesRecord[] {
  return sales.filter(({ current }) => current.action !== 'retract' && Date.parse(current.occurredAt) <= now);
}

/**
 * When it was known how quotations ended, by their id. A deal, won or lost, ends the quotation that it names with all versions
 * made until then; one that names none ends what was offered in its chat until then. Without a deal the last feedback counts.
 */
export function settledQuotations(
  offers: readonly Offer[],
  sales: readonly CurrentSalesRecord[],
  now: number,
): Map<string, string> {
  const standing = standingSales(sales, now);
  const said = Map.groupBy(standing, ({ quoteId }) => quoteId);
  const rootOf = new Map(offers.map(({ id, rootId }) => [id, rootId]));
  const deals = Map.groupBy(
    standing.filter(({ current }) => current.outcome === 'won' || current.outcome === 'lost'),
    ({ quoteId, conversationId }) => (quoteId ? rootOf.get(quoteId) : conversationId),
  );
  const settled = new Map<string, string>();
  for (const { id, rootId, conversationId, createdAt } of offers) {
    const made = Date.parse(createdAt);
    const ended = [rootId, conversationId ?? '']
      .flatMap((place) => deals.get(place) ?? [])
      .filter(({ quoteId, current }) => quoteId === id || made < Date.parse(current.occurredAt) + MINUTE_MS);
    const feedback = newestFeedback((said.get(id) ?? []).filter(({ kind }) => kind === 'quote_feedback'));
    const isAnswer = feedback && ['accepted', 'rejected'].includes(feedback.current.feedback ?? '');
    const answers = ended.length === 0 && isAnswer ? [feedback] : ended;
    const times = answers.map(({ current }) => Date.parse(current.occurredAt));
    if (times.length > 0) settled.set(id, new Date(Math.max(...times)).toISOString());
  }
  return settled;
}
