import { expect, test } from 'vitest';
import { emptyDatabase } from '../../../test/engines/test-database.ts';
import { knowledgeSchema } from '../schema/knowledge.ts';
import { createTables } from '../schema/mysql-table-options.ts';
import { seedSharedKnowledge } from './knowledge-seeding.ts';
import { knowledgeSeedId, sharedKnowledgeSeeds } from './seeds/index.ts';

test('the shared entries are written once', async () => {
  const database = await emptyDatabase();
  await createTables(database, knowledgeSchema);
  const seed = () => database.transaction(seedSharedKnowledge);
  const stored = async () => (await database.query('SELECT * FROM knowledge_entries')).rows;

  await seed();
  const rows = await stored();
  expect(new Set(rows.map((row) => row.id))).toEqual(new Set(sharedKnowledgeSeeds.map(knowledgeSeedId)));
  for (const row of rows) {
    expect(row).toMatchObject({ owner_user_id: null, base_id: null, active: 1, favorite: 0 });
    expect(knowledgeSeedId(JSON.parse(String(row.data_json)))).toBe(row.id);
  }

  if (database.kind === 'mysql') {
    await database.query('DELETE FROM knowledge_entries WHERE kind = $1', ['sop']);
    await seed();
  } else {
    await expect(seed()).rejects.toMatchObject({ code: '23505' });
  }
  expect(await stored()).toHaveLength(144);
});
