import { loadConfig } from '../config.ts';
import { migrate } from '../db/migrations/migrate.ts';
import { seed } from '../db/seeding/default-preferences.ts';
import { runCommand, withDatabase } from './run-command.ts';

await runCommand(async () => {
  await withDatabase(loadConfig(), async (database) => {
    await migrate(database);
    await seed(database);
  });
  return 'Database seed completed';
});
