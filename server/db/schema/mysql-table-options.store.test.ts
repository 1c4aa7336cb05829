import { expect, test } from 'vitest';
import { emptyDatabase } from '../../../test/engines/test-database.ts';
import { createTables } from './mysql-table-options.ts';

test('tables and indexes are created once, for every language', async () => {
  const database = await emptyDatabase();
  const text = `
    CREATE TABLE IF NOT EXISTS shelves (id VARCHAR(191) PRIMARY KEY);
    CREATE TABLE IF NOT EXISTS books (id VARCHAR(191) PRIMARY KEY, title VARCHAR(191) NOT NULL);
  `;
  const indexes = [{ table: 'books', name: 'books_title_idx', columns: 'title', unique: true }];
  await createTables(database, text, indexes);
  await createTables(database, text, indexes);

  await database.query("INSERT INTO shelves VALUES ('书架')");
  await database.query("INSERT INTO books VALUES ('1', 'Éclair 👋'), ('2', 'eclair 👋')");
  await expect(database.query("INSERT INTO books VALUES ('3', 'eclair 👋')")).rejects.toThrow();
  const { rows } = await database.query("SELECT id FROM books WHERE title = 'eclair 👋'");
  expect(rows).toEqual([{ id: '2' }]);
});
