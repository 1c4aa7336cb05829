import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { createCanvas, GlobalFonts } from '@napi-rs/canvas';
import PDFDocument from 'pdfkit';

// What owners have of their products.

const font = join(import.meta.dirname, '../../resources/fonts/NotoSansSC-Regular.otf');

/** A page of print as a camera or a scanner sees it. */
export function photographed(...lines: string[]): Buffer {
  GlobalFonts.registerFromPath(font, 'Print');
  const canvas = createCanvas(1000, 200 + 60 * lines.length);
  const context = canvas.getContext('2d');
  context.fillStyle = 'white';
  context.fillRect(0, 0, canvas.width, canvas.height);
  context.fillStyle = 'black';
  context.font = '32px Print';
  for (const [index, line] of lines.entries()) context.fillText(line, 80, 120 + 60 * index);
  return canvas.toBuffer('image/png');
}

/** A PDF with a page for each text or picture. */
export function pdfOf(pages: (string | Buffer)[], options: PDFKit.PDFDocumentOptions = {}): Promise<Buffer> {
  const document = new PDFDocument({ size: 'A4', autoFirstPage: false, ...options });
  for (const page of pages) {
    document.addPage();
    if (typeof page === 'string') document.font(font).text(page);
    else document.image(page, 0, 0, { width: 595 });
  }
  document.end();
  return buffer(document);
}
