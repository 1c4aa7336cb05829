import { crc32 } from 'node:zlib';
import { onlyOrientation } from './orientation.ts';

// PNG and WebP are rows of named chunks. Those that a picture is drawn from are few; the others tell of its making.

const pngChunks = new Set(
  (
    'IHDR PLTE IDAT IEND tRNS gAMA cHRM sRGB iCCP cICP mDCV cLLI ' + 'sBIT bKGD hIST pHYs sPLT acTL fcTL fdAT'
  ).split(' '),
);
const SIGNATURE = 8;

export function cleanPng(bytes: Buffer): Buffer {
  const kept = [bytes.subarray(0, SIGNATURE)];
  for (let at = SIGNATURE; at + 8 <= bytes.length; ) {
    const length = bytes.readUInt32BE(at);
    const name = bytes.toString('latin1', at + 4, at + 8);
    const end = at + 12 + length;
    if (pngChunks.has(name)) kept.push(bytes.subarray(at, end));
    const exif = name === 'eXIf' && onlyOrientation(bytes.subarray(at + 8, end - 4));
    if (exif) kept.push(pngChunk(name, exif));
    if (name === 'IEND') break;
    at = end;
  }
  return Buffer.concat(kept);
}

function pngChunk(name: string, data: Buffer): Buffer {
  const named = Buffer.concat([Buffer.from(name, 'latin1'), data]);
  const [length, check] = [Buffer.alloc(4), Buffer.alloc(4)];
  length.writeUInt32BE(data.length);
  check.writeUInt32BE(crc32(named));
  return Buffer.concat([length, named, check]);
}

const webpChunks = new Set(['VP8 ', 'VP8L', 'VP8X', 'ALPH', 'ANIM', 'ANMF', 'ICCP']);
const HEAD = 12;
/** In the first byte of VP8X: which of the two kinds of data about a photo follow. */
const HAS_EXIF = 0x08;
const HAS_XMP = 0x04;

export function cleanWebp(bytes: Buffer): Buffer {
  const chunks: Buffer[] = [];
  let hasExif = false;
  for (let at = HEAD; at + 8 <= bytes.length; ) {
    const length = bytes.readUInt32LE(at + 4);
    const name = bytes.toString('latin1', at, at + 4);
    const end = at + 8 + length + (length % 2);
    if (webpChunks.has(name)) chunks.push(Buffer.from(bytes.subarray(at, end)));
    const exif = name === 'EXIF' && onlyOrientation(bytes.subarray(at + 8, end));
    if (exif) {
      const head = Buffer.from(bytes.subarray(at, at + 8));
      head.writeUInt32LE(exif.length, 4);
      chunks.push(head, exif);
      hasExif = true;
    }
    at = end;
  }
  const [first] = chunks;
  if (first?.toString('latin1', 0, 4) === 'VP8X') {
    first.writeUInt8((first.readUInt8(8) & ~(HAS_EXIF | HAS_XMP)) | (hasExif ? HAS_EXIF : 0), 8);
  }
  const head = Buffer.from(bytes.subarray(0, HEAD));
  const body = Buffer.concat(chunks);
  head.writeUInt32LE(body.length + 4, 4);
  return Buffer.concat([head, body]);
}
