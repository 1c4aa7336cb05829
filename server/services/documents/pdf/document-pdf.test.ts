import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import PDFDocument from 'pdfkit';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import type { DocumentPayload } from '../../../../shared/documents/document-payload.ts';
import { buildDocumentLine, buildDocumentPayload } from '../../../../test/builders/documents.ts';
import { applicationRoot } from '../../../../tools/runtime/roots.ts';
import { readProductDocument } from '../../products/product-document.ts';
import { renderDocumentPdf } from './document-pdf.ts';
import { fontsFor } from './fonts.ts';
import type { PrintedDocument } from './page-frame.ts';
import { bodySize, TextSetter } from './text-setter.ts';

const resources = join(applicationRoot, 'resources');

const document = (
  payload: Partial<DocumentPayload>,
  given: Partial<PrintedDocument> = {},
): PrintedDocument => ({
  type: 'QUOTATION',
  number: 'Q-1',
  status: 'draft',
  createdAt: '2026-07-01T02:00:00.000Z',
  payload: buildDocumentPayload({ validUntil: '2999-12-31', ...payload }),
  ...given,
});

async function textOf(record: PrintedDocument): Promise<string> {
  const { text } = await readProductDocument(await renderDocumentPdf(record, resources), '.pdf', '');
  return text;
}

/** What each page says, down to its number. */
const pagesIn = (text: string) => text.split(/Page \d+ of \d+/).slice(0, -1);

async function setterFor(letters: string) {
  const fonts = await fontsFor(letters, join(resources, 'fonts'));
  const setter = new TextSetter(new PDFDocument(), fonts, 'zh');
  const linesOf = (text: string, width: number) =>
    setter.lines(text, width).map((line) =>
      line
        .map(({ value }) => value)
        .join('')
        .trimEnd(),
    );
  return { setter, linesOf };
}

test('lines break between words, but never inside a code or a number', async () => {
  const { setter, linesOf } = await setterFor('가');
  expect(linesOf('Model AB-12/C3 at 12.50%', 60)).toEqual(['Model', 'AB-12/C3 at', '12.50%']);
  expect(linesOf('two\n\ntwo ', setter.width('two'))).toEqual(['two', '', 'two']);
  expect(linesOf('incomprehensibilities', 40).length).toBeGreaterThan(1);
  expect(linesOf('保温杯保温杯', setter.width('保温杯保'))).toEqual(['保温杯', '保温杯']);
  expect(linesOf('✅ 304\tsteel', 60)).toEqual(['304 steel']);
  expect(linesOf('cold steel, (red)', setter.width('cold steel'))).toEqual(['cold', 'steel,', '(red)']);
  expect(linesOf('⌀20 ✖ 5', 60)).toEqual(['Ø20 × 5']);
  expect(linesOf('25 N⋅m, 5∼10, ⩽ 1, 3∗4, 90∘, 𝑈 = 12', 200)).toEqual([
    '25 N·m, 5~10, ≤ 1, 3*4, 90°, U = 12',
  ]);
  expect(linesOf('➢ 2000➜3000 ml\n\uF0D8\tsteel\n❌ lead\n2️⃣ ✓ 5\uF0B0\n☐ sea', 90)).toEqual([
    '2000 3000 ml',
    'steel',
    '× lead',
    '2 ✓ 5\uF0B0',
    '☐ sea',
  ]);
  expect(Array.from('A杯，！≤₽가', (grapheme) => setter.font(grapheme)).join(' ')).toBe(
    'latin chinese chinese chinese chinese latin korean',
  );
});

test('Arabic joins its letters and runs from right to left, with its numbers and Latin words as they were typed', async () => {
  const { setter, linesOf } = await setterFor('שש نور ไทย');
  expect(Array.from('نשไ،', (grapheme) => setter.font(grapheme))).toEqual([
    'arabic',
    'hebrew',
    'thai',
    'arabic',
  ]);
  expect(setter.width('نسيم')).toBeLessThan(setter.width('ن س ي م') - 3 * setter.width(' '));
  // From left to right on paper. The writer turns the letters of a word.
  expect(linesOf('هاتف: +966 (0)11 456-7890', 300)).toEqual(['+966 (0)11 456-7890 :هاتف']);
  expect(linesOf('شركة النور (جدة)', 300)).toEqual(['(جدة) النور شركة']);
  expect(linesOf('شعار (LOGO) – ⌀70 × 250 مم', 300)).toEqual(['مم Ø70 × 250 – (LOGO) شعار']);
  expect(linesOf('Al Noor שלום ۱۲\nجدة (KSA)', 300)).toEqual(['Al Noor ۱۲ שלום', '(KSA) جدة']);
  expect(linesOf('شركة النور', setter.width('شركة '))).toEqual(['شركة', 'النور']);
});

