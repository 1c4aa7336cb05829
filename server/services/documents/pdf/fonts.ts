import { readFile } from 'node:fs/promises';
import { join } from 'node:path';

export type Face = 'latin' | 'chinese' | 'korean' | 'thai' | 'hebrew' | 'arabic';
export type Fonts = { latin: Buffer; chinese: Buffer } & Partial<Record<Face, Buffer>>;

/** What these write, the Latin and the Chinese face lack: only a document that holds any brings a face for it. */
const rareFaces = [
  ['korean', 'NotoSansKR-Regular.ttf', /\p{Script=Hangul}/u],
  ['thai', 'NotoSansThai-Regular.ttf', /\p{Script=Thai}/u],
  ['hebrew', 'NotoSansHebrew-Regular.woff', /\p{Script=Hebrew}/u],
  // Its digits and commas belong to several writings.
  ['arabic', 'NotoSansArabic-Regular.ttf', /\p{Script_Extensions=Arabic}/u],
] as const satisfies [Face, string, RegExp][];

export async function fontsFor(text: string, folder: string): Promise<Fonts> {
  const fonts: Fonts = {
    latin: await readFile(join(folder, 'NotoSans-Regular.ttf')),
    chinese: await readFile(join(folder, 'NotoSansSC-Regular.otf')),
  };
  for (const [face, file, letters] of rareFaces) {
    if (letters.test(text)) fonts[face] = await readFile(join(folder, file));
  }
  return fonts;
}
