import { loadConfig } from '../config.ts';
import { migrate } from '../db/migrations/migrate.ts';
import { runCommand, withDatabase } from './run-command.ts';

await runCommand(async () => {
  await withDatabase(loadConfig(), migrate);
  return 'Database migration completed';
});
