import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { migrateTo } from '../../../../test/builders/old-records.ts';
import { emptyDatabase } from '../../../../test/engines/test-database.ts';
import type { Database } from '../../engine/database.ts';

test('versions 1 to 43 make what they made when they were released', async () => {
  const database = await emptyDatabase();
  await migrateTo(database, 43);
  const made = await columnsAndIndexes(database);
  const { rows } = await database.query('SELECT id, data_json FROM knowledge_entries ORDER BY id');
  const knowledge = createHash('sha256').update(JSON.stringify(rows)).digest('hex');

  const file = `released-${database.kind === 'mysql' ? 'mysql' : 'postgres'}.txt`;
  const released = readFileSync(join(import.meta.dirname, file), 'utf8')
    .trimEnd()
    .split('\n');
  expect(
    [...made, `knowledge: ${knowledge}`].sort(),
    'Users have passed these versions. What you change belongs into a new one: see ARCHITECTURE.md.',
  ).toEqual(released.flatMap(partsOfTable).sort());
});

/** A line of the file names a table, then its columns and indexes. */
function partsOfTable(line: string): string[] {
  const [table, ...parts] = line.split('; ');
  return parts.map((part) => `${table}: ${part}`);
}

async function columnsAndIndexes(database: Database): Promise<string[]> {
  const { rows } = await database.query<{ part: string }>(
    database.kind === 'mysql'
      ? `SELECT concat_ws(' ', concat(table_name, ':'), column_name, column_type,
           CASE is_nullable WHEN 'NO' THEN 'NOT NULL' END, 'DEFAULT ' || column_default) AS part
         FROM information_schema.columns WHERE table_schema = database()
         UNION ALL
         SELECT concat(table_name, ': ', CASE non_unique WHEN 0 THEN 'UNIQUE ' ELSE '' END, index_name, ' (',
           group_concat(column_name ORDER BY seq_in_index SEPARATOR ', '), ')')
         FROM information_schema.statistics WHERE table_schema = database()
         GROUP BY table_name, index_name, non_unique`
      : String.raw`SELECT concat_ws(' ', c.relname || ':', a.attname, format_type(a.atttypid, a.atttypmod),
           CASE WHEN a.attnotnull THEN 'NOT NULL' END, 'DEFAULT ' || pg_get_expr(d.adbin, d.adrelid)) AS part
         FROM pg_attribute a JOIN pg_class c ON c.oid = a.attrelid
         LEFT JOIN pg_attrdef d ON d.adrelid = c.oid AND d.adnum = a.attnum
         WHERE c.relkind = 'r' AND c.relnamespace = 'public'::regnamespace AND a.attnum > 0 AND NOT a.attisdropped
         UNION ALL
         SELECT tablename || ': '
           || regexp_replace(indexdef, 'CREATE (UNIQUE )?INDEX (\w+) ON .* USING btree', '\1\2')
         FROM pg_indexes WHERE schemaname = 'public'`,
  );
  return rows.map(({ part }) => part);
}
