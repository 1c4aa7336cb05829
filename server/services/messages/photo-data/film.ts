import { boxesIn, emptyBox } from './boxes.ts';

/** Notes of the phone: where it was, what it is called. How the film is turned stands elsewhere. */
const notes = new Set(['udta', 'meta', 'uuid']);

export function cleanFilm(film: Buffer): Buffer {
  const bytes = Buffer.from(film);
  try {
    emptyNotes(bytes, 0, bytes.length);
  } catch (error) {
    // Players show a film whose end is missing, too.
    if (!(error instanceof RangeError)) throw error;
  }
  return bytes;
}

function emptyNotes(bytes: Buffer, from: number, to: number): void {
  for (const box of boxesIn(bytes, from, to)) {
    if (notes.has(box.type)) emptyBox(bytes, box);
    else if (box.type === 'moov' || box.type === 'trak') emptyNotes(bytes, box.content, box.end);
  }
}
