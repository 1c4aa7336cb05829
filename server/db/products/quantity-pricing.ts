import { isDeepStrictEqual } from 'node:util';
import { DomainError } from '../../../shared/domain-error.ts';
import type { Product, QuantityTier } from '../../../shared/products/product.ts';
import type { QuantityPricingContext, QuantityTierRow } from '../../../shared/quotation/quantity-tiers.ts';
import {
  type BusinessPricing,
  businessPricingSchema,
  fitsTextColumn,
} from '../../../shared/settings/workbench-settings.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { readSettingsDocument } from '../settings/settings-document.ts';
import { inputOf, selectProduct, selectQuantityPricing, writeProduct } from './product-rows.ts';

/** Prices by quantity that were generated for a product. They take the place of its cost tiers, which are kept beside it. */
export const quantityPricing = { getQuantityPricing, saveQuantityPricing, deleteQuantityPricing };

function getQuantityPricing(
  handle: DatabaseTransaction,
  owner: string,
  productId: string,
): Promise<QuantityPricingContext | null> {
  return selectQuantityPricing(handle, owner, productId);
}

/** Saves tiers, if product and margins are still as they were when the tiers were worked out. */
async function saveQuantityPricing(
  database: Database,
  owner: string,
  product: Product,
  context: QuantityPricingContext,
  business: BusinessPricing,
): Promise<void> {
  if (!fitsTextColumn(context)) {
    throw new DomainError('PRICING_SETTINGS_FULL', 422, '已保存的阶梯配置过多，请清理无用产品后重试');
  }
  await database.transaction(async (transaction) => {
    const settings = await readSettingsDocument(transaction, owner, 'FOR UPDATE');
    const stored = await selectProduct(transaction, owner, product.id, 'FOR UPDATE');
    if (!stored) throw new DomainError('PRODUCT_NOT_FOUND', 404, '产品不存在');
    const input = inputOf(stored);
    if (!isDeepStrictEqual(input, inputOf(product))) {
      throw new DomainError('PRODUCT_CHANGED', 409, '产品已修改，请重新生成阶梯');
    }
    if (!isDeepStrictEqual(businessPricingSchema.parse(settings?.business ?? {}), business)) {
      throw new DomainError('PRICING_CHANGED', 409, '利润档位已修改，请重新生成阶梯');
    }
    const { floor } = business.marginTiers;
    if (context.rows.some((row) => row.belowFloor || row.marginPercent < floor)) {
      throw new DomainError('TIER_BELOW_FLOOR', 422, '存在低于底线的阶梯，禁止保存');
    }
    await writeProduct(transaction, owner, product.id, { ...input, qtyTiers: saleTiers(context.rows) });
    await writeQuantityPricing(transaction, owner, product.id, context);
  });
}

/** The product gets its cost tiers back, to be changed by hand again. */
async function deleteQuantityPricing(database: Database, owner: string, productId: string): Promise<void> {
  await database.transaction(async (transaction) => {
    const product = await selectProduct(transaction, owner, productId, 'FOR UPDATE');
    const context = await selectQuantityPricing(transaction, owner, productId, 'FOR UPDATE');
    if (!context || !product) return;
    await writeProduct(transaction, owner, productId, { ...inputOf(product), qtyTiers: context.costTiers });
    await writeQuantityPricing(transaction, owner, productId, null);
  });
}

async function writeQuantityPricing(
  transaction: DatabaseTransaction,
  owner: string,
  productId: string,
  context: QuantityPricingContext | null,
): Promise<void> {
  await transaction.query(
    'UPDATE workbench_products SET quantity_pricing_json = $3 WHERE id = $1 AND owner_user_id = $2',
    [productId, owner, context && JSON.stringify(context)],
  );
}

function saleTiers(rows: QuantityTierRow[]): QuantityTier[] {
  return rows.map(({ qty, unitPrice }, index) => {
    const next = rows[index + 1];
    return { minQty: qty, maxQty: next ? next.qty - 1 : null, basePrice: unitPrice };
  });
}
