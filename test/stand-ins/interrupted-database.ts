import type { Database, DatabaseTransaction } from '../../server/db/engine/database.ts';

/**
 * The same data, for a writer whom another one gets ahead of: once, right before such a statement of a transaction, that one does
 * its work. The embedded engine has no two at the same time: there it comes before the transaction.
 */
export function interruptedDatabase(
  database: Database,
  isNext: (statement: string) => boolean,
  work: () => Promise<unknown>,
): Database {
  let isDone = false;
  async function interrupt(): Promise<void> {
    if (isDone) return;
    isDone = true;
    await work();
  }
  return {
    kind: database.kind,
    query: (text, params) => database.query(text, params),
    exec: (text) => database.exec(text),
    transaction: async (callback) => {
      if (database.kind === 'embedded') await interrupt();
      return database.transaction((transaction) => {
        const query: DatabaseTransaction['query'] = async (text, params) => {
          if (isNext(text)) await interrupt();
          return transaction.query(text, params);
        };
        return callback({ kind: transaction.kind, exec: (text) => transaction.exec(text), query });
      });
    },
    close: () => Promise.resolve(),
  };
}
