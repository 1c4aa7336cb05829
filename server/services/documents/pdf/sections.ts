import { type Label, labels } from './labels.ts';
import { bottom, colors, columnWidth, left, type PageFrame, secondColumn, width } from './page-frame.ts';

// Headings with their texts: parties, fields side by side, and clauses that may go on over pages.

const headingStyle = { isBold: true, color: colors.heading } as const;

const isFilled = (text: string) => text.trim() !== '';

export const filledLines = (texts: readonly string[]): string => texts.filter(isFilled).join('\n');

export function drawParties(frame: PageFrame): void {
  const { setter, payload } = frame;
  const { seller, buyer, buyerReference } = payload;
  const reference = buyerReference && `${frame.label(labels.buyerReference)} ${buyerReference}`;
  const sellerText = filledLines([seller.name, seller.address, seller.contact]);
  const buyerText = filledLines([buyer.name, buyer.address, buyer.contact, reference]);

  const partyWidth = buyerText ? columnWidth : width;
  const parties = [
    { heading: labels.seller, x: left, text: sellerText || frame.label(labels.unnamedSeller) },
    ...(buyerText ? [{ heading: labels.buyer, x: secondColumn, text: buyerText }] : []),
  ].map(({ text, ...party }) => ({ ...party, lines: setter.lines(text, partyWidth) }));

  const count = Math.max(...parties.map(({ lines }) => lines.length));
  for (let start = 0; start < count; ) {
    if (start > 0) frame.startPage();
    frame.ensure(70);
    const taken = linesThatFit(frame, count - start, 18);
    for (const { heading, x, lines } of parties) {
      setter.text(frame.label(heading), x, frame.cursor, partyWidth, { ...headingStyle, size: 9 });
      setter.draw(lines.slice(start, start + taken), x, frame.cursor + 18, partyWidth);
    }
    frame.cursor += 18 + Math.max(taken, 2) * frame.leading + frame.gap(16);
    start += taken;
  }
}

/** Below the cursor, after what else stands above them. At least one, or a text would never end. */
const linesThatFit = (frame: PageFrame, linesLeft: number, above: number) =>
  Math.min(linesLeft, Math.max(1, Math.floor((bottom - frame.cursor - above) / frame.leading)));

/** A clause of so many lines is never torn apart: it may be where money goes to. */
const SHORT_CLAUSE = 5;

/** A clause across the page. Nothing is drawn for an empty one. */
export function drawSection(frame: PageFrame, heading: string, text: string): void {
  if (!isFilled(text)) return;
  const { setter, leading } = frame;
  const headingHeight = leading + frame.gap(4.25);
  const above = headingHeight + frame.gap(12);
  const lines = setter.lines(text, width);
  const least = lines.length <= SHORT_CLAUSE ? lines.length : 1;
  for (let start = 0; start < lines.length; ) {
    if (start > 0) frame.startPage();
    frame.ensure(least * leading + above);
    const taken = linesThatFit(frame, lines.length - start, above);
    const continued = start > 0 ? `${heading} (CONT.)` : heading;
    setter.text(continued, left, frame.cursor, width, headingStyle);
    frame.cursor += headingHeight;
    setter.draw(lines.slice(start, start + taken), left, frame.cursor, width);
    frame.cursor += taken * leading + frame.gap(frame.document.type === 'QUOTATION' ? 8 : 12);
    start += taken;
  }
}

export type Field = readonly [heading: Label, value: string];

export const filledFields = (fields: readonly Field[]): Field[] =>
  fields.filter(([, value]) => isFilled(value));

/** Two fields in a row; what would fill a third of the page becomes a section instead. */
export function drawFieldGrid(frame: PageFrame, fields: readonly Field[]): void {
  const filled = filledFields(fields);
  for (let index = 0; index < filled.length; index += 2) {
    const pair = filled.slice(index, index + 2);
    const isDrawn = drawFieldRow(frame, pair, { fieldWidth: columnWidth, gap: 24, mostValue: 250 });
    if (isDrawn) continue;
    for (const [heading, value] of pair) drawSection(frame, frame.label(heading), value);
  }
}

interface RowShape {
  fieldWidth: number;
  gap: number;
  mostValue?: number;
  /** Of heading and value together. */
  most?: number;
}

/** Fields side by side, all on one page. Draws nothing and says so when they are too high for that. */
export function drawFieldRow(
  frame: PageFrame,
  fields: readonly Field[],
  { fieldWidth, gap, mostValue = Number.POSITIVE_INFINITY, most = Number.POSITIVE_INFINITY }: RowShape,
): boolean {
  const { setter } = frame;
  const cells = fields.map(([heading, value], index) => ({
    heading: setter.lines(frame.label(heading), fieldWidth),
    value: setter.lines(value, fieldWidth),
    x: left + index * (fieldWidth + gap),
  }));
  const heightOf = (part: 'heading' | 'value') =>
    Math.max(...cells.map((cell) => cell[part].length)) * frame.leading;
  const [headingHeight, valueHeight] = [heightOf('heading'), heightOf('value')];
  if (valueHeight > mostValue || headingHeight + valueHeight > most) return false;

  const height = headingHeight + valueHeight + frame.gap(10);
  frame.ensure(height);
  for (const { heading, value, x } of cells) {
    setter.draw(heading, x, frame.cursor, fieldWidth, headingStyle);
    setter.draw(value, x, frame.cursor + headingHeight + frame.gap(4), fieldWidth);
  }
  frame.cursor += height;
  return true;
}
