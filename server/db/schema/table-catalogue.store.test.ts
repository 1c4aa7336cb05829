import { expect, inject, test } from 'vitest';
import { serverAddress, testDatabase } from '../../../test/engines/test-database.ts';
import { createDatabase, type Database } from '../engine/database.ts';
import { migrate } from '../migrations/migrate.ts';
import { communicationTables } from './table-catalogue.ts';

const database = await testDatabase();

test('the catalogue lists every table as the migrations make it, parents first', async () => {
  const mysql = database.kind === 'mysql';
  const schema = mysql ? 'database()' : "'public'";

  const { rows: columns } = await database.query<{ name: string; column: string; type: string }>(
    `SELECT table_name AS name, column_name AS "column", data_type AS type
     FROM information_schema.columns WHERE table_schema = ${schema}`,
  );
  const { rows: keys } = await database.query<{ name: string; column: string }>(
    `SELECT k.table_name AS name, k.column_name AS "column" FROM information_schema.key_column_usage k
     JOIN information_schema.table_constraints c ON c.table_schema = k.table_schema
       AND c.table_name = k.table_name AND c.constraint_name = k.constraint_name
     WHERE k.table_schema = ${schema} AND c.constraint_type = 'PRIMARY KEY' ORDER BY k.ordinal_position`,
  );
  const namesOf = (rows: { name: string; column: string }[], table: string) =>
    rows.filter((row) => row.name === table).map((row) => row.column.replace(/^trigger_type$/, 'trigger'));
  const times = columns.filter(({ type }) => type === 'timestamp with time zone' || type === 'datetime');
  const found = [...new Set(columns.map(({ name }) => name))]
    .filter((name) => !name.endsWith('schema_migrations'))
    .map((name) => ({
      name,
      primaryKey: namesOf(keys, name),
      columns: namesOf(columns, name).sort(),
      temporalColumns: namesOf(times, name).sort(),
    }));
  const listed = communicationTables.map((table) => ({
    ...table,
    // Two tables have a column of the name that MySQL gives to `trigger` on every engine.
    columns: table.columns.map((column) => column.replace(/^trigger_type$/, 'trigger')).sort(),
    temporalColumns: table.temporalColumns.toSorted(),
  }));
  const byName = (a: { name: string }, b: { name: string }) => (a.name < b.name ? -1 : 1);
  expect(found.sort(byName)).toEqual(listed.toSorted(byName));

  const { rows: references } = await database.query<{ child: string; parent: string }>(
    mysql
      ? `SELECT table_name AS child, referenced_table_name AS parent FROM information_schema.key_column_usage
         WHERE table_schema = database() AND referenced_table_name IS NOT NULL`
      : `SELECT conrelid::regclass::text AS child, confrelid::regclass::text AS parent
         FROM pg_constraint WHERE contype = 'f'`,
  );
  const position = (table: string) => communicationTables.findIndex(({ name }) => name === table);
  expect(references.length).toBeGreaterThan(0);
  expect(references.filter(({ child, parent }) => position(parent) >= position(child))).toEqual([]);
});

test.runIf(inject('engine') === 'mariadb')(
  'defaults, and what may be null, are alike on all engines',
  async () => {
    const databaseUrl = await serverAddress('postgres');
    const postgres = await createDatabase({ databaseClient: 'postgres', databaseUrl, embeddedDbPath: '' });
    await migrate(postgres);
    const [found, expected] = [await columnRules(database), await columnRules(postgres)];
    await postgres.close();
    // MySQL gives long texts no default; every insert names them.
    const longTexts = found.filter(({ type }) => type.endsWith('text')).map(({ name }) => name);
    const comparable = (rules: typeof found) =>
      rules.map(({ type: _, ...rule }) =>
        longTexts.includes(rule.name) ? { ...rule, initial: 'NULL' } : rule,
      );
    expect(comparable(found)).toEqual(comparable(expected));
  },
);

async function columnRules(handle: Database) {
  const { rows } = await handle.query<Record<'name' | 'nullable' | 'type' | 'initial', string>>(
    `SELECT table_name || '.' || column_name AS name, is_nullable AS nullable, data_type AS type,
       COALESCE(column_default, 'NULL') AS initial
     FROM information_schema.columns
     WHERE table_schema = ${handle.kind === 'mysql' ? 'database()' : "'public'"}
       AND table_name NOT LIKE '%schema_migrations'`,
  );
  const rules = rows.map(({ name, initial, ...rule }) => ({
    ...rule,
    name: name.replace(/\.trigger$/, '.trigger_type'),
    // 'pending'::text, false and 0.60 are 'pending', 0 and 0.6.
    initial: initial
      .replace(/::.*/, '')
      .replace('false', '0')
      .replace(/\.0+$|(?<=\.\d+)0+$/, ''),
  }));
  return rules.sort((a, b) => (a.name < b.name ? -1 : 1));
}
