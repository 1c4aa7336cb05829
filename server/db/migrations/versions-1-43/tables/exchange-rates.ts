/** The fetched rate and the one set by hand stand side by side; the latter wins. */
export const exchangeRateSchema = `CREATE TABLE IF NOT EXISTS exchange_rates (
  owner_user_id VARCHAR(191) NOT NULL,
  base VARCHAR(3) NOT NULL,
  quote VARCHAR(3) NOT NULL,
  rate DECIMAL(30,12),
  source VARCHAR(80),
  fetched_at VARCHAR(32),
  manual_rate DECIMAL(30,12),
  manual_updated_at VARCHAR(32),
  PRIMARY KEY (owner_user_id, base, quote)
);`;

export const exchangeRateIndex =
  'CREATE INDEX exchange_rates_owner_time_idx ON exchange_rates (owner_user_id, fetched_at);';
