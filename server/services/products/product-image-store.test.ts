import { mkdtempSync, readdirSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { productImageId } from '../../../shared/products/product-media.ts';
import { ProductImageStore } from './product-image-store.ts';

const folder = mkdtempSync(join(tmpdir(), 'quorvel-images-'));
const images = new ProductImageStore(folder);
const picture = (width: number, height: number, background = 'red') =>
  sharp({ create: { width, height, channels: 4, background } });

test.each([
  ['a photograph', picture(4000, 3000).jpeg(), [800, 600]],
  ['a small picture', picture(300, 200).png(), [300, 200]],
  [
    'one that was taken upright',
    picture(400, 200).withExif({}).jpeg().withMetadata({ orientation: 6 }),
    [200, 400],
  ],
])('%s is stored as a JPEG of at most 800 pixels', async (_, source, size) => {
  const stored = await images.upload('anna', await source.toBuffer());
  expect([stored.width, stored.height]).toEqual(size);
  expect(productImageId(stored.url)).toBe(stored.id);
  const { format } = await sharp((await images.read('anna', stored.id)) ?? undefined).metadata();
  expect(format).toBe('jpeg');
});

test('what is transparent becomes white', async () => {
  const { id } = await images.upload('anna', await picture(10, 10, 'transparent').png().toBuffer());
  const pixels = await sharp((await images.read('anna', id)) ?? undefined)
    .raw()
    .toBuffer();
  expect(Math.min(...pixels)).toBe(255);
});

test.each([
  ['nothing', Buffer.alloc(0), 'PRODUCT_IMAGE_SIZE'],
  ['more than 2 MB', Buffer.alloc(2_097_153), 'PRODUCT_IMAGE_SIZE'],
  ['2 MB that are no picture', Buffer.alloc(2_097_152), 'PRODUCT_IMAGE_INVALID'],
  ['another format', await picture(10, 10).webp().toBuffer(), 'PRODUCT_IMAGE_INVALID'],
  ['too many pixels', await picture(8000, 5001).png().toBuffer(), 'PRODUCT_IMAGE_INVALID'],
])('%s is refused', async (_, bytes, code) => {
  await expect(images.upload('anna', bytes)).rejects.toMatchObject({ code });
});

test('a picture is one file for each owner, and missing once it was changed on the disk', async () => {
  const bytes = await picture(20, 20, 'blue').png().toBuffer();
  const [first, second] = [await images.upload('ben', bytes), await images.upload('ben', bytes)];
  expect(second).toEqual(first);
  const [ben = ''] = readdirSync(join(folder, 'product-images')).filter((owner) =>
    readdirSync(join(folder, 'product-images', owner)).includes(`${first.id}.jpg`),
  );
  expect(readdirSync(join(folder, 'product-images', ben))).toHaveLength(1);
  expect(await images.read('cai', first.id)).toBeNull();
  writeFileSync(images.target('ben', first.id), 'other bytes');
  expect(await images.read('ben', first.id)).toBeNull();
  await expect(images.read('ben', '../../secret')).rejects.toMatchObject({ code: 'PRODUCT_IMAGE_NOT_FOUND' });
});
