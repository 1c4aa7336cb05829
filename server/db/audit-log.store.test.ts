import { expect, test } from 'vitest';
import { emptyDatabase } from '../../test/engines/test-database.ts';
import { audit } from './audit-log.ts';
import { createTables } from './migrations/table-changes.ts';

test('an audit row keeps its details as JSON', async () => {
  const database = await emptyDatabase();
  const time = database.kind === 'mysql' ? 'DATETIME(3)' : 'TIMESTAMPTZ';
  await createTables(
    database,
    `CREATE TABLE audit_logs (id VARCHAR(36) PRIMARY KEY, action VARCHAR(50), target_type VARCHAR(50),
      target_id VARCHAR(50), result VARCHAR(50), details_json TEXT, created_at ${time})`,
  );
  await audit(database, 'rule.created', 'rule', 'r1', 'success');
  await audit(database, 'rule.updated', 'rule', 'r1', 'success', { names: ['a'] });
  const { rows } = await database.query(
    'SELECT action, target_id, details_json FROM audit_logs WHERE created_at IS NOT NULL ORDER BY action',
  );
  expect(rows).toEqual([
    { action: 'rule.created', target_id: 'r1', details_json: '{}' },
    { action: 'rule.updated', target_id: 'r1', details_json: '{"names":["a"]}' },
  ]);
});
