/** Uploaded product tables, documents and pages, and the products proposed from them. */
export const productIntakeSchema = `CREATE TABLE IF NOT EXISTS workbench_product_intakes (
  id VARCHAR(36) PRIMARY KEY,
  owner_user_id VARCHAR(191) NOT NULL,
  source_type VARCHAR(20) NOT NULL,
  source_name TEXT NOT NULL,
  storage_key VARCHAR(255),
  status VARCHAR(20) NOT NULL,
  data_json TEXT NOT NULL,
  error TEXT,
  warning TEXT,
  created_at VARCHAR(32) NOT NULL,
  updated_at VARCHAR(32) NOT NULL
);
CREATE TABLE IF NOT EXISTS workbench_product_drafts (
  id VARCHAR(36) PRIMARY KEY,
  owner_user_id VARCHAR(191) NOT NULL,
  intake_id VARCHAR(36) NOT NULL,
  source_type VARCHAR(20) NOT NULL,
  source_name TEXT NOT NULL,
  status VARCHAR(20) NOT NULL,
  data_json TEXT NOT NULL,
  warning TEXT,
  confirmed_product_id VARCHAR(36),
  created_at VARCHAR(32) NOT NULL,
  updated_at VARCHAR(32) NOT NULL
);`;

export const productIntakeIndexes = [
  {
    table: 'workbench_product_intakes',
    name: 'product_intakes_owner_idx',
    columns: 'owner_user_id, created_at, id',
  },
  {
    table: 'workbench_product_drafts',
    name: 'product_drafts_owner_idx',
    columns: 'owner_user_id, status, created_at',
  },
  {
    table: 'workbench_product_drafts',
    name: 'product_drafts_intake_idx',
    columns: 'owner_user_id, intake_id, id',
  },
];
