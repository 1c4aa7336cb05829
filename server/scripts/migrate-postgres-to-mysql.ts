import { migratePostgresToMysql } from '../db/copy-to-mysql/copy.ts';
import { runCommand } from './run-command.ts';

const usage = 'Usage: migrate-postgres-to-mysql [--apply [--resume-completed]|--verify-only]';

/** Both addresses come from the process's own environment, never from a settings file. */
async function main(args: string[]): Promise<string> {
  const sourceUrl = process.env.SOURCE_DATABASE_URL?.trim();
  const targetUrl = process.env.DATABASE_URL?.trim();
  if (!sourceUrl || !targetUrl) throw new Error('SOURCE_DATABASE_URL and DATABASE_URL are required');
  const apply = args.includes('--apply');
  const resumeCompleted = args.includes('--resume-completed');
  const unknown = args.some((arg) => !['--apply', '--resume-completed', '--verify-only'].includes(arg));
  if (unknown || (apply ? args.includes('--verify-only') : resumeCompleted)) throw new Error(usage);
  const onProgress = (line: string) => console.log(line);
  await migratePostgresToMysql({ sourceUrl, targetUrl, apply, resumeCompleted, onProgress });
  return `${apply ? 'Migration and verification' : 'Verification'} completed successfully`;
}

await runCommand(() => main(process.argv.slice(2)));
