import { DomainError } from '../../../../shared/domain-error.ts';
import { cleanPng, cleanWebp } from './chunks.ts';
import { cleanFilm } from './film.ts';
import { cleanHeif } from './heif.ts';
import { cleanJpeg } from './jpeg.ts';

/**
 * A photo or film without where and with what it was taken: customers would learn the way to the supplier. The picture itself stays
 * as it is, to the byte, and so does all that is no photo. What it is, its own bytes say.
 */
export function withoutPhotoData(bytes: Buffer): Buffer {
  const begin = bytes.toString('latin1', 0, 12);
  if (begin.startsWith('\xff\xd8')) return cleanJpeg(bytes);
  if (begin.startsWith('\x89PNG\r\n\x1a\n')) return cleanPng(bytes);
  if (/^RIFF.{4}WEBP$/s.test(begin)) return cleanWebp(bytes);
  // Music has its title there.
  if (!/^.{4}ftyp(?!M4[AB])/s.test(begin)) return bytes;
  if (!/ftyp(?:hei|hev|mif1|msf1|avi)/.test(begin)) return cleanFilm(bytes);
  try {
    return cleanHeif(bytes);
  } catch (error) {
    if (!(error instanceof RangeError)) throw error;
    throw new DomainError('PHOTO_UNREADABLE', 422, '无法去掉这张照片里的拍摄地点，请另存为 JPG 后再发送');
  }
}
