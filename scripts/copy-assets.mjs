// Takes fonts and the language data for text recognition out of their packages, so that the program finds them in its
// own folder and never asks the network for them.
import { copyFileSync, mkdirSync, utimesSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join, resolve } from 'node:path';

const { resolve: locate } = createRequire(import.meta.url);
const notoSans = '@expo-google-fonts/noto-sans';
// Its outlines are TrueType; whoever reads a font looks at the content, not at the name.
const notoSansSC = '@expo-google-fonts/noto-sans-sc';
const notoSansKR = '@expo-google-fonts/noto-sans-kr';
const notoSansArabic = '@expo-google-fonts/noto-sans-arabic';
const notoSansThai = '@expo-google-fonts/noto-sans-thai';
const fontsource = [
  'Armenian',
  'Bengali',
  'Ethiopic',
  'Georgian',
  'Hebrew',
  'Khmer',
  'Lao',
  'Myanmar',
  'Sinhala',
  'Tamil',
].flatMap((script) => {
  const name = `noto-sans-${script.toLowerCase()}`;
  const letters = `files/${name}-${script.toLowerCase()}-400-normal.woff`;
  return [
    [`@fontsource/${name}`, letters, `fonts/NotoSans${script}-Regular.woff`],
    [`@fontsource/${name}`, 'LICENSE', `fonts/NotoSans${script}-LICENSE.txt`],
  ];
});

for (const [name, file, target] of [
  [notoSans, '400Regular/NotoSans_400Regular.ttf', 'fonts/NotoSans-Regular.ttf'],
  [notoSans, 'LICENSE_FONT', 'fonts/NotoSans-LICENSE.txt'],
  [notoSansSC, '400Regular/NotoSansSC_400Regular.ttf', 'fonts/NotoSansSC-Regular.otf'],
  [notoSansSC, 'LICENSE_FONT', 'fonts/NotoSansSC-LICENSE.txt'],
  [notoSansKR, '400Regular/NotoSansKR_400Regular.ttf', 'fonts/NotoSansKR-Regular.ttf'],
  [notoSansKR, 'LICENSE_FONT', 'fonts/NotoSansKR-LICENSE.txt'],
  [notoSansArabic, '400Regular/NotoSansArabic_400Regular.ttf', 'fonts/NotoSansArabic-Regular.ttf'],
  [notoSansArabic, 'LICENSE_FONT', 'fonts/NotoSansArabic-LICENSE.txt'],
  [notoSansThai, '400Regular/NotoSansThai_400Regular.ttf', 'fonts/NotoSansThai-Regular.ttf'],
  [notoSansThai, 'LICENSE_FONT', 'fonts/NotoSansThai-LICENSE.txt'],
  ...fontsource,
  ['@tesseract.js-data/eng', '4.0.0_best_int/eng.traineddata.gz', 'ocr/eng.traineddata.gz'],
  ['@tesseract.js-data/chi_sim', '4.0.0_best_int/chi_sim.traineddata.gz', 'ocr/chi_sim.traineddata.gz'],
]) {
  const path = resolve('resources', target);
  mkdirSync(dirname(path), { recursive: true });
  copyFileSync(join(dirname(locate(`${name}/package.json`)), file), path);
  // A copy may keep the time of its package, and would be made again at every start.
  utimesSync(path, new Date(), new Date());
}
