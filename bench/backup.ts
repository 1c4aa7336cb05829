// Ten times the messages and attachments take at most 12 times as long to back up and to restore, and 1.2 times the
// memory. Settling an interrupted restore takes the same time whatever the size.
import { execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { databaseJob } from '../desktop/database-job.ts';
import { DataSafety, type DataSafetyOptions } from '../tools/data-safety/data-safety.ts';
import { fillDatabase } from './filled-database.ts';
import { median } from './median.ts';

/** Attachments of 1 MB. */
const [FEW, MANY] = [30, 300];
const MESSAGES_PER_ATTACHMENT = 100;
/** Of the ratios. The few milliseconds of a recovery vary more than a long run. */
const limits = { backup: 12, restore: 12, memory: 1.2, recovery: 2 };
const ROUNDS = 3;

const measurements = { restore: measureRestore, recovery: measureRecovery };

const [measurement, folder = ''] = process.argv.slice(2);
if (measurement === undefined) await compare();
else await measurements[measurement as keyof typeof measurements](folder);

/** In turns, so that whatever else the machine does meanwhile weighs on both. */
async function compare(): Promise<void> {
  const [small, large] = [await fillFolder(FEW), await fillFolder(MANY)];
  try {
    const ratios = Array.from({ length: ROUNDS }, () => {
      const [few, many] = [measureIn(small), measureIn(large)];
      return {
        backup: many.backupMs / few.backupMs,
        restore: many.restoreMs / few.restoreMs,
        memory: many.peakBytes / few.peakBytes,
        recovery: many.recoveryMs / few.recoveryMs,
      };
    });
    console.log(
      `${MANY} attachments and ${MANY * MESSAGES_PER_ATTACHMENT} messages against a tenth of them:`,
    );
    for (const [what, limit] of Object.entries(limits)) {
      const ratio = median(ratios.map((round) => round[what as keyof typeof limits]));
      console.log(`${what}: ratio ${ratio.toFixed(2)}, at most ${limit}.`);
      if (!(ratio <= limit)) process.exitCode = 1;
    }
  } finally {
    for (const folder of [small, large]) rmSync(folder, { recursive: true });
  }
}

async function fillFolder(attachments: number): Promise<string> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-backup-'));
  const [root, media] = [join(folder, 'root'), join(folder, 'root/.data/whatsapp/media')];
  mkdirSync(media, { recursive: true });
  mkdirSync(join(folder, 'backups'));
  await fillDatabase(root, attachments * MESSAGES_PER_ATTACHMENT);
  writeFileSync(join(root, '.data/dev-master.key'), randomBytes(32).toString('base64'));
  for (let file = 0; file < attachments; file++) {
    writeFileSync(join(media, `${file}.jpg`), Buffer.alloc(1024 * 1024, randomBytes(1000)));
  }
  return folder;
}

/** Each measurement has a process of its own, so that the memory is its own too. */
function measureIn(folder: string) {
  const run = (measurement: string) =>
    JSON.parse(
      execFileSync(process.execPath, [import.meta.filename, measurement, folder], { encoding: 'utf8' }),
    );
  return { ...run('restore'), ...run('recovery') };
}

function openDataSafety(folder: string, options: Partial<DataSafetyOptions> = {}): DataSafety {
  const folders = { dataRoot: join(folder, 'root'), defaultDirectory: join(folder, 'backups') };
  return new DataSafety({ ...folders, ...options });
}

async function measureRestore(folder: string): Promise<void> {
  const database = databaseJob({ executable: process.execPath, environment: process.env });
  const safety = openDataSafety(folder, { database });
  const { path, elapsedMs: backupMs } = await safety.create();
  const { elapsedMs: restoreMs } = await safety.restore(path);
  const peakBytes = process.resourceUsage().maxRSS * 1024;
  console.log(JSON.stringify({ backupMs, restoreMs, peakBytes }));
}

/** Leaves a restore where a power cut would, and settles it. */
async function measureRecovery(folder: string): Promise<void> {
  const [backup] = (await openDataSafety(folder).status()).records;
  const interrupted = Promise.withResolvers<void>();
  const fault = async (step: string) => {
    if (step !== 'before-commit') return;
    interrupted.resolve();
    await new Promise(() => {});
  };
  void openDataSafety(folder, { fault }).restore(backup?.path ?? '');
  await interrupted.promise;
  const start = performance.now();
  await openDataSafety(folder).recover();
  console.log(JSON.stringify({ recoveryMs: performance.now() - start }));
  process.exit();
}
