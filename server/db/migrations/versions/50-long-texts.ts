import type { SchemaVersion } from '../schema-version.ts';

const longColumns = {
  workbench_documents: ['private_json'],
  workbench_product_intakes: ['data_json'],
  training_profiles: [
    'summary',
    'guidelines_json',
    'signature_phrases_json',
    'guardrails_json',
    'examples_json',
  ],
};

/** Installations that had made these tables before they were made for long texts hold 64 KB there. */
export const longTexts: SchemaVersion = {
  version: 50,
  name: 'long_texts',
  async apply(transaction) {
    if (transaction.kind !== 'mysql') return;
    for (const [table, columns] of Object.entries(longColumns)) {
      const changes = columns.map((column) => `MODIFY ${column} LONGTEXT NOT NULL`);
      await transaction.exec(`ALTER TABLE ${table} ${changes.join(', ')}`);
    }
  },
};
