import { readFile } from 'node:fs/promises';
import { join } from 'node:path';

/** What these write, the Latin and the Chinese face lack: only a document that holds any brings a face for it. */
const rareFaces = [
  ['korean', 'NotoSansKR-Regular.ttf', /\p{Script=Hangul}/u],
  ['thai', 'NotoSansThai-Regular.ttf', /\p{Script=Thai}/u],
  // Its digits and commas belong to several writings.
  ['arabic', 'NotoSansArabic-Regular.ttf', /\p{Script_Extensions=Arabic}/u],
  ['armenian', 'NotoSansArmenian-Regular.woff', /\p{Script=Armenian}/u],
  ['bengali', 'NotoSansBengali-Regular.woff', /\p{Script=Bengali}/u],
  ['ethiopic', 'NotoSansEthiopic-Regular.woff', /\p{Script=Ethiopic}/u],
  ['georgian', 'NotoSansGeorgian-Regular.woff', /\p{Script=Georgian}/u],
  ['hebrew', 'NotoSansHebrew-Regular.woff', /\p{Script=Hebrew}/u],
  ['khmer', 'NotoSansKhmer-Regular.woff', /\p{Script=Khmer}/u],
  ['lao', 'NotoSansLao-Regular.woff', /\p{Script=Lao}/u],
  ['myanmar', 'NotoSansMyanmar-Regular.woff', /\p{Script=Myanmar}/u],
  ['sinhala', 'NotoSansSinhala-Regular.woff', /\p{Script=Sinhala}/u],
  ['tamil', 'NotoSansTamil-Regular.woff', /\p{Script=Tamil}/u],
] as const;

export type Face = 'latin' | 'chinese' | (typeof rareFaces)[number][0];
export type Fonts = { latin: Buffer; chinese: Buffer } & Partial<Record<Face, Buffer>>;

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
