import sharp from 'sharp';
import { expect, test } from 'vitest';
import { withoutPhotoData } from './without-photo-data.ts';

const secret = 'YONGKANG-FACTORY';

/** A picture as a phone takes it: lying on its side, with device, place and a description. */
function takePhoto(orientation = 6) {
  const stripes = Buffer.from(Array.from({ length: 64 * 48 * 3 }, (_, index) => (index * 7) % 256));
  return sharp(stripes, { raw: { width: 64, height: 48, channels: 3 } })
    .withMetadata({ orientation })
    .withExifMerge({
      IFD0: { Make: secret, ImageDescription: secret },
      IFD3: { GPSLatitudeRef: 'N', GPSLatitude: '28/1 53/1 20/1', GPSAreaInformation: secret },
    })
    .withXmp(`<x:xmpmeta xmlns:x="adobe:ns:meta/"><rdf:RDF>${secret}</rdf:RDF></x:xmpmeta>`);
}

const pixels = (photo: Buffer) => sharp(photo).raw().toBuffer();

test.each([
  ['jpeg', () => takePhoto().jpeg()],
  ['progressive jpeg', () => takePhoto().jpeg({ progressive: true })],
  ['png', () => takePhoto().png()],
  ['webp', () => takePhoto().webp()],
  ['avif, which is built like heic', () => takePhoto().avif()],
])('a photo tells nobody where it was taken, and looks the same: %s', async (_, take) => {
  const photo = await take().toBuffer();
  expect(photo.includes(secret)).toBe(true);
  const clean = withoutPhotoData(photo);
  expect(clean.includes(secret)).toBe(false);
  expect(await pixels(clean)).toEqual(await pixels(photo));
  const { autoOrient, icc, hasProfile } = await sharp(photo).metadata();
  expect(await sharp(clean).metadata()).toMatchObject({ autoOrient, hasProfile, ...(icc && { icc }) });
  expect(withoutPhotoData(clean)).toEqual(clean);
});

test('what a phone hides behind a picture, and in a broken one, goes too', async () => {
  const photo = await takePhoto(1).jpeg().toBuffer();
  const withFilm = Buffer.concat([photo, Buffer.from(`ftypmp42 ${secret}`)]);
  const clean = withoutPhotoData(withFilm);
  expect(clean).toEqual(withoutPhotoData(photo));
  expect(clean.includes('Exif')).toBe(false);
  for (const length of [200, 400, photo.length - 20]) {
    expect(withoutPhotoData(withFilm.subarray(0, length)).includes(secret)).toBe(false);
  }
  const gap = Buffer.concat([photo.subarray(0, 2), Buffer.from('gap'), photo.subarray(2)]);
  expect(withoutPhotoData(gap).equals(clean)).toBe(true);

  const heic = await takePhoto().avif().toBuffer();
  expect(() => withoutPhotoData(heic.subarray(0, 300))).toThrow('请另存为 JPG');
});

test.each(['%PDF-1.7 Exif', 'RIFF1234WAVE', '', 'x'])('other files stay as they are: %j', (text) => {
  expect(withoutPhotoData(Buffer.from(text)).toString()).toBe(text);
});

test('a film keeps its pictures in their place, and loses that where it was taken', () => {
  const box = (type: string, ...content: (string | Buffer)[]) => {
    const parts = content.map((part) => (typeof part === 'string' ? Buffer.from(part) : part));
    const head = Buffer.alloc(8);
    head.writeUInt32BE(8 + parts.reduce((sum, { length }) => sum + length, 0));
    head.write(type, 4, 'latin1');
    return Buffer.concat([head, ...parts]);
  };
  const note = box('udta', box('\xa9xyz', `+28.8900+120.0300/${secret}`));
  const filmed = (notes: Buffer) =>
    Buffer.concat([
      box('ftyp', 'mp42'),
      box('mdat', 'udta pictures'),
      box('moov', box('mvhd', 'turned'), notes, box('trak', box('tkhd', 'size'), notes)),
    ]);
  const film = filmed(note);
  const clean = withoutPhotoData(film);
  expect(clean.equals(filmed(box('free', Buffer.alloc(note.length - 8))))).toBe(true);
  const torn = Buffer.concat([film, Buffer.from('torn off')]);
  expect(withoutPhotoData(torn).includes(secret)).toBe(false);
});
