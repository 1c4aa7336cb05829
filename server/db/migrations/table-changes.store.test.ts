import { expect, test } from 'vitest';
import { emptyDatabase } from '../../../test/engines/test-database.ts';
import { databaseTimestamp } from '../engine/database-timestamp.ts';
import { addColumns, createTables } from './table-changes.ts';

test('tables, indexes and columns are made once, for every language and size', async () => {
  const database = await emptyDatabase();
  const text = `
    CREATE TABLE shelves (id VARCHAR(191) PRIMARY KEY);
    CREATE TABLE books (id VARCHAR(191) PRIMARY KEY, title VARCHAR(191) NOT NULL, printed_at TIMESTAMPTZ);
  `;
  const indexes = [{ table: 'books', name: 'books_title_idx', columns: 'title', unique: true }];
  for (const _ of ['made', 'found']) {
    await createTables(database, text, indexes);
    await addColumns(database, 'books', { content: 'TEXT', price: 'DOUBLE PRECISION NOT NULL DEFAULT 1.5' });
  }

  await database.query("INSERT INTO shelves VALUES ('书架')");
  await database.query("INSERT INTO books (id, title) VALUES ('1', 'Éclair 👋'), ('2', 'eclair 👋')");
  const again = database.query("INSERT INTO books (id, title) VALUES ('3', 'eclair 👋')");
  await expect(again).rejects.toThrow();
  const printed_at = '2024-05-01T08:00:00.123Z';
  const content = '书'.repeat(100_000);
  await database.query('UPDATE books SET printed_at = $1, content = $2', [
    databaseTimestamp(printed_at),
    content,
  ]);
  const { rows } = await database.query("SELECT * FROM books WHERE title = 'eclair 👋'");
  expect(rows).toEqual([{ id: '2', title: 'eclair 👋', printed_at, content, price: 1.5 }]);
});
