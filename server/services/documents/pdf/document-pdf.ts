import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { inCustomerUnits } from '../../../../shared/documents/customer-units.ts';
import { safeDocumentPayload } from '../../../../shared/documents/document-payload.ts';
import { hasExchangeRate, hasPrices } from '../../../../shared/documents/document-types.ts';
import { documentExchangeText } from '../../../../shared/documents/exchange-rate-text.ts';
import { documentMissingText } from '../../../../shared/documents/missing-information.ts';
import { formatAmount } from '../../../../shared/documents/price-format.ts';
import { printedDestination } from '../../../../shared/documents/printed-destination.ts';
import { freightStatementLines } from '../../../../shared/pricing/freight-validity.ts';
import { formatGrouped } from '../../../../shared/rounding.ts';
import { amountInWords } from './amount-in-words.ts';
import { fontsFor } from './fonts.ts';
import { joinedLabel, labels, titles } from './labels.ts';
import { drawLineTable } from './line-table.ts';
import { colors, left, PageFrame, type PrintedDocument, right, width } from './page-frame.ts';
import { openedPictures, printedPictures } from './pictures.ts';
import { drawQuantityPrices } from './quantity-price-block.ts';
import {
  drawFieldGrid,
  drawFieldRow,
  drawParties,
  drawSection,
  type Field,
  filledFields,
} from './sections.ts';
import { drawContractSignatures, drawQuotationDeclaration } from './signature-blocks.ts';
import { TextSetter } from './text-setter.ts';

const MOST_BYTES = 3 * 1024 * 1024;

/** Lines in heights of their letters, and what is left of the space between blocks. */
const usual = { lineHeight: 1.5, air: 1 };
const closer = [
  { lineHeight: 1.4, air: 0.75 },
  { lineHeight: 1.3, air: 0.5 },
];

/**
 * The A4 pages that a customer gets. `assets` holds the pictures of the lines by their ids; what can't be printed of them
 * is left out. Every other failure is thrown, so that nobody sends a part of a document.
 */
export async function renderDocumentPdf(
  record: PrintedDocument,
  resourcesRoot: string,
  assets: ReadonlyMap<string, Uint8Array> = new Map(),
): Promise<Buffer> {
  const payload = inCustomerUnits(safeDocumentPayload(record.payload));
  const document = { ...record, payload };
  const fonts = await fontsFor(JSON.stringify(payload), join(resourcesRoot, 'fonts'));
  const pictures = record.type === 'QUOTATION' ? await printedPictures(payload, assets) : new Map();
  const { default: PDFDocument } = await import('pdfkit');

  const layOut = ({ lineHeight, air }: typeof usual) => {
    const writer = new PDFDocument(fileOptions(document));
    printAtFullSize(writer);
    const setter = new TextSetter(writer, fonts, payload.language, lineHeight);
    const frame = new PageFrame(writer, setter, document, air);
    drawParties(frame);
    drawLineTable(frame, openedPictures(pictures, writer));
    drawTotals(frame);
    drawTerms(frame);
    return frame;
  };
  // A second page for a chop alone looks careless: where it saves a page, everything stands a little closer. What fills
  // more than 40 % of the last page finds no room on those before, so nothing is laid out again for it.
  let frame = layOut(usual);
  for (const spacing of closer) {
    if (frame.pageCount === 1 || frame.filledShare > 0.4) break;
    const other = layOut(spacing);
    if (other.pageCount < frame.pageCount) frame = other;
  }

  frame.finish();
  const file = buffer(frame.writer);
  frame.writer.end();
  const bytes = await file;
  if (bytes.length > MOST_BYTES) throw new Error('PDF exceeds 3MB; split this document');
  return bytes;
}

function fileOptions({ number, type, createdAt, payload }: PrintedDocument): PDFKit.PDFDocumentOptions {
  const date = new Date(createdAt);
  return {
    size: 'A4',
    margin: 0,
    autoFirstPage: false,
    bufferPages: true,
    info: {
      Title: `${number} - ${titles[type][0]}`,
      Author: payload.seller.name,
      CreationDate: date,
      ModDate: date,
    },
  };
}

/** Stamps and their frames have real sizes, so no printer may shrink the page. The writer has no option for it. */
function printAtFullSize(writer: PDFKit.PDFDocument): void {
  const { _root } = writer as unknown as { _root: { data: { ViewerPreferences?: unknown } } };
  // The writer ends this reference itself; ending it here too would leave the file unfinished for ever.
  _root.data.ViewerPreferences = writer.ref({ PrintScaling: 'None', PickTrayByPDFSize: true });
}

