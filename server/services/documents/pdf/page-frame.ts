import type PDFKit from 'pdfkit';
import type { DocumentPayload } from '../../../../shared/documents/document-payload.ts';
import type { TradeDocument } from '../../../../shared/documents/document-types.ts';
import { isExpiredQuotation } from '../../../../shared/documents/validity.ts';
import { footnotes, type Label, label, labels, titles } from './labels.ts';
import type { TextSetter } from './text-setter.ts';

/** In points, from the upper left corner of an A4 page. */
export const mm = (millimetres: number) => (millimetres * 72) / 25.4;
const PAGE_WIDTH = 595.28;
const PAGE_HEIGHT = 841.89;
const TOP = mm(18);
export const left = mm(15);
export const width = PAGE_WIDTH - 2 * left;
export const right = left + width;
const footerTop = PAGE_HEIGHT - TOP - 30;
/** No content reaches below. */
export const bottom = footerTop - 10;
/** Two columns side by side. */
export const columnWidth = (width - 24) / 2;
export const secondColumn = left + columnWidth + 24;

export const colors = {
  ink: '#11243A',
  title: '#112D50',
  heading: '#5A6B7C',
  rule: '#DDE3EA',
  band: '#F0F3F6',
  expired: '#DC2626',
  stamp: '#93A1AF',
  saving: '#16705B',
};

export type PrintedDocument = Pick<TradeDocument, 'type' | 'number' | 'status' | 'createdAt' | 'payload'>;

/** The pages of one document. Blocks draw at `cursor` and move it down; before that each claims its height. */
export class PageFrame {
  readonly writer: PDFKit.PDFDocument;
  readonly setter: TextSetter;
  readonly document: PrintedDocument;
  readonly payload: DocumentPayload;
  cursor = 0;
  /** Where the content of each page begins. */
  headerBottom = 0;
  /** Lines of the table that end on this page. */
  tableLines = 0;
  /** From one line of ordinary text to the next. */
  readonly leading: number;
  readonly #air: number;

  /** `air` is what is left of the space between blocks, 1 for all of it. */
  constructor(writer: PDFKit.PDFDocument, setter: TextSetter, document: PrintedDocument, air: number) {
    this.writer = writer;
    this.setter = setter;
    this.document = document;
    this.payload = document.payload;
    this.leading = setter.lineStep();
    this.#air = air;
    this.startPage();
  }

  label(words: Label): string {
    return label(words, this.payload.language);
  }

  /** Space that may shrink to save a page. */
  gap(points: number): number {
    return points * this.#air;
  }

  get pageCount(): number {
    return this.writer.bufferedPageRange().count;
  }

  /** How much of this page is used, of 1. */
  get filledShare(): number {
    return (this.cursor - this.headerBottom) / (bottom - this.headerBottom);
  }

  /** Starts a page when the space left is lower. */
  ensure(height: number): void {
    if (this.cursor + height > bottom) this.startPage();
  }

  startPage(): void {
    const { setter, document, payload } = this;
    this.writer.addPage();
    this.tableLines = 0;
    this.cursor = TOP;
    const seller = payload.seller.name || 'SELLER';
    const sellerWidth = width - 230;
    const size = setter.lines(seller, sellerWidth, 16).length > 1 ? 12 : 16;
    const sellerHeight = setter.text(seller, left, this.cursor, sellerWidth, { size });
    const title = this.label(titles[document.type]);
    const titleHeight = setter.text(title, right - 210, this.cursor + 1, 210, {
      size: 14,
      align: 'right',
      isBold: true,
      color: colors.title,
    });
    this.cursor += Math.max(36, sellerHeight + 12, titleHeight + 12);
    if (isExpiredQuotation(document)) this.#drawExpired();

    this.rule(colors.title);
    this.cursor += 12;
    const number = `${this.label(labels.documentNumber)}  ${document.number}`;
    setter.text(number, left, this.cursor, width - 170, { size: 9 });
    const date = `${this.label(labels.date)}  ${payload.issueDate}`;
    setter.text(date, right - 165, this.cursor, 165, { size: 9, align: 'right' });
    this.cursor += 23;
    this.headerBottom = this.cursor;
  }

  #drawExpired(): void {
    this.cursor += 28;
    this.writer
      .lineWidth(0.7)
      .strokeColor(colors.expired)
      .roundedRect(left, this.cursor - 26, width, 22, 3)
      .stroke();
    this.setter.text(this.label(labels.expired), left + 6, this.cursor - 23, width - 12, {
      size: 8,
      isBold: true,
      color: colors.expired,
    });
  }

  /** Across the page at the cursor, or where and as long as told. */
  rule(color: string, y = this.cursor, from = left, to = right): void {
    this.writer.lineWidth(0.5).strokeColor(color).moveTo(from, y).lineTo(to, y).stroke();
  }

  band(height: number): void {
    this.writer.rect(left, this.cursor, width, height).fill(colors.band);
  }

  /** For a stamp or a company's chop. */
  dashedFrame(x: number, y: number, frameWidth: number, height: number): void {
    this.writer
      .lineWidth(0.5)
      .strokeColor(colors.stamp)
      .dash(3, { space: 3 })
      .rect(x, y, frameWidth, height)
      .stroke()
      .undash();
  }

  /** What can only be drawn once the number of pages is known. */
  finish(): void {
    const count = this.pageCount;
    for (let page = 0; page < count; page += 1) {
      this.writer.switchToPage(page);
      this.#drawFooter(page + 1, count);
      if (this.document.status === 'void') this.#drawVoid();
    }
  }

  #drawFooter(page: number, count: number): void {
    const { type, number } = this.document;
    const { language } = this.payload;
    this.rule(colors.rule, footerTop);
    const note = `${type} · ${language.toUpperCase()} · ${footnotes[language]}`;
    this.setter.text(note, left, footerTop + 5, width - 170, { size: 6.5, color: colors.heading });
    const style = { size: 7, align: 'right', color: colors.heading } as const;
    this.setter.text(number, right - 160, footerTop + 5, 160, style);
    this.setter.text(`Page ${page} of ${count}`, right - 160, footerTop + 17, 160, style);
  }

  #drawVoid(): void {
    this.writer
      .save()
      .rotate(-25, { origin: [300, 420] })
      .fillOpacity(0.18);
    this.setter.text('VOID', 160, 385, 300, { size: 52 });
    this.writer.restore();
  }
}