test.each([
  ['armenian', 'Երևան'],
  ['bengali', 'কর্পোরেশন'],
  ['ethiopic', 'አዲስ፣'],
  ['georgian', 'თბილისი'],
  ['khmer', 'ភ្នំពេញ'],
  ['lao', 'ວຽງຈັນ'],
  ['myanmar', 'မြန်မာ'],
  ['sinhala', 'ශ්‍රී'],
  ['tamil', 'சென்னை'],
])('a name in %s letters takes the room that they need together', async (face, name) => {
  const writer = new PDFDocument();
  const setter = new TextSetter(writer, await fontsFor(name, join(resources, 'fonts')), 'en');
  // Set one by one, some of them bring a circle in place of the letter that they belong to.
  const width = writer.font(face).fontSize(bodySize).widthOfString(name);
  expect(setter.lines(name, 300)).toEqual([
    [{ value: name, font: face, level: 0, width: expect.closeTo(width, 1) }],
  ]);
});

test('a text without a blank is measured as one word, not again with each of its letters', async () => {
  const { setter, linesOf } = await setterFor('가');
  const text = '스테인리스보온병'.repeat(1000);
  expect(linesOf(text, setter.width('스테인리스보온병'.repeat(5))).join('')).toBe(text);
});

test('a text is copied out of the file as it was typed', async () => {
  const seller = { name: 'Thị Trọng', address: 'Lụa Hẹn', contact: '' };
  expect(await textOf(document({ seller }))).toMatch(/Thị Trọng.*Lụa Hẹn.*Lima Import/s);
});

test('a face is in the file only where its letters occur', async () => {
  const facesOf = async (name: string) => {
    const file = await renderDocumentPdf(document({ buyer: { name, address: '', contact: '' } }), resources);
    const faces = file.toString('latin1').matchAll(/\/FontName \/\w+\+(\w+)/g);
    return Array.from(faces, ([, face]) => face).sort();
  };
  expect(await facesOf('Noor')).toEqual(['NotoSans', 'NotoSansSC']);
  expect(await facesOf('نور')).toEqual(['NotoSans', 'NotoSansArabic', 'NotoSansSC']);
});

test.each(['QUOTATION', 'CONTRACT'] as const)('a %s of three lines has one page', async (type) => {
  const specifications = '500 ml, 304 stainless steel, powder coated, with the logo of the buyer';
  const lines = Array.from({ length: 3 }, () =>
    buildDocumentLine({ specifications, lineLevelHsCode: '9617' }),
  );
  const terms = { dispute: 'Arbitration in Ningbo', freightStatement: 'Freight not included.' };
  expect(pagesIn(await textOf(document({ lines, ...terms }, { type })))).toHaveLength(1);
});

test('an account number stands on one page with its bank', async () => {
  const shippingTerms = 'As agreed.\n'.repeat(30);
  for (const length of [19, 20, 21, 22]) {
    const specifications = Array.from({ length }, () => 'steel').join('\n');
    const record = document(
      { shippingTerms, lines: [buildDocumentLine({ specifications })] },
      { type: 'PI' },
    );
    expect(await textOf(record)).not.toContain('SWIFT (CONT.)');
  }
});

test('twelve lines stand on a page, the next under a header of its own with tiers and chop kept whole', async () => {
  const tier = { minQty: 2000, maxQty: null, unitPrice: 1.2 };
  const lines = Array.from({ length: 13 }, (_, index) =>
    buildDocumentLine({ model: `M-${index}`, specifications: '', quantityPrices: index > 8 ? [tier] : [] }),
  );
  const pages = pagesIn(await textOf(document({ lines })));
  expect(pages[0]).toMatch(/M-11/);
  expect(pages[0]).not.toMatch(/M-12/);
  expect(pages[1]).toMatch(/DESCRIPTION.*M-12/s);
  const whole = pages.map((page) => [
    page.match(/QUANTITY PRICING/g)?.length,
    page.match(/2,000\+ pcs/g)?.length,
  ]);
  for (const [titles, rows] of whole) expect(titles).toBe(rows);
  expect(pages.at(-1)).toMatch(/not a contract.*Authorized Signature.*Company Chop/s);
});

test('a description longer than a page goes on under a header of its own', async () => {
  const specifications = Array.from({ length: 120 }, (_, index) => `feature ${index}.`).join('\n');
  const pages = pagesIn(
    await textOf(document({ lines: [buildDocumentLine({ specifications })] }, { type: 'PI' })),
  );
  expect(pages[1]).toMatch(/DESCRIPTION.*feature 5\d\./s);
  expect(pages.join('').match(/feature \d+\./g)).toHaveLength(120);
});

