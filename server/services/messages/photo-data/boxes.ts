// Films, HEIC and AVIF are boxes within boxes. They name places within the file, so nothing may move.

export interface Box {
  type: string;
  /** Of the whole box, then of what it holds. */
  start: number;
  content: number;
  end: number;
}

/** As far as they can be read; then it throws. */
export function* boxesIn(bytes: Buffer, from: number, to: number): Generator<Box> {
  for (let start = from; start + 8 <= to; ) {
    const short = bytes.readUInt32BE(start);
    const isLong = short === 1;
    const size = isLong ? Number(bytes.readBigUInt64BE(start + 8)) : short || to - start;
    const content = start + (isLong ? 16 : 8);
    const end = start + size;
    if (end < content || end > to) throw new RangeError('A box reaches beyond its place');
    yield { type: bytes.toString('latin1', start + 4, start + 8), start, content, end };
    start = end;
  }
}

export function emptyBox(bytes: Buffer, { start, content, end }: Box): void {
  bytes.write('free', start + 4, 'latin1');
  bytes.fill(0, content, end);
}
