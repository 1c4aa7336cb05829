import { copyFile, mkdir, mkdtemp, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { DomainError } from '../../../shared/domain-error.ts';
import { applicationRoot } from '../../../tools/runtime/roots.ts';

export const MAX_TEXT = 40_000;
const MAX_PICTURES = 3;
const MAX_PIXELS = 120_000_000;
/** What the engine is given at most. */
const MAX_READABLE_PIXELS = 9_000_000;
const LIMIT_MS = 45_000;
const languages = ['eng', 'chi_sim'];

/** The text in pictures, read on this machine. The engine works in a folder of its own inside `folder`. */
export async function recognizeProductImages(pictures: Buffer[], folder: string): Promise<string> {
  await mkdir(folder, { recursive: true });
  const ownFolder = await mkdtemp(join(folder, 'languages-'));
  try {
    for (const language of languages) {
      const file = `${language}.traineddata.gz`;
      await copyFile(join(applicationRoot, 'resources/ocr', file), join(ownFolder, file));
    }
    const text = await recognize(pictures.slice(0, MAX_PICTURES), ownFolder);
    if (text.replace(/\s/g, '').length < 5) {
      const message = '图片未识别到可用文字，请使用清晰的产品资料图或改用 XLSX / CSV';
      throw new DomainError('IMPORT_OCR_EMPTY', 422, message);
    }
    return text.slice(0, MAX_TEXT);
  } catch (error) {
    if (error instanceof DomainError) throw error;
    const message = '图片文字识别失败，请使用清晰的 PNG / JPEG 产品资料图';
    throw new DomainError('IMPORT_OCR_FAILED', 422, message);
  } finally {
    await rm(ownFolder, { recursive: true, force: true });
  }
}

/**
 * The engine tells of a damaged picture beside its promises, and these stay open when it has stopped: only the first
 * thing that happens counts, the time limit included.
 */
async function recognize(pictures: Buffer[], langPath: string): Promise<string> {
  const { createWorker, OEM } = await import('tesseract.js');
  const limit = AbortSignal.timeout(LIMIT_MS);
  const failed = Promise.withResolvers<never>();
  limit.addEventListener('abort', () => {
    const message = '图片文字识别超时（45 秒），请裁剪或缩小图片后重试';
    failed.reject(new DomainError('IMPORT_OCR_TIMEOUT', 504, message));
  });
  const engine = createWorker(languages.join('+'), OEM.LSTM_ONLY, {
    langPath,
    gzip: true,
    cacheMethod: 'none',
    logger() {},
    errorHandler: (error: unknown) => failed.reject(error),
  });
  const texts = async () => {
    const worker = await engine;
    // Otherwise blanks stand between all Chinese characters.
    await worker.setParameters({ preserve_interword_spaces: '1' });
    const found: string[] = [];
    for (const picture of pictures) {
      found.push((await worker.recognize(await readablePicture(picture))).data.text);
    }
    return found.join('\n\n').trim();
  };
  try {
    return await Promise.race([texts(), failed.promise]);
  } finally {
    // It may still be starting.
    engine.then((worker) => worker.terminate()).catch(() => {});
  }
}

/**
 * Upright and on white, and no larger than letters need it: the engine would take gigabytes for a large photograph. The
 * area counts, not the height: a product page is often saved as one long, narrow picture.
 */
async function readablePicture(picture: Buffer): Promise<Buffer> {
  const { default: sharp } = await import('sharp');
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
