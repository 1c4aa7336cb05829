import { type Box, boxesIn, emptyBox } from './boxes.ts';

/*
 * HEIC and AVIF name places within the file, so nothing may move: what tells of the photo's making is overwritten. How the
 * picture is turned stands elsewhere and stays.
 */

const drawn = new Set(['ftyp', 'meta', 'mdat', 'moov', 'free', 'skip']);
/** Pictures say by this type what they are made with; these others hold data about them. */
const aboutThePhoto = new Set(['Exif', 'mime', 'uri ']);

export function cleanHeif(photo: Buffer): Buffer {
  const bytes = Buffer.from(photo);
  const boxes = [...boxesIn(bytes, 0, bytes.length)];
  // Some phones add a short film, with its own place.
  for (const box of boxes) if (!drawn.has(box.type)) emptyBox(bytes, box);
  const meta = boxes.find(({ type }) => type === 'meta');
  if (!meta) return bytes;
  const parts = [...boxesIn(bytes, meta.content + 4, meta.end)];
  const find = (wanted: string) => parts.find(({ type }) => type === wanted);
  const items = itemsAbout(bytes, find('iinf'));
  for (const { id, from, to } of placesOf(bytes, find('iloc'), find('idat')?.content ?? 0)) {
    if (items.has(id)) bytes.fill(0, from, to);
  }
  return bytes;
}

function itemsAbout(bytes: Buffer, info: Box | undefined): Set<number> {
  const found = new Set<number>();
  if (!info) return found;
  const first = info.content + (bytes.readUInt8(info.content) === 0 ? 6 : 8);
  for (const { content } of boxesIn(bytes, first, info.end)) {
    const version = bytes.readUInt8(content);
    const isWide = version >= 3;
    const id = isWide ? bytes.readUInt32BE(content + 4) : bytes.readUInt16BE(content + 4);
    const at = content + (isWide ? 10 : 8);
    if (version >= 2 && aboutThePhoto.has(bytes.toString('latin1', at, at + 4))) found.add(id);
  }
  return found;
}

/** Where the data of each item lies. */
function placesOf(bytes: Buffer, location: Box | undefined, inlineData: number) {
  const places: { id: number; from: number; to: number }[] = [];
  if (!location) return places;
  let at = location.content;
  const next = (size: number) => {
    const value = size > 6 ? Number(bytes.readBigUInt64BE(at)) : size > 0 ? bytes.readUIntBE(at, size) : 0;
    at += size;
    return value;
  };
  const version = next(1);
  next(3);
  const sizes = next(2);
  const [offsetSize, lengthSize, baseSize, indexSize] = [12, 8, 4, 0].map((bits) => (sizes >> bits) & 15) as [
    number,
    number,
    number,
    number,
  ];
  const width = version < 2 ? 2 : 4;
  for (let left = next(width); left > 0; left--) {
    const id = next(width);
    const isInline = version > 0 && (next(2) & 15) === 1;
    next(2);
    const base = next(baseSize) + (isInline ? inlineData : 0);
    for (let extents = next(2); extents > 0; extents--) {
      if (version > 0) next(indexSize);
      const from = base + next(offsetSize);
      places.push({ id, from, to: from + next(lengthSize) });
    }
  }
  return places;
}
