import { createHash } from 'node:crypto';
import { createDatabase, type Database, type DatabaseTransaction } from '../engine/database.ts';
import { databaseTimestamp } from '../engine/database-timestamp.ts';
import { migrate } from '../migrations/migrate.ts';
import { createTables } from '../migrations/table-changes.ts';
import { latestSchemaVersion, versionsFor } from '../migrations/versions.ts';
import { type CatalogueTable, communicationTables } from '../schema/table-catalogue.ts';
import { type Row, updateHashes } from './canonical-values.ts';
import { orphanChecks } from './orphan-checks.ts';
import { type Source, sourcePages, targetPages, upsertPage } from './table-pages.ts';

interface CopyOptions {
  /** Copies the rows; otherwise source and target are only compared. */
  apply: boolean;
  /** After a completed copy, an apply compares again where it would be refused. */
  resumeCompleted: boolean;
  /** Rows read at a time. */
  batchSize?: number;
  onProgress?: (line: string) => void;
}

interface TableSummary {
  table: string;
  rows: number;
  primaryKeyHash: string;
  contentHash: string;
}

const copyId = 'postgres-to-mysql-v1';

/** Moves an installation from PostgreSQL to MySQL and proves the copy. The source is only read. */
export async function migratePostgresToMysql(
  options: CopyOptions & { sourceUrl: string; targetUrl: string },
): Promise<TableSummary[]> {
  const { sourceUrl, targetUrl } = options;
  checkedBatchSize(options);
  if (!/^postgres(ql)?:\/\//i.test(sourceUrl)) {
    throw new Error('SOURCE_DATABASE_URL must be a PostgreSQL URL');
  }
  if (!targetUrl.startsWith('mysql://')) throw new Error('DATABASE_URL must be a MySQL URL');
  const source = await createDatabase({
    databaseClient: 'postgres',
    databaseUrl: sourceUrl,
    embeddedDbPath: '',
  });
  const target = await createDatabase({
    databaseClient: 'mysql',
    databaseUrl: targetUrl,
    embeddedDbPath: '',
  });
  try {
    return await source.transaction(async (snapshot) => {
      await snapshot.exec('SET TRANSACTION ISOLATION LEVEL REPEATABLE READ, READ ONLY');
      await requireCurrentSchema(snapshot);
      await prepareMysqlCommunicationTarget(target);
      return migrateCommunicationSnapshot(snapshot, target, options);
    });
  } finally {
    await Promise.all([source.close(), target.close()]);
  }
}

async function requireCurrentSchema(source: Source): Promise<void> {
  const { rows } = await source.query('SELECT version FROM schema_migrations ORDER BY version');
  const current = versionsFor('postgres').map(({ version }) => version);
  if (rows.map((row) => row.version).join() !== current.join()) {
    throw new Error(
      `The PostgreSQL source must be at schema version ${latestSchemaVersion}; run migrate first`,
    );
  }
}

/** Brings the target to the newest schema and gives it the record of a completed copy. */
export async function prepareMysqlCommunicationTarget(target: Database): Promise<void> {
  await migrate(target);
  await createTables(
    target,
    `CREATE TABLE IF NOT EXISTS communication_data_migrations (
      id VARCHAR(191) NOT NULL PRIMARY KEY,
      source_fingerprint VARCHAR(64) NOT NULL,
      completed_at DATETIME(3) NOT NULL
    )`,
  );
}

/** Copies or compares in one transaction of the target, so that others see the whole copy or nothing. */
export async function migrateCommunicationSnapshot(
  source: Source,
  target: Database,
  options: CopyOptions,
): Promise<TableSummary[]> {
  const { apply, resumeCompleted, onProgress = () => {} } = options;
  const batchSize = checkedBatchSize(options);
  return target.transaction(async (transaction) => {
    const { rows: completed } = await transaction.query(
      'SELECT source_fingerprint FROM communication_data_migrations WHERE id = $1 FOR UPDATE',
      [copyId],
    );
    const recorded = completed[0]?.source_fingerprint;
    if (apply && recorded !== undefined && !resumeCompleted) {
      throw new Error(
        'PostgreSQL to MySQL migration is already complete; use verify-only mode after cutover',
      );
    }
    const writePage = apply && recorded === undefined ? await pageWriter(transaction) : undefined;
    const summaries: TableSummary[] = [];
    for (const table of communicationTables) {
      const summary = await summarize(table, sourcePages(source, table, batchSize), writePage);
      summaries.push(summary);
      onProgress(`${apply ? 'migrated' : 'read'} ${table.name}: ${summary.rows}`);
    }
    for (const [index, table] of communicationTables.entries()) {
      const copy = await summarize(table, targetPages(transaction, table, batchSize));
      const [expected, found] = [summaries[index], copy].map(summaryText);
      if (expected !== found) {
        throw new Error(`Verification failed for ${table.name}: source=${expected}, target=${found}`);
      }
      onProgress(`verified ${table.name}: ${copy.rows}`);
    }
    await refuseOrphans(transaction);
    const fingerprint = createHash('sha256').update(JSON.stringify(summaries)).digest('hex');
    if (recorded === undefined && apply) {
      await transaction.query(
        'INSERT INTO communication_data_migrations (id, source_fingerprint, completed_at) VALUES ($1, $2, $3)',
        [copyId, fingerprint, databaseTimestamp(new Date())],
      );
    } else if (recorded !== undefined) {
      if (recorded !== fingerprint) {
        throw new Error('Current PostgreSQL snapshot does not match the fingerprint recorded at cutover');
      }
      if (apply) onProgress('completed cutover re-verified; no data was rewritten');
    }
    onProgress(`relationship checks passed; source fingerprint ${fingerprint}`);
    return summaries;
  });
}

type WritePage = (table: CatalogueTable, rows: readonly Row[]) => Promise<void>;

async function pageWriter(target: DatabaseTransaction): Promise<WritePage> {
  // The MySQL schema brings a settings row of its own. Unused, it would stand in the way of an exact copy.
  await target.query(
    "DELETE FROM automation_settings WHERE id = 'default' AND last_run_summary = '尚未运行'",
  );
  const { rows } = await target.query('SELECT @@max_allowed_packet AS bytes');
  return (table, page) => upsertPage(target, table, page, Number(rows[0]?.bytes));
}

async function summarize(
  table: CatalogueTable,
  pages: AsyncIterable<Row[]>,
  writePage?: WritePage,
): Promise<TableSummary> {
  const hashes = { primaryKey: createHash('sha256'), content: createHash('sha256') };
  let count = 0;
  for await (const rows of pages) {
    for (const row of rows) updateHashes(hashes, table, row);
    count += rows.length;
    await writePage?.(table, rows);
  }
  return {
    table: table.name,
    rows: count,
    primaryKeyHash: hashes.primaryKey.digest('hex'),
    contentHash: hashes.content.digest('hex'),
  };
}

const summaryText = (summary: TableSummary | undefined) =>
  summary && [summary.rows, summary.primaryKeyHash, summary.contentHash].join('/');

async function refuseOrphans(target: DatabaseTransaction): Promise<void> {
  for (const { name, sql } of orphanChecks) {
    const { rows } = await target.query(sql);
    if (Number(rows[0]?.count) > 0) throw new Error(`Orphaned relation detected: ${name}`);
  }
}

function checkedBatchSize({ batchSize = 500 }: CopyOptions): number {
  if (Number.isInteger(batchSize) && batchSize >= 1 && batchSize <= 2000) return batchSize;
  throw new Error('batchSize must be an integer between 1 and 2000');
}
