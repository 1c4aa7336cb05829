/** Quotations, invoices, packing lists and contracts, their number sequences, and the defaults of each owner. */
export const documentSchema = `CREATE TABLE IF NOT EXISTS workbench_documents (
  id VARCHAR(36) PRIMARY KEY,
  owner_user_id VARCHAR(191) NOT NULL,
  type VARCHAR(20) NOT NULL,
  number VARCHAR(80) NOT NULL,
  revision INTEGER NOT NULL,
  root_id VARCHAR(36) NOT NULL,
  parent_id VARCHAR(36),
  quote_id VARCHAR(36) NOT NULL,
  contact_id VARCHAR(36) NOT NULL,
  conversation_id VARCHAR(36) NOT NULL,
  account_id VARCHAR(36) NOT NULL,
  payload_json TEXT NOT NULL,
  private_json TEXT NOT NULL,
  status VARCHAR(20) NOT NULL,
  message_id VARCHAR(36),
  created_at VARCHAR(32) NOT NULL
);
CREATE TABLE IF NOT EXISTS workbench_document_sequences (
  owner_user_id VARCHAR(191) NOT NULL,
  type VARCHAR(20) NOT NULL,
  issue_date VARCHAR(10) NOT NULL,
  sequence INTEGER NOT NULL,
  PRIMARY KEY (owner_user_id, type, issue_date)
);
CREATE TABLE IF NOT EXISTS workbench_document_settings (
  owner_user_id VARCHAR(191) PRIMARY KEY,
  data_json TEXT NOT NULL,
  updated_at VARCHAR(32) NOT NULL
);`;

export const documentIndexes = [
  {
    table: 'workbench_documents',
    name: 'documents_owner_number_idx',
    columns: 'owner_user_id, number',
    unique: true,
  },
  {
    table: 'workbench_documents',
    name: 'documents_owner_contact_idx',
    columns: 'owner_user_id, contact_id, created_at',
    unique: false,
  },
  {
    table: 'workbench_documents',
    name: 'documents_owner_conversation_idx',
    columns: 'owner_user_id, conversation_id, created_at',
    unique: false,
  },
  {
    table: 'workbench_documents',
    name: 'documents_owner_root_idx',
    columns: 'owner_user_id, root_id, revision',
    unique: true,
  },
];
