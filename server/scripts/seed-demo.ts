import { loadConfig } from '../config.ts';
import { migrate } from '../db/migrations/migrate.ts';
import { Repository } from '../db/repository.ts';
import { refuseDemoInProduction, seedDemo } from '../db/seeding/demo-data.ts';
import { runCommand, withDatabase } from './run-command.ts';

await runCommand(async () => {
  const config = loadConfig();
  refuseDemoInProduction(config);
  const result = await withDatabase(config, async (database) => {
    await migrate(database);
    return seedDemo(database, new Repository(database), config);
  });
  return JSON.stringify(result, null, 2);
});
