import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { parentPort, workerData } from 'node:worker_threads';
import { getDocument, type PDFDocumentProxy } from 'pdfjs-dist/legacy/build/pdf.mjs';

// Runs in a process of its own: `product-document.ts` starts it.

const MAX_TEXT_PAGES = 20;
const MAX_PICTURES = 3;
const PICTURE_WIDTH = 1400;
/** Of the tallest page that a PDF may have, in a usual width. A sliver as tall would take gigabytes. */
const MAX_PICTURE_HEIGHT = 40_000;

export interface PdfContent {
  pages: number;
  /** Of the first pages. Without any to speak of, the pages are pictures. */
  text: string;
  /** PNGs. */
  pictures: Uint8Array<ArrayBuffer>[];
}

const library = dirname(createRequire(import.meta.url).resolve('pdfjs-dist/package.json'));
/** The library takes them with this ending alone, also on Windows. */
const folder = (name: string) => `${join(library, name)}/`;

const document = await getDocument({
  data: new Uint8Array(workerData),
  verbosity: 0,
  // Chinese texts whose font is not in the file can't be read without them.
  cMapUrl: folder('cmaps'),
  cMapPacked: true,
  standardFontDataUrl: folder('standard_fonts'),
  // Scanners pack their pictures in formats that need these.
  wasmUrl: folder('wasm'),
  iccUrl: folder('iccs'),
}).promise;
const text = await textOf(document);
const content: PdfContent = {
  pages: document.numPages,
  text,
  pictures: text.trim().length > 10 ? [] : await picturesOf(document),
};
parentPort?.postMessage(content);

async function textOf(document: PDFDocumentProxy): Promise<string> {
  const pages: string[] = [];
  for (let number = 1; number <= Math.min(document.numPages, MAX_TEXT_PAGES); number++) {
    const page = await document.getPage(number);
    const { items } = await page.getTextContent();
    let [text, last, endX, endY] = ['', '', 0, 0];
    for (const { str, hasEOL, dir, width, transform } of items.filter((item) => 'str' in item)) {
      const [right, up, , , x, y] = transform;
      const size = Math.hypot(right, up) || 1;
      // Cells that are stored out of order come without a blank. A letter that goes back less is set below its accent.
      const isApart = dir === 'ltr' && Math.hypot(x - endX, y - endY) > size;
      if (isApart && /\S\S/.test(last + str.slice(0, 1))) text += ' ';
      text += str + (hasEOL ? '\n' : '');
      last = hasEOL ? '\n' : str.slice(-1) || last;
      [endX, endY] = [x + (right / size) * width, y + (up / size) * width];
    }
    pages.push(text);
    page.cleanup();
  }
  return pages.join('\n');
}

async function picturesOf(document: PDFDocumentProxy): Promise<Uint8Array<ArrayBuffer>[]> {
  const { createCanvas } = await import('@napi-rs/canvas');
  const pictures: Uint8Array<ArrayBuffer>[] = [];
  for (let number = 1; number <= Math.min(document.numPages, MAX_PICTURES); number++) {
    const page = await document.getPage(number);
    const { width, height } = page.getViewport({ scale: 1 });
    const viewport = page.getViewport({
      scale: Math.min(PICTURE_WIDTH / width, MAX_PICTURE_HEIGHT / height),
    });
    const canvas = createCanvas(Math.ceil(viewport.width), Math.ceil(viewport.height));
    // The library's types know the canvas of browsers only.
    await page.render({ canvas: canvas as never, viewport }).promise;
    pictures.push(new Uint8Array(canvas.toBuffer('image/png')));
    page.cleanup();
  }
  return pictures;
}
