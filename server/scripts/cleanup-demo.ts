import { loadConfig } from '../config.ts';
import type { Database } from '../db/engine/database.ts';
import { applyDemoCleanup, planDemoCleanup } from '../db/seeding/demo-cleanup.ts';
import { runCommand, withDatabase } from './run-command.ts';

interface CleanupOptions {
  apply: boolean;
  planDigest?: string | undefined;
}

export function parseCleanupCliOptions(args: string[]): CleanupOptions {
  const digestOption = '--plan-digest=';
  if (args.some((arg) => arg !== '--apply' && !arg.startsWith(digestOption))) {
    throw new Error('Unknown cleanup argument');
  }
  const apply = args.includes('--apply');
  const planDigest = args.find((arg) => arg !== '--apply')?.slice(digestOption.length) || undefined;
  if (apply && !planDigest) {
    throw new Error('--apply requires --plan-digest=<digest> from the latest dry-run');
  }
  if (!apply && planDigest) throw new Error('--plan-digest can only be used together with --apply');
  return { apply, planDigest };
}

export function runCleanup(database: Database, { apply, planDigest = '' }: CleanupOptions) {
  return apply ? applyDemoCleanup(database, planDigest) : planDemoCleanup(database);
}

if (import.meta.main) {
  await runCommand(async () => {
    const options = parseCleanupCliOptions(process.argv.slice(2));
    const result = await withDatabase(loadConfig(), (database) => runCleanup(database, options));
    return JSON.stringify({ mode: options.apply ? 'apply' : 'dry-run', ...result }, null, 2);
  });
}
