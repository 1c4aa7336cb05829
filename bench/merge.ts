// Ten times the messages take at most 12 times as long to merge: every table is read once, whatever its length.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { merge } from '../desktop/data-worker/merge-databases.ts';
import { fillDatabase } from './filled-database.ts';

const [FEW, MANY] = [10_000, 100_000];
const TIME_LIMIT = 12;

const few = await measure(FEW);
const many = await measure(MANY);
const ratio = many / few;
console.log(
  `${FEW} messages: ${few.toFixed(1)} s; ${MANY}: ${many.toFixed(1)} s. Ratio ${ratio.toFixed(1)}, at most ${TIME_LIMIT}.`,
);
if (!(ratio <= TIME_LIMIT)) process.exitCode = 1;

/** Merges a backup into live data that has half of its conversations. */
async function measure(messages: number): Promise<number> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-merge-'));
  try {
    const [source, target] = [join(folder, 'source'), join(folder, 'target')];
    await fillDatabase(source, messages);
    await fillDatabase(target, messages / 2);
    const start = performance.now();
    await merge(target, source);
    return (performance.now() - start) / 1000;
  } finally {
    rmSync(folder, { recursive: true });
  }
}