test('an old, withdrawn quotation says both on every page, in Chinese beside the English', async () => {
  const shippingTerms = '装运条款。'.repeat(700);
  const record = document({ language: 'zh', validUntil: '2026-07-16', shippingTerms }, { status: 'void' });
  const text = await textOf(record);
  const pages = pagesIn(text);
  expect(pages.length).toBeGreaterThan(1);
  for (const page of pages) expect(page).toMatch(/QUOTATION 报价单.*已过期，仅供历史核对/s);
  expect(text.match(/VOID/g)).toHaveLength(pages.length);
  expect(text).toMatch(/SHIPPING TERMS 装运条款 \(CONT\.\)/);
});

test('what is delivered on board names its port once, and no other place', async () => {
  const text = await textOf(document({ loadingPort: 'Ningbo', destination: 'ningbo' }, { type: 'PI' }));
  expect(text).toMatch(/PORT OF LOADING.*Ningbo/s);
  expect(text).not.toMatch(/DELIVERY DESTINATION|To be confirmed/);
});

test('a packing list says nothing of a weight that nobody has filled in', async () => {
  const lines = [buildDocumentLine({ netWeight: 0 })];
  const text = await textOf(document({ lines }, { type: 'PL' }));
  expect(text).toContain('G.W. 240.00');
  expect(text).not.toContain('N.W.');
});

test('each type has its own blocks, and none prints what is private', async () => {
  const line = {
    ...buildDocumentLine({ incoterm: 'EXW', quantityPrices: [{ minQty: 9, maxQty: null, unitPrice: 1 }] }),
    exwPrice: 777.77,
  };
  const payload = { lines: [line], dispute: 'Arbitration in Ningbo', costNote: 'SECRET' };
  const types = ['PI', 'PL', 'CONTRACT'] as const;
  const texts = await Promise.all(types.map((type) => textOf(document(payload, { type }))));
  const [invoice, packing, contract] = texts;
  expect(invoice).toMatch(/PROFORMA INVOICE.*EXW NAMED PLACE.*BANK NAME \/ ACCOUNT NO\. \/ SWIFT/s);
  expect(invoice).not.toMatch(/QUANTITY PRICING|Arbitration|777|SECRET/);
  expect(packing).toMatch(/CARTONS 20.*TOTAL CARTONS 20.*TOTAL CBM 1\.440/s);
  expect(packing).not.toMatch(/1\.25|1,250\.00|BANK NAME/);
  expect(contract).toMatch(
    /USD ONE THOUSAND TWO HUNDRED FIFTY ONLY.*Arbitration.*BUYER'S STAMP.*BUYER SIGNATURE/s,
  );
});

test('a picture that can not be printed leaves its line without one; a document too large to send is none', async () => {
  const [photo, tooWide, damaged, png] = ['a', 'b', 'c', 'd'].map((letter) => letter.repeat(64)) as [
    string,
    ...string[],
  ];
  const red = (width: number) => sharp({ create: { width, height: 300, channels: 3, background: 'red' } });
  const bytes = await red(300).jpeg().toBuffer();
  const assets = new Map([
    [photo, bytes],
    [String(tooWide), await red(801).jpeg().toBuffer()],
    [String(damaged), bytes.subarray(0, 400)],
    [String(png), await red(300).png().toBuffer()],
  ]);
  const withPictures = (ids: Iterable<string>) =>
    document({ lines: Array.from(ids, (mainImage) => buildDocumentLine({ mainImage })) });
  const printed = await renderDocumentPdf(withPictures([...assets.keys(), photo]), resources, assets);
  expect(printed.toString('latin1').match(/\/Subtype \/Image/g)).toHaveLength(1);

  const noise = new Map<string, Buffer>();
  for (let index = 0; index < 100; index += 1) {
    const raw = randomBytes(260 * 260 * 3);
    const picture = await sharp(raw, { raw: { width: 260, height: 260, channels: 3 } })
      .jpeg()
      .toBuffer();
    noise.set(index.toString(16).padStart(64, '0'), picture);
  }
  await expect(renderDocumentPdf(withPictures(noise.keys()), resources, noise)).rejects.toThrow(
    'PDF exceeds 3MB; split this document',
  );
});

test('nothing is drawn without the fonts', async () => {
  await expect(renderDocumentPdf(document({}), join(resources, 'none'))).rejects.toThrow('NotoSans');
});
