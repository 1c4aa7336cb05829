import { createHash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Sharp } from 'sharp';
import { DomainError } from '../../../shared/domain-error.ts';
import { productImageRef, type StoredProductImage } from '../../../shared/products/product-media.ts';
import { hasErrorCode } from '../../../tools/error-code.ts';
import { writeFileAtomically } from '../../../tools/files/atomic-file.ts';
import { ownerFolder } from './owner-upload.ts';

export const MAX_UPLOAD = 2 * 1024 * 1024;
/** So that a document with many pictures still goes into a chat. */
const MAX_IMAGE = 120_000;
const MAX_SIDE = 800;
const MAX_PIXELS = 40_000_000;
const QUALITIES = [82, 70, 58, 45, 32, 22, 15, 10];

export const productImageTooLarge = () => new DomainError('PRODUCT_IMAGE_SIZE', 413, '主图不能超过 2MB');

/** Products' main pictures, each a small JPEG under the digest of its own bytes. */
export class ProductImageStore {
  readonly #folder: string;

  constructor(importsFolder: string) {
    this.#folder = join(importsFolder, 'product-images');
  }

  target(owner: string, id: string): string {
    if (!owner || !/^[0-9a-f]{64}$/.test(id)) throw productImageNotFound();
    return join(this.#folder, ownerFolder(owner), `${id}.jpg`);
  }

  async upload(owner: string, bytes: Buffer): Promise<StoredProductImage> {
    if (bytes.length === 0 || bytes.length > MAX_UPLOAD) throw productImageTooLarge();
    const image = await smallJpeg(bytes);
    const id = digestOf(image.data);
    await writeFileAtomically(this.target(owner, id), image.data);
    const { width, height } = image.info;
    return { id, url: productImageRef(id), bytes: image.data.length, width, height };
  }

  /** Nothing for a file that is missing, can't be read, or was changed since. */
  async read(owner: string, id: string): Promise<Buffer | null> {
    const path = this.target(owner, id);
    try {
      const bytes = await readFile(path);
      return bytes.length < MAX_IMAGE && digestOf(bytes) === id ? bytes : null;
    } catch (error) {
      if (hasErrorCode(error, 'ENOENT', 'EACCES', 'EPERM')) return null;
      throw error;
    }
  }
}

export function productImageNotFound(): DomainError {
  return new DomainError('PRODUCT_IMAGE_NOT_FOUND', 404, '产品图片不存在');
}

async function smallJpeg(bytes: Buffer) {
  try {
    const { default: sharp } = await import('sharp');
    const source = sharp(bytes, { limitInputPixels: MAX_PIXELS, pages: 1 });
    const { format = '' } = await source.metadata();
    if (!['jpeg', 'png'].includes(format)) throw new Error(`A picture of another format: ${format}`);
    return await smallEnough(
      source
        .rotate()
        .resize({ width: MAX_SIDE, height: MAX_SIDE, fit: 'inside', withoutEnlargement: true })
        .flatten({ background: '#ffffff' }),
    );
  } catch {
    throw new DomainError('PRODUCT_IMAGE_INVALID', 422, '图片无法读取，请选择有效的 JPG 或 PNG（最大 2MB）');
  }
}

async function smallEnough(picture: Sharp) {
  for (const quality of QUALITIES) {
    const result = await picture
      .clone()
      .jpeg({ quality, mozjpeg: true })
      .toBuffer({ resolveWithObject: true });
    if (result.data.length < MAX_IMAGE) return result;
  }
  throw new Error('The picture stays too large');
}

function digestOf(bytes: Buffer): string {
  return createHash('sha256').update(bytes).digest('hex');
}
