import { describe, expect, inject, test } from 'vitest';
import { emptyDatabase } from '../../../test/engines/test-database.ts';
import { createTables } from '../migrations/table-changes.ts';
import { insertIfAbsent, upsert } from './conditional-writes.ts';
import type { Database } from './database.ts';
import { retryTransaction } from './retry-transaction.ts';
import { lockShared } from './row-locks.ts';

/** The embedded engine never runs two transactions side by side. */
const oneAtATime = inject('engine') === 'embedded';

/** People may share no email, and have at most one number in each country, if any. */
async function databaseWithPeople(): Promise<Database> {
  const database = await emptyDatabase();
  await createTables(
    database,
    `CREATE TABLE people (id VARCHAR(36) PRIMARY KEY, email VARCHAR(50) UNIQUE, country VARCHAR(2) NOT NULL,
      number VARCHAR(20), visits INTEGER NOT NULL)`,
  );
  const partial = database.kind === 'mysql' ? '' : 'WHERE number IS NOT NULL';
  await database.exec(`CREATE UNIQUE INDEX people_number ON people (country, number) ${partial}`);
  return database;
}

const person = { id: 'ann', email: 'ann@example.com', country: 'DE', number: '1', visits: 1 };
const visitsById = async (database: Database) =>
  Object.fromEntries(
    (await database.query<{ id: string; visits: number }>('SELECT id, visits FROM people')).rows.map(
      (row) => [row.id, row.visits],
    ),
  );

describe('conditional writes', () => {
  test('insertIfAbsent skips a taken key and nothing else', async () => {
    const database = await databaseWithPeople();
    await insertIfAbsent(database, 'people', person, ['id']);
    await insertIfAbsent(database, 'people', { ...person, id: 'bob', email: 'bob', visits: 2 }, [
      'country',
      'number',
    ]);
    await insertIfAbsent(database, 'people', { ...person, id: 'cai', number: null, visits: 3 });
    await insertIfAbsent(
      database,
      'people',
      { ...person, id: 'dee', email: 'dee', number: null, visits: 4 },
      ['id'],
    );
    expect(await visitsById(database)).toEqual({ ann: 1, dee: 4 });
    const tooLong = insertIfAbsent(database, 'people', { ...person, country: 'Germany' }, ['id']);
    await expect(tooLong).rejects.toThrow();
    const missing = { id: 'eve', email: null, country: null, number: null, visits: 5 };
    await expect(insertIfAbsent(database, 'people', missing, ['id'])).rejects.toThrow();
  });

  test('upsert changes the listed columns only', async () => {
    const database = await databaseWithPeople();
    await upsert(database, 'people', person, ['country', 'number'], ['visits']);
    await upsert(database, 'people', { ...person, id: 'bob', visits: 2 }, ['country', 'number'], ['visits']);
    const { rows } = await database.query('SELECT * FROM people');
    expect(rows).toEqual([{ ...person, visits: 2 }]);
  });
});

describe('retryTransaction', () => {
  test('repeats the whole transaction on a conflict, three times in all', async () => {
    const database = await databaseWithPeople();
    await insertIfAbsent(database, 'people', person);
    let attempts = 0;
    const insertAgain = (conflicts: number) =>
      retryTransaction(database, async (transaction) => {
        attempts += 1;
        const id = attempts <= conflicts ? person.id : 'free';
        await transaction.query('INSERT INTO people (id, country, visits) VALUES ($1, $2, $3)', [
          id,
          'FR',
          attempts,
        ]);
      });
    await insertAgain(2);
    expect(await visitsById(database)).toEqual({ ann: 1, free: 3 });

    attempts = 0;
    await expect(insertAgain(3)).rejects.toMatchObject({
      code: expect.stringMatching(/^(23505|ER_DUP_ENTRY)$/),
    });
    expect(attempts).toBe(3);

    attempts = 0;
    const refusal = retryTransaction(database, async () => {
      attempts += 1;
      throw new Error('refused');
    });
    await expect(refusal).rejects.toThrow('refused');
    expect(attempts).toBe(1);
  });

  test.skipIf(oneAtATime)('lets both sides of a deadlock finish', async () => {
    const database = await databaseWithPeople();
    for (const id of ['ann', 'bob'])
      await insertIfAbsent(database, 'people', { ...person, id, email: id, number: id });
    const bothHoldTheirFirst = rendezvous(2);
    const visitBoth = (first: string, second: string) =>
      retryTransaction(database, async (transaction) => {
        const visit = 'UPDATE people SET visits = visits + 1 WHERE id = $1';
        await transaction.query(visit, [first]);
        await bothHoldTheirFirst();
        await transaction.query(visit, [second]);
      });
    await Promise.all([visitBoth('ann', 'bob'), visitBoth('bob', 'ann')]);
    expect(await visitsById(database)).toEqual({ ann: 3, bob: 3 });
  });
});

test.skipIf(oneAtATime)('a statement outside a transaction outlives a deadlock', async () => {
  const database = await databaseWithPeople();
  for (const id of ['ann', 'bob'])
    await insertIfAbsent(database, 'people', { ...person, id, email: id, number: id });
  const annIsLocked = () =>
    database.query("SELECT id FROM people WHERE id = 'ann' FOR UPDATE NOWAIT").then(
      () => false,
      () => true,
    );
  let visitAll: Promise<unknown> | undefined;
  await retryTransaction(database, async (transaction) => {
    // The server ends whoever has changed less.
    for (let visit = 0; visit < 3; visit++)
      await transaction.query("UPDATE people SET visits = visits + 1 WHERE id = 'bob'");
    if (!visitAll) {
      visitAll = database.query('UPDATE people SET visits = visits + 1');
      await expect.poll(annIsLocked).toBe(true);
    }
    await transaction.query("UPDATE people SET visits = visits + 1 WHERE id = 'ann'");
  });
  await visitAll;
  expect(await visitsById(database)).toEqual({ ann: 3, bob: 5 });
});

test('lockShared keeps a row from being deleted, and lets others share it', async () => {
  const database = await databaseWithPeople();
  await insertIfAbsent(database, 'people', person);
  await database.transaction(async (transaction) => {
    expect(await lockShared(transaction, 'people', 'ann')).toBe(true);
    expect(await lockShared(transaction, 'people', 'nobody')).toBe(false);
    if (oneAtATime) return;
    expect(await database.transaction((other) => lockShared(other, 'people', 'ann'))).toBe(true);
    const lockForDeletion = database.query("SELECT id FROM people WHERE id = 'ann' FOR UPDATE NOWAIT");
    await expect(lockForDeletion).rejects.toThrow(/lock/i);
  });
});

/** Resolves for everyone once `count` have come; late comers pass. */
function rendezvous(count: number): () => Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>();
  let arrived = 0;
  return () => {
    arrived += 1;
    if (arrived === count) resolve();
    return promise;
  };
}
