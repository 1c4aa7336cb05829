import { parentPort, workerData } from 'node:worker_threads';
import sharp from 'sharp';
import { createWorker, OEM } from 'tesseract.js';

// Runs in a process of its own: `image-text.ts` starts it.

const MAX_PIXELS = 120_000_000;
/** What the engine is given at most. */
const MAX_READABLE_PIXELS = 9_000_000;

export interface PicturesToRead {
  pictures: Uint8Array[];
  languages: string[];
  /** Holds the data of the languages. */
  folder: string;
}

const { pictures, languages, folder }: PicturesToRead = workerData;
// The engine tells of a damaged picture beside its promises, and these stay open when it has stopped.
const failed = Promise.withResolvers<never>();
parentPort?.postMessage(await Promise.race([textsOf(pictures), failed.promise]));

async function textsOf(pictures: Uint8Array[]): Promise<string> {
  const engine = await createWorker(languages.join('+'), OEM.LSTM_ONLY, {
    langPath: folder,
    gzip: true,
    cacheMethod: 'none',
    logger() {},
    errorHandler: failed.reject,
  });
  // Otherwise blanks stand between all Chinese characters.
  await engine.setParameters({ preserve_interword_spaces: '1' });
  const texts: string[] = [];
  for (const picture of pictures) {
    texts.push((await engine.recognize(await readablePicture(picture))).data.text);
  }
  return texts.join('\n\n').trim();
}

/**
 * Upright and on white, and no larger than letters need it: the engine would take gigabytes for a large photograph. The
 * area counts, not the height: a product page is often saved as one long, narrow picture.
 */
async function readablePicture(picture: Uint8Array): Promise<Buffer> {
  const source = sharp(picture, { limitInputPixels: MAX_PIXELS, pages: 1 });
  const { width, height } = await source.metadata();
  const scale = Math.min(1, Math.sqrt(MAX_READABLE_PIXELS / (width * height)));
  const side = Math.ceil(Math.max(width, height) * scale);
  return source
    .rotate()
    .resize({ width: side, height: side, fit: 'inside', withoutEnlargement: true })
    .flatten({ background: '#ffffff' })
    .png({ compressionLevel: 1 })
    .toBuffer();
}
