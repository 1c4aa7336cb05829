import { isDeepStrictEqual } from 'node:util';
import { DomainError } from '../../../shared/domain-error.ts';
import { emptyProduct, type Product, type ProductInput } from '../../../shared/products/product.ts';
import type { QuantityPricingContext } from '../../../shared/quotation/quantity-tiers.ts';
import { insertIfAbsent } from '../engine/conditional-writes.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { parameterList } from '../engine/parameter-values.ts';
import { now, requireOwner } from '../records.ts';
import { requestedId } from '../requested-id.ts';

export const products = {
  listProducts,
  productsVersion,
  getProduct,
  hasProducts,
  createProduct,
  updateProduct,
  deleteProduct,
};

interface ProductRow {
  id: string;
  data_json: string;
  created_at: string;
  updated_at: string;
}

const productColumns = 'id, data_json, created_at, updated_at';

/** The last changed first. */
async function listProducts(handle: DatabaseTransaction, owner: string): Promise<Product[]> {
  requireOwner(owner);
  const { rows } = await handle.query<ProductRow>(
    `SELECT ${productColumns} FROM workbench_products WHERE owner_user_id = $1 ORDER BY updated_at DESC, id`,
    [owner],
  );
  return rows.map(productOf);
}

/** Another one after each change. To read a thousand products only to see that they are the same takes too long. */
async function productsVersion(handle: DatabaseTransaction, owner: string): Promise<string> {
  requireOwner(owner);
  const { rows } = await handle.query(
    'SELECT COUNT(*) AS products, MAX(updated_at) AS changed FROM workbench_products WHERE owner_user_id = $1',
    [owner],
  );
  return `${rows[0]?.products} ${rows[0]?.changed}`;
}

async function getProduct(handle: DatabaseTransaction, owner: string, id: string): Promise<Product | null> {
  return selectProduct(handle, owner, id);
}

/** Whether all of them are the owner's. Each id stands there once. */
async function hasProducts(
  handle: DatabaseTransaction,
  owner: string,
  ids: readonly string[],
): Promise<boolean> {
  requireOwner(owner);
  if (ids.length === 0) return true;
  const { rows } = await handle.query(
    `SELECT id FROM workbench_products WHERE owner_user_id = $1 AND id IN (${parameterList(ids, 2)})`,
    [owner, ...ids],
  );
  return rows.length === ids.length;
}

/** The input has passed its schema. The same request again gives the product as it stands. */
export async function createProduct(
  handle: DatabaseTransaction,
  owner: string,
  input: ProductInput,
  requestId?: string,
): Promise<Product> {
  requireOwner(owner);
  const id = requestedId(owner, requestId, input);
  const time = now();
  await insertIfAbsent(handle, 'workbench_products', {
    id,
    owner_user_id: owner,
    data_json: JSON.stringify(input),
    created_at: time,
    updated_at: time,
  });
  return (await selectProduct(handle, owner, id)) as Product;
}

/**
 * Null without such a product. Tiers that were generated as sale prices can't be changed by hand. Whoever names the time
 * of the product that was read undoes nobody else's change.
 */
async function updateProduct(
  database: Database,
  owner: string,
  id: string,
  input: ProductInput,
  readAt?: string,
): Promise<Product | null> {
  await database.transaction(async (transaction) => {
    const stored = await selectProduct(transaction, owner, id, 'FOR UPDATE');
    if (!stored) return;
    // A save whose answer was lost comes again, and changes nothing.
    const isAsRead = readAt === undefined || readAt === stored.updatedAt;
    if (!isAsRead && !isDeepStrictEqual(input, inputOf(stored))) {
      throw new DomainError('PRODUCT_CHANGED', 409, '产品已在另一处修改，本次填写尚未保存；请核对后再保存');
    }
    const tiers = await selectQuantityPricing(transaction, owner, id, 'FOR UPDATE');
    if (tiers && !isDeepStrictEqual(input.qtyTiers, stored.qtyTiers)) {
      throw new DomainError(
        'SALE_TIERS_MANAGED',
        422,
        '销售阶梯请在报价预览中重新生成，不能作为成本阶梯修改',
      );
    }
    // The cost tiers that were put aside hold bare numbers: in another currency they would be other costs.
    if (tiers?.costTiers.length && input.costCurrency !== stored.costCurrency) {
      throw new DomainError(
        'SALE_TIERS_MANAGED',
        422,
        `成本阶梯仍以 ${stored.costCurrency} 计，暂不能更改成本币种；请先在“阶梯价”中删除销售阶梯，再核对成本阶梯`,
      );
    }
    // What a set is sold for would be offered for a piece.
    if (tiers && input.unit !== stored.unit) {
      throw new DomainError(
        'SALE_TIERS_MANAGED',
        422,
        `销售阶梯仍按“${stored.unit}”计价，暂不能更改计量单位；请先在“阶梯价”中删除销售阶梯，再核对成本阶梯`,
      );
    }
    await writeProduct(transaction, owner, id, input);
  });
  return getProduct(database, owner, id);
}

/** False without such a product. */
async function deleteProduct(database: Database, owner: string, id: string): Promise<boolean> {
  return database.transaction(async (transaction) => {
    if (!(await selectProduct(transaction, owner, id, 'FOR UPDATE'))) return false;
    await transaction.query('DELETE FROM workbench_products WHERE id = $1 AND owner_user_id = $2', [
      id,
      owner,
    ]);
    return true;
  });
}

/** Whoever locks a product and the owner's settings locks the settings first. */
export async function selectProduct(
  handle: DatabaseTransaction,
  owner: string,
  id: string,
  lock: 'FOR UPDATE' | '' = '',
): Promise<Product | null> {
  requireOwner(owner);
  const { rows } = await handle.query<ProductRow>(
    `SELECT ${productColumns} FROM workbench_products WHERE id = $1 AND owner_user_id = $2 ${lock}`,
    [id, owner],
  );
  return rows[0] ? productOf(rows[0]) : null;
}

/** The prices by quantity that were generated for a product, with what they rest on. */
export async function selectQuantityPricing(
  handle: DatabaseTransaction,
  owner: string,
  id: string,
  lock: 'FOR UPDATE' | '' = '',
): Promise<QuantityPricingContext | null> {
  requireOwner(owner);
  const { rows } = await handle.query<{ context: string | null }>(
    `SELECT quantity_pricing_json AS context FROM workbench_products
     WHERE id = $1 AND owner_user_id = $2 ${lock}`,
    [id, owner],
  );
  return JSON.parse(rows[0]?.context ?? 'null');
}

export async function writeProduct(
  transaction: DatabaseTransaction,
  owner: string,
  id: string,
  input: ProductInput,
): Promise<void> {
  await transaction.query(
    'UPDATE workbench_products SET data_json = $3, updated_at = $4 WHERE id = $1 AND owner_user_id = $2',
    [id, owner, JSON.stringify(input), now()],
  );
}

/** What the owner entered. */
export function inputOf({ id: _, createdAt: __, updatedAt: ___, ...input }: Product): ProductInput {
  return input;
}

function productOf({ id, data_json, created_at, updated_at }: ProductRow): Product {
  return { ...emptyProduct, ...JSON.parse(data_json), id, createdAt: created_at, updatedAt: updated_at };
}
