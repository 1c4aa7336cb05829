// With an agent that takes 2 s to start, one that was started ahead answers in at most a quarter of the time of a new one.
// A million lines of its output take at most 1.5 times the memory of 10,000.
import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { CliEngine } from '../server/services/agent-cli/cli-engine.ts';

const START_MS = 2000;
const TIME_SHARE = 0.25;
const MEMORY_FACTOR = 1.5;

const folder = mkdtempSync(join(tmpdir(), 'bench-agent-'));
process.env.AGENT_SCRIPT = join(folder, 'script.json');
process.env.AGENT_LOG = join(folder, 'log');
const [, , lines] = process.argv;
if (lines) {
  await answerTo({ flood: Number(lines) }, false);
  console.log(process.resourceUsage().maxRSS / 1024);
} else {
  const cold = await answerTo({ startMs: START_MS }, false);
  const warm = await answerTo({ startMs: START_MS }, true);
  console.log(`Started ahead: ${warm.toFixed(0)} ms, new: ${cold.toFixed(0)} ms`);
  const [few = 0, many = 0] = [10_000, 1_000_000].map(memoryOf);
  console.log(`10,000 lines: ${few.toFixed(0)} MiB, 1,000,000 lines: ${many.toFixed(0)} MiB`);
  if (warm > cold * TIME_SHARE || many > few * MEMORY_FACTOR) process.exitCode = 1;
}
rmSync(folder, { recursive: true });

async function answerTo(script: object, cliWarm: boolean): Promise<number> {
  writeFileSync(join(folder, 'script.json'), JSON.stringify(script));
  const cliBinary = join(import.meta.dirname, '../test/stand-ins/agent-cli.mjs');
  const config = { cliBinary, cliTimeoutSeconds: 600, cliWorkspacePath: folder, cliWarm };
  const engine = new CliEngine({ config });
  await engine.warmup();
  const startedAt = performance.now();
  await engine.run({ prompt: 'How much is it?' });
  const duration = performance.now() - startedAt;
  engine.dispose();
  return duration;
}

/** In a process of its own, since what was the most so far is never less again. */
function memoryOf(lines: number): number {
  const { stdout } = spawnSync(process.execPath, [import.meta.filename, String(lines)], { encoding: 'utf8' });
  return Number(stdout);
}
