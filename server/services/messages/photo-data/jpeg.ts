import { onlyOrientation } from './orientation.ts';

const END = 0xd9;
const SCAN = 0xda;
const COMMENT = 0xfe;
/** Segments of the applications that wrote the picture, APP0 to APP15. */
const isOfApplication = (marker: number) => marker >= 0xe0 && marker <= 0xef;
/** They stand alone, without a length. */
const isBare = (marker: number) => marker === 0x01 || (marker >= 0xd0 && marker <= 0xd8);

/**
 * Only what the picture is drawn from: size, colours and their profile. What follows its end goes too, since phones put short
 * films and second pictures there, with a place of their own.
 */
export function cleanJpeg(bytes: Buffer): Buffer {
  const kept: Buffer[] = [];
  let at = 0;
  while (at + 1 < bytes.length) {
    const marker = bytes.readUInt8(at + 1);
    // What stands between two segments is skipped, as everybody does who draws the picture.
    if (bytes.readUInt8(at) !== 0xff || marker === 0xff || marker === 0) {
      at++;
      continue;
    }
    const hasLength = !isBare(marker) && marker !== END && at + 4 <= bytes.length;
    const end = at + 2 + (hasLength ? bytes.readUInt16BE(at + 2) : 0);
    const segment = bytes.subarray(at, end);
    kept.push(keptSegment(marker, segment));
    at = end;
    if (marker === END) break;
    if (marker === SCAN) {
      at = endOfScan(bytes, end);
      kept.push(bytes.subarray(end, at));
    }
  }
  return Buffer.concat(kept);
}

function keptSegment(marker: number, segment: Buffer): Buffer {
  if (!isOfApplication(marker) && marker !== COMMENT) return segment;
  const content = segment.subarray(4);
  const begins = (name: string) => content.toString('latin1', 0, name.length) === name;
  if (begins('JFIF\0') || begins('ICC_PROFILE\0') || begins('Adobe')) return segment;
  const exif = begins('Exif\0\0') ? onlyOrientation(content) : undefined;
  if (!exif) return Buffer.alloc(0);
  const data = Buffer.concat([Buffer.from('Exif\0\0', 'latin1'), exif]);
  const head = Buffer.from([0xff, marker, 0, data.length + 2]);
  return Buffer.concat([head, data]);
}

/** In the picture's data, a marker is what neither a zero nor a number of a restart follows. */
function endOfScan(bytes: Buffer, from: number): number {
  for (let at = bytes.indexOf(0xff, from); at >= 0; at = bytes.indexOf(0xff, at + 1)) {
    const next = bytes[at + 1];
    if (next !== undefined && next !== 0 && next !== 0xff && !(next >= 0xd0 && next <= 0xd7)) return at;
  }
  return bytes.length;
}
