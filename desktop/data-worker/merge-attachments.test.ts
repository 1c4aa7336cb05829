import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { buildDataRoot, readFiles } from '../../test/builders/data-root.ts';
import { mergeAttachments } from './merge-attachments.ts';

const media = '.data/whatsapp/media';
const imports = '.data/imports';

test('attachments that are missing are added; a name that stands for two files is refused', async () => {
  const source = buildDataRoot({
    [`${media}/both.jpg`]: 'both',
    [`${media}/2026/packed.jpg`]: 'packed',
    [`${imports}/product.jpg`]: 'product',
  });
  const live = { [`${media}/both.jpg`]: 'both', [`${media}/live.jpg`]: 'live' };
  const target = buildDataRoot(live);
  await mergeAttachments(source, target);
  expect(readFiles(target)).toEqual({ ...live, ...readFiles(source) });

  const other = buildDataRoot({ [`${media}/both.jpg`]: 'BOTH' });
  await expect(mergeAttachments(source, other)).rejects.toThrow('附件文件名冲突，当前数据未修改');
  expect(readFiles(other)).toMatchObject({ [`${media}/both.jpg`]: 'BOTH' });
});

test('a link leads to no file of an attachment', async () => {
  const source = buildDataRoot({ [`${media}/`]: '', secret: 'secret' });
  symlinkSync(join(source, 'secret'), join(source, media, 'link.jpg'));
  await expect(mergeAttachments(source, buildDataRoot())).rejects.toThrow('附件路径含链接');
});
