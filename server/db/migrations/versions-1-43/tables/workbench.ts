/** Each owner's settings document, the product catalogue, and the inbox of received product sources. */
export const workbenchSchema = `CREATE TABLE IF NOT EXISTS workbench_settings (
  owner_user_id VARCHAR(191) PRIMARY KEY,
  settings_json TEXT NOT NULL,
  model_api_key_cipher TEXT,
  created_at VARCHAR(32) NOT NULL,
  updated_at VARCHAR(32) NOT NULL
);
CREATE TABLE IF NOT EXISTS workbench_products (
  id VARCHAR(36) PRIMARY KEY,
  owner_user_id VARCHAR(191) NOT NULL,
  data_json TEXT NOT NULL,
  created_at VARCHAR(32) NOT NULL,
  updated_at VARCHAR(32) NOT NULL
);
CREATE TABLE IF NOT EXISTS workbench_product_imports (
  id VARCHAR(36) PRIMARY KEY,
  owner_user_id VARCHAR(191) NOT NULL,
  source_type VARCHAR(16) NOT NULL,
  source_url TEXT,
  file_name TEXT,
  storage_key VARCHAR(191),
  mime_type VARCHAR(127),
  size_bytes BIGINT,
  status VARCHAR(32) NOT NULL,
  created_at VARCHAR(32) NOT NULL
);`;

export const workbenchIndexes = [
  {
    table: 'workbench_products',
    name: 'workbench_products_owner_idx',
    columns: 'owner_user_id, updated_at, id',
  },
  {
    table: 'workbench_product_imports',
    name: 'workbench_imports_owner_idx',
    columns: 'owner_user_id, created_at, id',
  },
];
