// Ten times the bytes take at most 12 times as long to back up and to restore, and 1.2 times the memory. Settling an
// interrupted restore takes the same time whatever the size.
import { execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DataSafety } from '../tools/data-safety/data-safety.ts';

const [FEW, MANY] = [30, 300];
const TIME_LIMIT = 12;
const MEMORY_LIMIT = 1.2;
/** A few milliseconds vary more than a long run. */
const RECOVERY_LIMIT = 2;
const INTERRUPTIONS = 3;

const measurements = { restore: measureRestore, recovery: measureRecovery };

const [measurement, folder = ''] = process.argv.slice(2);
if (measurement === undefined) compare();
else await measurements[measurement as keyof typeof measurements](folder);

function compare(): void {
  const [small, large] = [measureIn(FEW), measureIn(MANY)];
  const ratios = [
    { what: 'Backup', ratio: large.backupMs / small.backupMs, limit: TIME_LIMIT },
    { what: 'Restore', ratio: large.restoreMs / small.restoreMs, limit: TIME_LIMIT },
    { what: 'Peak memory', ratio: large.peakBytes / small.peakBytes, limit: MEMORY_LIMIT },
    { what: 'Recovery', ratio: large.recoveryMs / small.recoveryMs, limit: RECOVERY_LIMIT },
  ];
  console.log(`${MANY} attachments of 1 MB against ${FEW}:`);
  for (const { what, ratio, limit } of ratios) {
    console.log(`${what}: ratio ${ratio.toFixed(2)}, at most ${limit}.`);
  }
  process.exit(ratios.some(({ ratio, limit }) => ratio > limit) ? 1 : 0);
}

/** Each measurement has a process of its own, so that the memory is its own too. */
function measureIn(attachments: number) {
  const folder = mkdtempSync(join(tmpdir(), 'bench-backup-'));
  const run = (measurement: string) =>
    JSON.parse(
      execFileSync(process.execPath, [import.meta.filename, measurement, folder], { encoding: 'utf8' }),
    );
  try {
    const data = join(folder, 'root/.data');
    for (const name of ['whatsapp/media', 'whatsapp/pgdata'])
      mkdirSync(join(data, name), { recursive: true });
    mkdirSync(join(folder, 'backups'));
    writeFileSync(join(data, 'whatsapp/pgdata/PG_VERSION'), '19');
    writeFileSync(join(data, 'dev-master.key'), randomBytes(32).toString('base64'));
    for (let file = 0; file < attachments; file++) {
      writeFileSync(join(data, `whatsapp/media/${file}.jpg`), Buffer.alloc(1024 * 1024, randomBytes(1000)));
    }
    return { ...run('restore'), ...run('recovery') };
  } finally {
    rmSync(folder, { recursive: true });
  }
}

function openDataSafety(folder: string, fault?: (step: string) => Promise<void>): DataSafety {
  const folders = { dataRoot: join(folder, 'root'), defaultDirectory: join(folder, 'backups') };
  return new DataSafety(fault ? { ...folders, fault } : folders);
}

async function measureRestore(folder: string): Promise<void> {
  const safety = openDataSafety(folder);
  const { path, elapsedMs: backupMs } = await safety.create();
  const { elapsedMs: restoreMs } = await safety.restore(path);
  const peakBytes = process.resourceUsage().maxRSS * 1024;
  console.log(JSON.stringify({ backupMs, restoreMs, peakBytes }));
}

/** Leaves restores where a power cut would, and settles them. */
async function measureRecovery(folder: string): Promise<void> {
  const [backup] = (await openDataSafety(folder).status()).records;
  const times: number[] = [];
  for (let round = 0; round < INTERRUPTIONS; round++) {
    const interrupted = Promise.withResolvers<void>();
    void openDataSafety(folder, async (step) => {
      if (step !== 'before-commit') return;
      interrupted.resolve();
      await new Promise(() => {});
    }).restore(backup?.path ?? '');
    await interrupted.promise;
    const start = performance.now();
    await openDataSafety(folder).recover();
    times.push(performance.now() - start);
  }
  console.log(JSON.stringify({ recoveryMs: times.sort((a, b) => a - b)[Math.floor(INTERRUPTIONS / 2)] }));
  process.exit();
}
