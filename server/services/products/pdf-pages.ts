import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import type { PdfContent } from './pdf-worker.ts';

const LIMIT_MS = 60_000;

/**
 * What a PDF says, or pictures of its first pages. It is read in a thread of its own, which may be ended: a large file
 * would keep everybody waiting, and a broken one can take all memory or never come to an end.
 */
export async function readPdfPages(bytes: Buffer): Promise<PdfContent> {
  const worker = new Worker(new URL('./pdf-worker.ts', import.meta.url), {
    workerData: bytes,
    resourceLimits: { maxOldGenerationSizeMb: 1024 },
    // What the library writes about a strange file helps nobody.
    stdout: true,
    stderr: true,
  });
  try {
    const [content] = await once(worker, 'message', { signal: AbortSignal.timeout(LIMIT_MS) });
    return content;
  } finally {
    await worker.terminate();
  }
}
