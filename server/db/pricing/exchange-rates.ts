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

function saveFetchedRate(
  database: Database,
  owner: string,
  pair: [base: string, quote: string],
  fetched: { rate: number; source: string },
): Promise<void> {
  return write(database, owner, pair, { rate: fetched.rate, source: fetched.source, fetched_at: now() });
}

/** Null gives the fetched rate its place again. */
function saveManualRate(
  database: Database,
  owner: string,
  pair: [base: string, quote: string],
  rate: number | null,
): Promise<void> {
  return write(database, owner, pair, { manual_rate: rate, manual_updated_at: now() });
}

async function write(
  database: Database,
  owner: string,
  pair: [base: string, quote: string],
  columns: Record<string, string | number | null>,
): Promise<void> {
  requireOwner(owner);
  const names = Object.keys(columns);
  const key = [owner, ...pair];
  const values = [...key, ...Object.values(columns)];
  await retryTransaction(database, async (transaction) => {
    const { rows } = await transaction.query(
      'SELECT base FROM exchange_rates WHERE owner_user_id = $1 AND base = $2 AND quote = $3 FOR UPDATE',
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
  });
}

const numberOf = (value: string | number | null) => (value === null ? null : Number(value));
