import type { TodayBoard } from '../../../shared/coach/today.ts';
import { type TodayProduct, todayBoard } from '../../../shared/coach/today-board.ts';
import { type CurrentSalesRecord, newestFeedback } from '../../../shared/crm/sales-records.ts';
import type { Product } from '../../../shared/products/product.ts';
import { bindStores } from '../../db/bind-stores.ts';
import { todayRows } from '../../db/coach/today-rows.ts';
import { customerSales } from '../../db/crm/customer-sales-repository.ts';
import type { Database } from '../../db/engine/database.ts';
import type { WorkbenchRepository } from '../../db/settings/workbench-repository.ts';

export interface TodayNeeds {
  database: Database;
  workbench: Pick<WorkbenchRepository, 'listProducts'>;
  now: () => number;
}

/** The day's list for an owner. Neither texts of messages nor costs leave the server with it. */
export async function loadTodayBoard(
  { database, workbench, now }: TodayNeeds,
  owner: string,
  accountId: string | null | undefined,
): Promise<TodayBoard & { ownerScope: string }> {
  const store = bindStores(database, todayRows, customerSales);
  const account = accountId ?? null;
  // One after the other: messages that come in get their turn between them.
  const conversations = await store.readTodayConversations(owner, account);
  const documents = await store.readTodayDocuments(owner, account);
  const products = await workbench.listProducts(owner);
  const sales = await store.latestSales(owner, { accountId: account });
  const time = now();
  const settledAt = settledQuotations(sales, time);
  const input = {
    conversations,
    documents: documents.map((document) => {
      const manuallyResolvedAt = settledAt.get(document.id) ?? null;
      return { ...document, manuallyResolved: manuallyResolvedAt !== null, manuallyResolvedAt };
    }),
    products: products.map(productOf),
  };
  return { ...todayBoard(input, time), ownerScope: owner };
}

/** When it was known how each quotation ended: by the outcome that somebody noted, else by the last feedback. */
function settledQuotations(sales: readonly CurrentSalesRecord[], now: number): Map<string | null, string> {
  const standing = sales.filter(
    ({ current }) => current.action !== 'retract' && Date.parse(current.occurredAt) <= now,
  );
  const settled = new Map<string | null, string>();
  for (const [quoteId, records] of Map.groupBy(standing, (record) => record.quoteId)) {
    const ended = records.filter(({ current }) => current.outcome === 'won' || current.outcome === 'lost');
    const feedback = newestFeedback(records.filter(({ kind }) => kind === 'quote_feedback'));
    const isAnswer = feedback && ['accepted', 'rejected'].includes(feedback.current.feedback ?? '');
    const answers = ended.length > 0 ? ended : isAnswer ? [feedback] : [];
    const times = answers.map(({ current }) => Date.parse(current.occurredAt));
    if (times.length > 0) settled.set(quoteId, new Date(Math.max(...times)).toISOString());
  }
  return settled;
}

function productOf({ id, model, name, status, cartonQty, cbm, cartonWeight }: Product): TodayProduct {
  return {
    id,
    name: model || name,
    archived: status === 'archived',
    unitVolumeCbm: cartonQty > 0 ? cbm / cartonQty : null,
    unitWeightKg: cartonQty > 0 ? cartonWeight / cartonQty : null,
  };
}
