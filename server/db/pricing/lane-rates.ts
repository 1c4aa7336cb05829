import { DomainError } from '../../../shared/domain-error.ts';
import type { LaneRate, LaneRateInput } from '../../../shared/pricing/lane-rates.ts';
import type { BoundStore } from '../bind-stores.ts';
import { insertAllIfAbsent, updateRow } from '../engine/conditional-writes.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { now, requireOwner } from '../records.ts';
import { requestedId } from '../requested-id.ts';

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

/** All of them or none. The same request again gives them as they stand. */
async function addLaneRates(
  database: Database,
  owner: string,
  inputs: readonly LaneRateInput[],
  requestId?: string,
): Promise<LaneRate[]> {
  requireOwner(owner);
  const rows = inputs.map((input, place) => ({
    id: requestedId(owner, requestId, [place, input]),
    owner_user_id: owner,
    ...columnsFor(owner, input),
  }));
  await insertAllIfAbsent(database, 'lane_rates', rows);
  const lanes = await listLaneRates(database, owner);
  return rows.flatMap(({ id }) => lanes.find((lane) => lane.id === id) ?? []);
}

async function editLaneRate(
  database: Database,
  owner: string,
  id: string,
  input: LaneRateInput,
): Promise<LaneRate> {
  const columns = columnsFor(owner, input);
  await database.transaction(async (transaction) => {
    await lockLane(transaction, owner, id);
    await updateRow(transaction, 'lane_rates', id, columns);
  });
  return { ...input, id, updatedBy: owner, updatedAt: columns.updated_at };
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

function columnsFor(owner: string, input: LaneRateInput) {
  return {
    origin_port: input.originPort,
    destination_port: input.destinationPort,
    container_type: input.containerType,
    rate: input.rate,
    currency: input.currency,
    unit: input.unit,
    valid_from: input.validFrom,
    valid_until: input.validUntil,
    updated_by: owner,
    updated_at: now(),
  };
}
