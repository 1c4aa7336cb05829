import { fork } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { cp, mkdir, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { renameOver } from '../../tools/files/atomic-file.ts';
import { applicationRoot } from '../../tools/runtime/roots.ts';
import type { OwnerSize } from './owner-sizes.ts';

/**
 * A data root of this owner, for one measurement. It is a copy of one that is made once and kept in `dist/bench/`: remove that
 * folder to have it made anew. To make the large one takes two minutes.
 */
export async function newOwnerRoot(size: OwnerSize): Promise<string> {
  const kept = join(applicationRoot, 'dist/bench', size);
  if (!existsSync(kept)) {
    console.log(`The ${size} owner is being made …`);
    const draft = `${kept}.new`;
    await rm(draft, { recursive: true, force: true });
    await mkdir(draft, { recursive: true });
    const env = { ...process.env, VORN_DATA_ROOT: draft };
    const [code] = await once(fork(join(import.meta.dirname, 'make-owner.ts'), [size], { env }), 'exit');
    if (code !== 0) throw new Error(`The ${size} owner could not be made`);
    await renameOver(draft, kept);
  }
  const root = await mkdtemp(join(tmpdir(), 'quorvel-bench-'));
  await cp(kept, root, { recursive: true });
  return root;
}
