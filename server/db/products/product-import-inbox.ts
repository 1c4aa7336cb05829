import { randomUUID } from 'node:crypto';
import type { ProductImport } from '../../../shared/products/product-source.ts';
import { insertRow } from '../engine/conditional-writes.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import { now, requireOwner } from '../records.ts';

/** Sources of products that were received and wait to be read. */
export const productImportInbox = { listImports, createImport };

/** An address, or all of a file. */
interface ReceivedSource {
  sourceUrl?: string;
  fileName?: string;
  storageKey?: string;
  mimeType?: string;
  sizeBytes?: number;
}

interface ImportRow {
  id: string;
  source_type: 'url' | 'file';
  source_url: string | null;
  file_name: string | null;
  size_bytes: number | string | null;
  status: string;
  created_at: string;
}

async function listImports(handle: DatabaseTransaction, owner: string): Promise<ProductImport[]> {
  requireOwner(owner);
  const { rows } = await handle.query<ImportRow>(
    'SELECT * FROM workbench_product_imports WHERE owner_user_id = $1 ORDER BY created_at DESC, id',
    [owner],
  );
  return rows.map((row) => ({
    id: row.id,
    sourceType: row.source_type,
    sourceUrl: row.source_url,
    fileName: row.file_name,
    sizeBytes: row.size_bytes === null ? null : Number(row.size_bytes),
    status: row.status,
    createdAt: row.created_at,
  }));
}

async function createImport(
  handle: DatabaseTransaction,
  owner: string,
  source: ReceivedSource,
): Promise<ProductImport> {
  requireOwner(owner);
  const { sourceUrl = null, fileName = null, storageKey = null, mimeType = null, sizeBytes = null } = source;
  const received: ProductImport = {
    id: randomUUID(),
    sourceType: sourceUrl ? 'url' : 'file',
    sourceUrl,
    fileName,
    sizeBytes,
    status: sourceUrl ? 'pending_fetch' : 'pending_parse',
    createdAt: now(),
  };
  await insertRow(handle, 'workbench_product_imports', {
    id: received.id,
    owner_user_id: owner,
    source_type: received.sourceType,
    source_url: sourceUrl,
    file_name: fileName,
    storage_key: storageKey,
    mime_type: mimeType,
    size_bytes: sizeBytes,
    status: received.status,
    created_at: received.createdAt,
  });
  return received;
}
