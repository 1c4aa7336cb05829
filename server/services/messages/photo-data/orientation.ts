const ORIENTATION = 0x0112;
const UPRIGHT = 1;

/** How the picture is to be turned, as the camera wrote it beside place, time and device. */
function orientationOf(exif: Buffer): number {
  const tiff = exif.subarray(exif.toString('latin1', 0, 6) === 'Exif\0\0' ? 6 : 0);
  const isLittle = tiff.toString('latin1', 0, 2) === 'II';
  const short = (at: number) => (isLittle ? tiff.readUInt16LE(at) : tiff.readUInt16BE(at));
  try {
    const start = isLittle ? tiff.readUInt32LE(4) : tiff.readUInt32BE(4);
    for (let entry = 0; entry < short(start); entry++) {
      const at = start + 2 + entry * 12;
      if (short(at) === ORIENTATION) return short(at + 8);
    }
  } catch {
    // It is cut off, or none.
  }
  return UPRIGHT;
}

/** One entry, whose value begins at its ninth byte. */
const ONLY_ORIENTATION = '4d4d002a 00000008 0001 0112 0003 00000001 0001 0000 00000000'.replaceAll(' ', '');

/** The same data with nothing but the orientation; nothing at all for a picture that stands upright. */
export function onlyOrientation(exif: Buffer): Buffer | undefined {
  const orientation = orientationOf(exif);
  if (orientation <= UPRIGHT || orientation > 8) return undefined;
  const kept = Buffer.from(ONLY_ORIENTATION, 'hex');
  kept.writeUInt16BE(orientation, 18);
  return kept;
}
