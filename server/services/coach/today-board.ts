import type { TodayBoard } from '../../../shared/coach/today.ts';
import { joinBoards, type TodayProduct, todayBoard } from '../../../shared/coach/today-board.ts';
import { type CurrentSalesRecord, newestFeedback } from '../../../shared/crm/sales-records.ts';
import { unitsPerCarton } from '../../../shared/pricing/packing.ts';
import type { Product } from '../../../shared/products/product.ts';
import { bindStores } from '../../db/bind-stores.ts';
import type { Database } from '../../db/engine/database.ts';
import { products } from '../../db/products/product-rows.ts';
import type { CrmOverviewService } from '../crm/crm-overview-service.ts';
import type { OpenCustomer } from '../crm/customer-books.ts';

interface TodayNeeds {
  database: Database;
  overview: CrmOverviewService;
}

/** The day's list of each owner. Neither texts of messages nor costs leave the server with it. */
export class TodayBoards {
  readonly #overview: CrmOverviewService;
  readonly #store;
  /** By owner, as long as none of them has changed. */
  readonly #products = new Map<string, { version: string; products: TodayProduct[] }>();

  constructor({ database, overview }: TodayNeeds) {
    this.#overview = overview;
    this.#store = bindStores(database, products);
  }

  async load(owner: string, accountId: string | null): Promise<TodayBoard & { ownerScope: string }> {
    const ofProducts = { conversations: [], documents: [], products: await this.#productsOf(owner) };
    const { customers, now } = await this.#overview.open({ owner, accountId });
    const boards = customers.map((customer) => customer.recall('today', () => customerBoard(customer)));
    return { ...joinBoards([...boards, todayBoard(ofProducts, now)], now), ownerScope: owner };
  }

  async #productsOf(owner: string): Promise<TodayProduct[]> {
    const version = await this.#store.productsVersion(owner);
    const known = this.#products.get(owner);
    if (known?.version === version) return known.products;
    const all = (await this.#store.listProducts(owner)).map(productOf);
    this.#products.set(owner, { version, products: all });
    return all;
  }
}

function customerBoard({ records: { today, sales }, now }: OpenCustomer): TodayBoard {
  const settledAt = settledQuotations(sales, now);
  const documents = today.documents.map((document) => {
    const manuallyResolvedAt = settledAt.get(document.id) ?? null;
    return { ...document, manuallyResolved: manuallyResolvedAt !== null, manuallyResolvedAt };
  });
  return todayBoard({ conversations: today.conversations, documents, products: [] }, now);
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

function productOf(product: Product): TodayProduct {
  const { id, model, name, status, cbm, cartonWeight } = product;
  const perCarton = unitsPerCarton(product);
  return {
    id,
    name: model || name,
    archived: status === 'archived',
    unitVolumeCbm: perCarton > 0 ? cbm / perCarton : null,
    unitWeightKg: perCarton > 0 ? cartonWeight / perCarton : null,
  };
}
