import { copyFile, mkdir, mkdtemp, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { DomainError } from '../../../shared/domain-error.ts';
import { runJob } from '../../../tools/runtime/child-job.ts';
import { applicationRoot } from '../../../tools/runtime/roots.ts';
import type { PicturesToRead } from './image-worker.ts';

export const MAX_TEXT = 40_000;
const MAX_PICTURES = 3;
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
    const job: PicturesToRead = { pictures: pictures.slice(0, MAX_PICTURES), languages, folder: ownFolder };
    const text = await runJob<string>(new URL('./image-worker.ts', import.meta.url), job, LIMIT_MS);
    if (text.replace(/\s/g, '').length < 5) {
      const message = '图片未识别到可用文字，请使用清晰的产品资料图或改用 XLSX / CSV';
      throw new DomainError('IMPORT_OCR_EMPTY', 422, message);
    }
    return text.slice(0, MAX_TEXT);
  } catch (error) {
    if (error instanceof DomainError) throw error;
    if (error instanceof DOMException && error.name === 'TimeoutError') {
      const message = '图片文字识别超时（45 秒），请裁剪或缩小图片后重试';
      throw new DomainError('IMPORT_OCR_TIMEOUT', 504, message);
    }
    const message = '图片文字识别失败，请使用清晰的 PNG / JPEG 产品资料图';
    throw new DomainError('IMPORT_OCR_FAILED', 422, message);
  } finally {
    await rm(ownFolder, { recursive: true, force: true });
  }
}
