import { expect, test } from 'vitest';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { insertIfAbsent } from '../engine/conditional-writes.ts';
import type { SqlValue } from '../engine/parameter-values.ts';
import { dbTime, now } from '../records.ts';
import { communicationTables } from '../schema/table-catalogue.ts';
import { countRecords, deleteAccountRecords } from './account-removal-rows.ts';

const database = await testDatabase();

/** What some columns demand. */
const demanded: Record<string, SqlValue> = {
  status: 'failed',
  verdict: 'confirmed',
  trigger: 'manual',
  'conversation_followups.status': 'pending',
  'customer_sales_records.kind': 'outcome',
  'customer_sales_revisions.action': 'create',
  'customer_requirement_revisions.action': 'manual',
};

/** Puts one row into every table. They all have the same id, and so name each other. */
async function fillTables(id: string): Promise<void> {
  const { rows: columns } = await database.query<Record<'name' | 'column' | 'type' | 'required', string>>(
    `SELECT table_name AS name, column_name AS "column", data_type AS type,
       CASE WHEN is_nullable = 'NO' AND column_default IS NULL THEN 'yes' ELSE 'no' END AS required
     FROM information_schema.columns
     WHERE table_schema = ${database.kind === 'mysql' ? 'database()' : "'public'"}`,
  );
  for (const { name } of communicationTables) {
    const row: Record<string, SqlValue> = {};
    for (const { column, type, required } of columns.filter((found) => found.name === name)) {
      if (/(^|_)id$|storage_key$/.test(column)) row[column] = id;
      else if (required === 'yes')
        row[column] = demanded[`${name}.${column}`] ?? demanded[column] ?? sample(type);
    }
    await insertIfAbsent(database, name, row);
  }

  function sample(type: string): SqlValue {
    if (/time|date/.test(type)) return dbTime(now());
    if (type === 'boolean') return true;
    return /char|text/.test(type) ? id : 1;
  }
}

/** The tables with a row that names an account, or what belongs to one, by the id. */
async function tablesNaming(id: string): Promise<string[]> {
  const names: string[] = [];
  for (const { name, columns } of communicationTables) {
    const references = columns.filter((column) =>
      /(account|contact|conversation|message|record|run)_id$/.test(column),
    );
    if (references.length === 0) continue;
    const condition = references.map((column) => `${column} = $1`).join(' OR ');
    const { rows } = await database.query(`SELECT 1 AS found FROM ${name} WHERE ${condition}`, [id]);
    if (rows.length > 0) names.push(name);
  }
  return names;
}

test('with the account goes everything that names it, and nothing of another account', async () => {
  await fillTables('a');
  await fillTables('b');
  const before = await tablesNaming('a');
  expect(Object.values(await countRecords(database, 'a'))).toEqual(Array(9).fill(1));

  await database.transaction((transaction) => deleteAccountRecords(transaction, 'a', 'a'));

  // The customers' list and the reports of earlier runs are no records of the account.
  expect(await tablesNaming('a')).toEqual(['followup_sync_items', 'crm_contacts']);
  expect(await tablesNaming('b')).toEqual(before);
  const { rows } = await database.query('SELECT id FROM channel_accounts');
  expect(rows).toEqual([{ id: 'b' }]);
});
