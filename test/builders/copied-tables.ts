import { insertNewRows } from '../../desktop/data-worker/merge-rows.ts';
import type { Database } from '../../server/db/engine/database.ts';
import { communicationTables } from '../../server/db/schema/table-catalogue.ts';

type Tables = Record<string, Record<string, unknown>[]>;

/** Every row but the reports on how customers were found, which each merge adds to. */
export async function readTables(database: Database): Promise<Tables> {
  const tables: Tables = {};
  for (const { name, primaryKey } of communicationTables) {
    if (name === 'customer_merge_reports') continue;
    const { rows } = await database.query(`SELECT * FROM ${name} ORDER BY ${primaryKey.join(', ')}`);
    tables[name] = rows;
  }
  return tables;
}

/** Leaves nothing but these rows. */
export async function writeTables(database: Database, tables: Tables): Promise<void> {
  await database.exec(
    communicationTables
      .toReversed()
      .map(({ name }) => `DELETE FROM ${name}`)
      .join(';'),
  );
  for (const { name } of communicationTables) await insertNewRows(database, name, tables[name] ?? []);
}
