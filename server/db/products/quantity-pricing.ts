import { isDeepStrictEqual } from 'node:util';
import { DomainError } from '../../../shared/domain-error.ts';
import type { Product, ProductInput, QuantityTier } from '../../../shared/products/product.ts';
import type { QuantityPricingContext, QuantityTierRow } from '../../../shared/quotation/quantity-tiers.ts';
import { type BusinessPricing, businessPricingSchema } from '../../../shared/settings/workbench-settings.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { changeSettingsDocument, readSettingsDocument } from '../settings/settings-document.ts';
import { dropQuantityPricing, inputOf, selectProduct, writeProduct } from './product-rows.ts';

/**
 * Prices by quantity that were generated for a product. They take the place of its cost tiers, which are kept in the
 * owner's settings document from then on.
 */
export const quantityPricing = {
  getQuantityPricing,
  costProduct,
  saveQuantityPricing,
  deleteQuantityPricing,
};

async function getQuantityPricing(
  handle: DatabaseTransaction,
  owner: string,
  productId: string,
): Promise<QuantityPricingContext | null> {
  return (await readSettingsDocument(handle, owner))?.quantityPricing?.[productId] ?? null;
}

/** The product with the tiers that tell its costs. Whoever works out a cost asks here, or takes prices for costs. */
async function costProduct<Costed extends ProductInput & { id?: string }>(
  handle: DatabaseTransaction,
  owner: string,
  product: Costed,
): Promise<Costed> {
  const context = product.id ? await getQuantityPricing(handle, owner, product.id) : null;
  return context ? { ...product, qtyTiers: context.costTiers } : product;
}

/** Saves tiers, if product and margins are still as they were when the tiers were worked out. */
async function saveQuantityPricing(
  database: Database,
  owner: string,
  product: Product,
  context: QuantityPricingContext,
  business: BusinessPricing,
): Promise<void> {
  await database.transaction(async (transaction) => {
    await changeSettingsDocument(
      transaction,
      owner,
      async (settings) => {
        const stored = await selectProduct(transaction, owner, product.id, 'FOR UPDATE');
        if (!stored) throw new DomainError('PRODUCT_NOT_FOUND', 404, '产品不存在');
        const input = inputOf(stored);
        if (!isDeepStrictEqual(input, inputOf(product))) {
          throw new DomainError('PRODUCT_CHANGED', 409, '产品已修改，请重新生成阶梯');
        }
        if (!isDeepStrictEqual(businessPricingSchema.parse(settings.business ?? {}), business)) {
          throw new DomainError('PRICING_CHANGED', 409, '利润档位已修改，请重新生成阶梯');
        }
        const { floor } = business.marginTiers;
        if (context.rows.some((row) => row.belowFloor || row.marginPercent < floor)) {
          throw new DomainError('TIER_BELOW_FLOOR', 422, '存在低于底线的阶梯，禁止保存');
        }
        await writeProduct(transaction, owner, product.id, { ...input, qtyTiers: saleTiers(context.rows) });
        return { quantityPricing: { ...settings.quantityPricing, [product.id]: context } };
      },
      new DomainError('PRICING_SETTINGS_FULL', 422, '已保存的阶梯配置过多，请清理无用产品后重试'),
    );
  });
}

/** The product gets its cost tiers back, to be changed by hand again. */
async function deleteQuantityPricing(database: Database, owner: string, productId: string): Promise<void> {
  await database.transaction(async (transaction) => {
    const settings = await readSettingsDocument(transaction, owner, 'FOR UPDATE');
    const context = settings?.quantityPricing?.[productId];
    const product = await selectProduct(transaction, owner, productId, 'FOR UPDATE');
    if (!context || !product) return;
    await writeProduct(transaction, owner, productId, { ...inputOf(product), qtyTiers: context.costTiers });
    await dropQuantityPricing(transaction, owner, productId);
  });
}

function saleTiers(rows: QuantityTierRow[]): QuantityTier[] {
  return rows.map(({ qty, unitPrice }, index) => {
    const next = rows[index + 1];
    return { minQty: qty, maxQty: next ? next.qty - 1 : null, basePrice: unitPrice };
  });
}
