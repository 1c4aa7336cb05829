import { bindStores } from '../bind-stores.ts';
import type { Database } from '../engine/database.ts';
import { productImportInbox } from '../products/product-import-inbox.ts';
import { products } from '../products/product-rows.ts';
import { quantityPricing } from '../products/quantity-pricing.ts';
import { settingsSections } from './settings-sections.ts';

export type WorkbenchRepository = ReturnType<typeof workbenchRepository>;

/** What belongs to an owner's business rather than to a conversation: settings and products. */
export function workbenchRepository(database: Database) {
  return bindStores(database, settingsSections, products, quantityPricing, productImportInbox);
}
