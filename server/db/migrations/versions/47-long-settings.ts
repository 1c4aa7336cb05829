import type { SchemaVersion } from '../schema-version.ts';

/** An owner's settings hold the tiers of every product, which are more than 64 KB after some fifty of them. */
export const longSettings: SchemaVersion = {
  version: 47,
  name: 'long_settings',
  async apply(transaction) {
    if (transaction.kind !== 'mysql') return;
    await transaction.exec('ALTER TABLE workbench_settings MODIFY settings_json LONGTEXT NOT NULL');
  },
};
