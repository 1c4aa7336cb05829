/** The owner's ocean freight rates from port to port. */
export function laneRateSchema(mysql = false): string {
  return `CREATE TABLE IF NOT EXISTS lane_rates (
  id VARCHAR(36) PRIMARY KEY,
  owner_user_id VARCHAR(191) NOT NULL,
  origin_port VARCHAR(120) NOT NULL,
  destination_port VARCHAR(120) NOT NULL,
  container_type VARCHAR(8) NOT NULL,
  rate ${mysql ? 'DOUBLE' : 'DOUBLE PRECISION'} NOT NULL,
  currency VARCHAR(8) NOT NULL,
  unit VARCHAR(12) NOT NULL,
  valid_from VARCHAR(10) NOT NULL,
  valid_until VARCHAR(10) NOT NULL,
  updated_by VARCHAR(191) NOT NULL,
  updated_at VARCHAR(40) NOT NULL
)`;
}

export const laneRateIndex = 'CREATE INDEX lane_rates_owner_idx ON lane_rates (owner_user_id, valid_until)';
