import type PDFKit from 'pdfkit';
import type { DocumentPayload } from '../../../../shared/documents/document-payload.ts';

export type Pictures = ReadonlyMap<string, PDFKit.Mixins.ImageSrc>;

const MOST_BYTES = 120_000;
const MOST_PIXELS = 800;
/** 600 dots an inch at the printed size; more would only make the file too large to send. */
const PRINTED_PIXELS = 284;

/** The main images of the lines, by id. One that can't be printed is left out: its line stands without. */
export async function printedPictures(
  { lines }: DocumentPayload,
  assets: ReadonlyMap<string, Uint8Array>,
): Promise<Map<string, Buffer>> {
  const pictures = new Map<string, Buffer>();
  for (const id of new Set(lines.map(({ mainImage }) => mainImage))) {
    const bytes = assets.get(id);
    const printed = bytes && (await printedJpeg(bytes));
    if (printed) pictures.set(id, printed);
  }
  return pictures;
}

/** Once each, however many lines show them. */
export function openedPictures(pictures: ReadonlyMap<string, Buffer>, writer: PDFKit.PDFDocument): Pictures {
  // Its types don't know that it opens an image apart from drawing it.
  const opener = writer as unknown as { openImage(bytes: Buffer): PDFKit.Mixins.ImageSrc };
  return new Map(Array.from(pictures, ([id, bytes]) => [id, opener.openImage(bytes)]));
}

async function printedJpeg(bytes: Uint8Array): Promise<Buffer | undefined> {
  if (bytes.length >= MOST_BYTES) return undefined;
  const { default: sharp } = await import('sharp');
  try {
    const image = sharp(bytes);
    const { format, width = Infinity, height = Infinity } = await image.metadata();
    if (format !== 'jpeg' || width > MOST_PIXELS || height > MOST_PIXELS) return undefined;
    const size = { width: PRINTED_PIXELS, height: PRINTED_PIXELS };
    return await image
      .autoOrient()
      .resize({ ...size, fit: 'inside', withoutEnlargement: true })
      .jpeg({ quality: 88 })
      .toBuffer();
  } catch {
    return undefined;
  }
}