function drawTotals(frame: PageFrame): void {
  const { setter, payload } = frame;
  const { currency } = payload;
  const style = { isBold: true, color: colors.title };
  frame.cursor += frame.gap(13);
  frame.ensure(52);
  if (!hasPrices(frame.document.type)) {
    const half = { ...style, size: 11 };
    const cartons = `${frame.label(labels.totalCartons)}  ${formatGrouped(payload.totalCartons, 0)}`;
    const volume = `${frame.label(labels.totalVolume)}  ${formatGrouped(payload.totalCbm, 3)}`;
    setter.text(cartons, left, frame.cursor, width / 2, half);
    setter.text(volume, left + width / 2, frame.cursor, width / 2, { ...half, align: 'right' });
    frame.cursor += frame.gap(32);
    return;
  }
  const total = { ...style, size: 14 };
  const amount = formatAmount(payload.total, currency);
  const amountLeft = right - Math.max(95, setter.width(amount, 14) + 4);
  const currencyLeft = amountLeft - 34;
  setter.text(amount, amountLeft, frame.cursor, right - amountLeft, { ...total, align: 'right' });
  setter.text(currency, currencyLeft, frame.cursor, 34, total);
  const label = frame.label(labels.total);
  setter.text(label, left, frame.cursor, currencyLeft - 16 - left, { ...total, align: 'right' });
  frame.cursor += 21 + frame.gap(14);
}

/** All that stands below the totals, each block only where the type of document has it. */
function drawTerms(frame: PageFrame): void {
  const { payload, document } = frame;
  const { type } = document;
  const { language, lines } = payload;
  const section = (heading: keyof typeof labels, text: string) =>
    drawSection(frame, frame.label(labels[heading]), text);

  if (type === 'CONTRACT') {
    section('amountInWords', amountInWords(payload.total, payload.currency, language));
  }
  if (type === 'QUOTATION' && payload.showQuantityPrices) {
    for (const line of lines) drawQuantityPrices(frame, line);
  }
  section('toBeConfirmed', documentMissingText({ ...payload, type }, language));

  const terms = new Set(lines.map(({ incoterm }) => incoterm));
  const destination = printedDestination(payload);
  drawFieldGrid(frame, [
    [labels.incoterms, [...terms].join(' / ')],
    [labels.payment, payload.payment],
    [labels.shipment, payload.shipment],
    [labels.marks, payload.marks],
    [labels.loadingPort, payload.loadingPort],
    [destination.kind === 'factory' ? labels.factory : labels.destination, destination.place],
    [labels.origin, payload.countryOfOrigin],
    [labels.leadTime, payload.leadTime],
    [labels.validUntil, payload.validUntil],
  ]);
  if (hasPrices(type)) {
    drawBank(frame);
    section('shippingTerms', payload.shippingTerms);
    section('settlement', payload.settlementInstructions);
  }
  if (type === 'CONTRACT') {
    section('dispute', payload.dispute);
    drawContractSignatures(frame);
  }
  section('freight', freightStatementLines(payload.freightStatement).join('\n'));
  if (hasExchangeRate(type)) drawExchangeRate(frame);
  if (type === 'QUOTATION') drawQuotationDeclaration(frame);
}

function drawBank(frame: PageFrame): void {
  const { bankName, bankAccount, swift, language } = frame.payload;
  const fields: Field[] = filledFields([
    [labels.bankName, bankName],
    [labels.bankAccount, bankAccount],
    [labels.swift, swift],
  ]);
  if (fields.length === 0) return;
  const fieldWidth = (width - 16 * (fields.length - 1)) / fields.length;
  const isQuotation = frame.document.type === 'QUOTATION';
  if (isQuotation && drawFieldRow(frame, fields, { fieldWidth, gap: 16, most: 150 })) return;
  const heading = joinedLabel(
    fields.map(([label]) => label),
    language,
  );
  drawSection(frame, heading, fields.map(([, value]) => value).join('\n'));
}

function drawExchangeRate(frame: PageFrame): void {
  const { setter, payload } = frame;
  const text = documentExchangeText(payload.exchangeRate, payload.language);
  if (!text) return;
  const height = setter.height(text, width, 7.5) + frame.gap(10);
  frame.ensure(height);
  setter.text(text, left, frame.cursor, width, { size: 7.5, color: colors.heading });
  frame.cursor += height;
}
