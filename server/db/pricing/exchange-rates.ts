import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { retryTransaction } from '../engine/retry-transaction.ts';
import { now, requireOwner } from '../records.ts';

/** Rates as they were fetched and as the owner set them: side by side, so that neither overwrites the other. */
export const exchangeRates = { listExchangeRates, saveFetchedRate, saveManualRate };

export interface StoredExchangeRate {
  base: string;
  quote: string;
  rate: number | null;
  source: string | null;
  fetchedAt: string | null;
  manualRate: number | null;
  manualUpdatedAt: string | null;
}

interface RateRow {
  base: string;
  quote: string;
  rate: string | number | null;
  source: string | null;
  fetched_at: string | null;
  manual_rate: string | number | null;
  manual_updated_at: string | null;
}

async function listExchangeRates(handle: DatabaseTransaction, owner: string): Promise<StoredExchangeRate[]> {
  requireOwner(owner);
  const { rows } = await handle.query<RateRow>(
    `SELECT base, quote, rate, source, fetched_at, manual_rate, manual_updated_at
     FROM exchange_rates WHERE owner_user_id = $1`,
    [owner],
  );
  return rows.map(({ base, quote, rate, source, fetched_at, manual_rate, manual_updated_at }) => ({
    base,
    quote,
    rate: numberOf(rate),
    source,
    fetchedAt: fetched_at,
    manualRate: numberOf(manual_rate),
    manualUpdatedAt: manual_updated_at,
  }));
}

type Pair = [base: string, quote: string];

async function saveFetchedRate(
  database: Database,
  owner: string,
  pair: Pair,
  { rate, source }: { rate: number; source: string },
): Promise<void> {
  requireOwner(owner);
  await retryTransaction(database, async (transaction) => {
    await lockPair(transaction, owner, pair);
    await write(transaction, owner, pair, { rate, source, fetched_at: now() });
  });
}

/**
 * Null gives the fetched rate its place again. A pair has one rate of the owner's, whichever way it was entered: two
 * would disagree.
 */
async function saveManualRate(
  database: Database,
  owner: string,
  [base, quote]: Pair,
  rate: number | null,
): Promise<void> {
  requireOwner(owner);
  await retryTransaction(database, async (transaction) => {
    const locked = await lockPair(transaction, owner, [base, quote]);
    await write(transaction, owner, [base, quote], { manual_rate: rate, manual_updated_at: now() });
    if (locked.includes(quote)) {
      await write(transaction, owner, [quote, base], { manual_rate: null, manual_updated_at: now() });
    }
  });
}

/** Both directions, always in the same order, so that nobody waits for each other. Gives the `base` of each row. */
async function lockPair(
  transaction: DatabaseTransaction,
  owner: string,
  [base, quote]: Pair,
): Promise<string[]> {
  const { rows } = await transaction.query<{ base: string }>(
    `SELECT base FROM exchange_rates
     WHERE owner_user_id = $1 AND ((base = $2 AND quote = $3) OR (base = $3 AND quote = $2))
     ORDER BY base FOR UPDATE`,
    [owner, base, quote],
  );
  return rows.map((row) => row.base);
}

async function write(
  transaction: DatabaseTransaction,
  owner: string,
  pair: Pair,
  columns: Record<string, string | number | null>,
): Promise<void> {
  const names = Object.keys(columns);
  const key = [owner, ...pair];
  const values = [...key, ...Object.values(columns)];
  const { rows } = await transaction.query(
    'SELECT base FROM exchange_rates WHERE owner_user_id = $1 AND base = $2 AND quote = $3',
    key,
  );
  const places = names.map((_, index) => `$${index + 4}`);
  await transaction.query(
    rows.length > 0
      ? `UPDATE exchange_rates SET ${names.map((name, index) => `${name} = ${places[index]}`).join(', ')}
         WHERE owner_user_id = $1 AND base = $2 AND quote = $3`
      : `INSERT INTO exchange_rates (owner_user_id, base, quote, ${names.join(', ')})
         VALUES ($1, $2, $3, ${places.join(', ')})`,
    values,
  );
}

const numberOf = (value: string | number | null) => (value === null ? null : Number(value));
