import type { TodayBoard } from '../../../shared/coach/today.ts';
import { joinBoards, type TodayProduct, todayBoard } from '../../../shared/coach/today-board.ts';
import { settledQuotations } from '../../../shared/crm/settled-quotations.ts';
import { unitsPerCarton } from '../../../shared/pricing/packing.ts';
import type { Product } from '../../../shared/products/product.ts';
import { bindStores } from '../../db/bind-stores.ts';
import type { Database } from '../../db/engine/database.ts';
import { products } from '../../db/products/product-rows.ts';
import type { CrmOverviewService } from '../crm/crm-overview-service.ts';
import type { OpenCustomer } from '../crm/customer-books.ts';
import { lastWords } from '../crm/last-words.ts';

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

function customerBoard({ context, records: { today, sales }, now }: OpenCustomer): TodayBoard {
  const settledAt = settledQuotations(today.documents, sales, now);
  const documents = today.documents.map((document) => {
    const manuallyResolvedAt = settledAt.get(document.id) ?? null;
    return { ...document, manuallyResolved: manuallyResolvedAt !== null, manuallyResolvedAt };
  });
  const lastWord = lastWords(context, today.conversations);
  const conversations = today.conversations.map((chat) => ({ ...chat, lastInboundAt: lastWord(chat) }));
  return todayBoard({ conversations, documents, products: [] }, now);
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
