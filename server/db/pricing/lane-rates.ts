import { randomUUID } from 'node:crypto';
import { DomainError } from '../../../shared/domain-error.ts';
import type { LaneRate, LaneRateInput } from '../../../shared/pricing/lane-rates.ts';
import type { BoundStore } from '../bind-stores.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { now, requireOwner } from '../records.ts';

/** What an owner's forwarders ask for containers. Inputs have passed their schema. */
export const laneRates = { listLaneRates, addLaneRates, editLaneRate, removeLaneRate };
export type LaneRateStore = BoundStore<typeof laneRates>;

interface LaneRow {
  id: string;
  origin_port: string;
  destination_port: string;
  container_type: LaneRate['containerType'];
  rate: number | string;
  currency: LaneRate['currency'];
  unit: LaneRate['unit'];
  valid_from: string;
  valid_until: string;
  updated_by: string;
  updated_at: string;
}

/** The last changed first. */
async function listLaneRates(handle: DatabaseTransaction, owner: string): Promise<LaneRate[]> {
  requireOwner(owner);
  const { rows } = await handle.query<LaneRow>(
    'SELECT * FROM lane_rates WHERE owner_user_id = $1 ORDER BY updated_at DESC, id',
    [owner],
  );
  return rows.map((row) => ({
    id: row.id,
    originPort: row.origin_port,
    destinationPort: row.destination_port,
    containerType: row.container_type,
    rate: Number(row.rate),
    currency: row.currency,
    unit: row.unit,
    validFrom: row.valid_from,
    validUntil: row.valid_until,
    updatedBy: row.updated_by,
    updatedAt: row.updated_at,
  }));
}

/** All of them or none. */
async function addLaneRates(
  database: Database,
  owner: string,
  inputs: readonly LaneRateInput[],
): Promise<LaneRate[]> {
  requireOwner(owner);
  return database.transaction(async (transaction) => {
    const added: LaneRate[] = [];
    for (const input of inputs) {
      const lane = { ...input, id: randomUUID(), updatedBy: owner, updatedAt: now() };
      await transaction.query(
        `INSERT INTO lane_rates (id, owner_user_id, updated_by, updated_at, origin_port, destination_port,
           container_type, rate, currency, unit, valid_from, valid_until)
         VALUES ($1, $2, $2, $3, $4, $5, $6, $7, $8, $9, $10, $11)`,
        [lane.id, owner, lane.updatedAt, ...valuesOf(input)],
      );
      added.push(lane);
    }
    return added;
  });
}

async function editLaneRate(
  database: Database,
  owner: string,
  id: string,
  input: LaneRateInput,
): Promise<LaneRate> {
  const updatedAt = now();
  await database.transaction(async (transaction) => {
    await lockLane(transaction, owner, id);
    await transaction.query(
      `UPDATE lane_rates SET updated_by = $2, updated_at = $3, origin_port = $4, destination_port = $5,
         container_type = $6, rate = $7, currency = $8, unit = $9, valid_from = $10, valid_until = $11
       WHERE id = $1`,
      [id, owner, updatedAt, ...valuesOf(input)],
    );
  });
  return { ...input, id, updatedBy: owner, updatedAt };
}

async function removeLaneRate(database: Database, owner: string, id: string): Promise<void> {
  await database.transaction(async (transaction) => {
    await lockLane(transaction, owner, id);
    await transaction.query('DELETE FROM lane_rates WHERE id = $1 AND owner_user_id = $2', [id, owner]);
  });
}

async function lockLane(transaction: DatabaseTransaction, owner: string, id: string): Promise<void> {
  requireOwner(owner);
  const { rows } = await transaction.query(
    'SELECT id FROM lane_rates WHERE id = $1 AND owner_user_id = $2 FOR UPDATE',
    [id, owner],
  );
  if (rows.length === 0) throw new DomainError('LANE_NOT_FOUND', 404, '航线不存在或无权访问');
}

function valuesOf(input: LaneRateInput) {
  const { originPort, destinationPort, containerType, rate, currency, unit, validFrom, validUntil } = input;
  return [originPort, destinationPort, containerType, rate, currency, unit, validFrom, validUntil];
}
