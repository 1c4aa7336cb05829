import { mkdtempSync, readdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import PDFDocument from 'pdfkit';
import { expect, test } from 'vitest';
import { pdfOf, photographed } from '../../../test/builders/product-sources.ts';
import { holdTimeLimits } from '../../../test/stand-ins/time-limits.ts';
import { readProductDocument } from './product-document.ts';

const folder = mkdtempSync(join(tmpdir(), 'quorvel-ocr-'));
const sheet = photographed('产品规格书', 'Model PUMP-200', 'EXW 128.50 USD');

/** As Chinese office programs write them: the font is left to the reader. */
const withoutFont = Buffer.from(`%PDF-1.4
1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj
2 0 obj <</Type/Pages/Kids[3 0 R]/Count 1>> endobj
3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]/Contents 4 0 R/Resources<</Font<</F 5 0 R>>>>>> endobj
4 0 obj <</Length 70>> stream
BT /F 12 Tf 50 700 Td <cbaeb1c3b2fac6b7b9e6b8f1cae9b2fac6b7b9e6b8f1cae9> Tj ET
endstream endobj
5 0 obj <</Type/Font/Subtype/Type0/BaseFont/STSong-Light/Encoding/GBK-EUC-H/DescendantFonts[6 0 R]>> endobj
6 0 obj <</Type/Font/Subtype/CIDFontType0/BaseFont/STSong-Light/CIDSystemInfo<</Registry(Adobe)/Ordering(GB1)/Supplement 2>>/FontDescriptor 7 0 R>> endobj
7 0 obj <</Type/FontDescriptor/FontName/STSong-Light/Flags 4/FontBBox[0 0 1000 1000]/ItalicAngle 0/Ascent 800/Descent -200/CapHeight 700/StemV 80>> endobj
trailer <</Root 1 0 R>>`);

/** The price in the second column was drawn first; the accent comes before its letter, as TeX sets them. */
const outOfOrder = new PDFDocument()
  .text('49.88', 200, 100)
  .text('24.28', 100, 100)
  .text('Caf´', 100, 130)
  .text('e', 118, 130);
outOfOrder.end();

test.each([
  [
    'a long PDF',
    '.pdf',
    await pdfOf(Array.from({ length: 25 }, (_, page) => `型号 P-${page + 1}。`)),
    /P-1。.*P-20。$/s,
    '仅抽取前 20 页',
  ],
  ['a PDF without its font', '.pdf', withoutFont, /^水泵产品规格书/, '模型抽取结果待核实'],
  ['a PDF with its cells out of order', '.pdf', await buffer(outOfOrder), /^49\.88 24\.28\nCaf´e$/, ''],
  ['a scanned PDF', '.pdf', await pdfOf([sheet]), /PUMP-200.*128\.50/s, '扫描版 PDF 仅识别前 1 页'],
  ['a long, narrow picture', '.png', photographed('PUMP-200', ...Array(300).fill('')), /^PUMP-200$/, ''],
  ['a picture with the wrong name', '.jpg', sheet, /规格书.*PUMP-200/s, '识别文字需人工核实'],
])('%s is read', async (_, extension, bytes, text, warning) => {
  expect(await readProductDocument(bytes, extension, folder)).toEqual({
    text: expect.stringMatching(text),
    warning: expect.stringContaining(warning),
  });
});

test.each([
  ['a damaged PDF', '.pdf', Buffer.from('%PDF-1.7 and no more'), 'IMPORT_PDF_INVALID'],
  ['a locked PDF', '.pdf', await pdfOf(['Secret prices'], { userPassword: 'x' }), 'IMPORT_PDF_INVALID'],
  ['a PDF that is none', '.pdf', sheet, 'IMPORT_PDF_INVALID'],
  ['another kind of picture', '.png', Buffer.from('GIF89a'), 'IMPORT_IMAGE_INVALID'],
  ['half a picture', '.png', sheet.subarray(0, 3000), 'IMPORT_OCR_FAILED'],
  ['a picture without text', '.png', photographed(), 'IMPORT_OCR_EMPTY'],
])('%s is refused', async (_, extension, bytes, code) => {
  await expect(readProductDocument(bytes, extension, folder)).rejects.toMatchObject({ code });
});

test('a picture that takes too long is given up, and nothing stays behind', async () => {
  const endLimits = holdTimeLimits();
  const reading = readProductDocument(sheet, '.png', folder);
  await expect.poll(() => AbortSignal.timeout).toHaveBeenCalled();
  endLimits();
  await expect(reading).rejects.toMatchObject({ code: 'IMPORT_OCR_TIMEOUT' });
  expect(readdirSync(folder)).toEqual([]);
});
