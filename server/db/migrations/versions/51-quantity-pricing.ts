import type { SchemaVersion } from '../schema-version.ts';
import { addColumns } from '../table-changes.ts';

/**
 * The tiers of a product stood in its owner's settings document, which grew with every product and was read and written
 * as a whole. They come to the product.
 */
export const quantityPricing: SchemaVersion = {
  version: 51,
  name: 'quantity_pricing',
  async apply(transaction) {
    await addColumns(transaction, 'workbench_products', { quantity_pricing_json: 'TEXT' });
    const { rows: owners } = await transaction.query<{ owner: string }>(
      'SELECT owner_user_id AS owner FROM workbench_settings',
    );
    for (const { owner } of owners) {
      const { rows } = await transaction.query<{ settings: string }>(
        'SELECT settings_json AS settings FROM workbench_settings WHERE owner_user_id = $1 FOR UPDATE',
        [owner],
      );
      const { quantityPricing: tiers, ...settings } = JSON.parse(rows[0]?.settings ?? '{}');
      if (!tiers) continue;
      for (const [product, context] of Object.entries(tiers)) {
        await transaction.query(
          'UPDATE workbench_products SET quantity_pricing_json = $3 WHERE id = $1 AND owner_user_id = $2',
          [product, owner, JSON.stringify(context)],
        );
      }
      await transaction.query('UPDATE workbench_settings SET settings_json = $2 WHERE owner_user_id = $1', [
        owner,
        JSON.stringify(settings),
      ]);
    }
  },
};
