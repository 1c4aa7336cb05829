import { migratePostgresToMysql } from '../db/copy-to-mysql/copy.ts';
import { runCommand } from './run-command.ts';

const usage = 'Usage: migrate-postgres-to-mysql [--apply [--resume-completed]|--verify-only]';

// Both addresses come from the process's own environment: the settings file names only one database.
await runCommand(async () => {
  const sourceUrl = process.env.SOURCE_DATABASE_URL?.trim();
  const targetUrl = process.env.DATABASE_URL?.trim();
  if (!sourceUrl || !targetUrl) throw new Error('SOURCE_DATABASE_URL and DATABASE_URL are required');

  const args = process.argv.slice(2);
  const apply = args.includes('--apply');
  const resumeCompleted = args.includes('--resume-completed');
  const unknown = args.some((arg) => !['--apply', '--resume-completed', '--verify-only'].includes(arg));
  if (unknown || (apply ? args.includes('--verify-only') : resumeCompleted)) throw new Error(usage);

  await migratePostgresToMysql({ sourceUrl, targetUrl, apply, resumeCompleted, onProgress: console.log });
  return `${apply ? 'Migration and verification' : 'Verification'} completed successfully`;
});
