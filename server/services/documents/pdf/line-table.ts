import type { DocumentLine } from '../../../../shared/documents/document-payload.ts';
import { hasPrices } from '../../../../shared/documents/document-types.ts';
import { formatAmount, formatUnitPrice } from '../../../../shared/documents/price-format.ts';
import { formatGrouped } from '../../../../shared/rounding.ts';
import { columnLabel, type Label, labels } from './labels.ts';
import { bottom, colors, left, mm, type PageFrame, width } from './page-frame.ts';
import type { Pictures } from './pictures.ts';
import { filledLines } from './sections.ts';
import type { TextLine } from './text-setter.ts';

const MOST_LINES_ON_PAGE = 12;
const PICTURE_SIZE = mm(12);
/** What a description with a picture beside it moves to the right. */
const PICTURE_SPACE = PICTURE_SIZE + 6;
const HEADER_SIZE = 9;
/** Above the text of a cell, and below. */
const CELL_PADDING = 7;

interface ColumnText {
  heading: Label;
  cell: (line: DocumentLine, index: number) => string;
  /** Without one, the column takes what the others leave. */
  width?: number;
  inset?: number;
  isRight?: boolean;
}

interface Column extends Required<ColumnText> {
  x: number;
  /** Where pictures stand. */
  isDescription: boolean;
}

interface Cell {
  column: Column;
  /** Of the text, past the insets and the picture. */
  x: number;
  width: number;
  lines: TextLine[];
}

export function drawLineTable(frame: PageFrame, pictures: Pictures): void {
  const { setter, payload, leading } = frame;
  const padding = 2 * frame.gap(CELL_PADDING);
  const columns = columnsOf(frame);
  const header = columns.map((column) => {
    const { x, inset } = column;
    const inner = column.width - 2 * inset;
    const lines = setter.lines(columnLabel(column.heading, payload.language), inner, HEADER_SIZE);
    return { column, x: x + inset, width: inner, lines };
  });
  const headerHeight = linesOf(header) * setter.lineStep(HEADER_SIZE) + padding;

  const drawHeader = () => {
    frame.ensure(headerHeight + 32);
    frame.band(headerHeight);
    for (const cell of header) drawCell(frame, cell, { size: HEADER_SIZE, isBold: true });
    frame.cursor += headerHeight;
  };
  const startTablePage = () => {
    frame.startPage();
    drawHeader();
  };

  for (const [index, line] of payload.lines.entries()) {
    const picture = pictures.get(line.mainImage);
    const cells = columns.map((column): Cell => {
      const indent = column.isDescription && picture ? PICTURE_SPACE : 0;
      const inner = column.width - 2 * column.inset - indent;
      const lines = setter.lines(column.cell(line, index), inner);
      return { column, x: column.x + column.inset + indent, width: inner, lines };
    });
    const count = linesOf(cells);
    const least = picture ? PICTURE_SIZE + padding : frame.gap(32);
    const fullHeight = Math.max(least, count * leading + padding);
    const fitsPage = fullHeight <= bottom - frame.headerBottom - headerHeight;

    if (index === 0) {
      frame.ensure(headerHeight + (fitsPage ? fullHeight : 32));
      drawHeader();
    }
    if (fitsPage && frame.cursor + fullHeight > bottom) startTablePage();

    for (let start = 0; start < count; ) {
      const leastPiece = start === 0 ? least : frame.gap(32);
      const isFull = frame.tableLines >= MOST_LINES_ON_PAGE || frame.cursor + leastPiece > bottom;
      if (start > 0 || isFull) startTablePage();
      const fitting = Math.floor((bottom - frame.cursor - padding) / leading);
      const taken = Math.min(count - start, Math.max(1, fitting));
      for (const cell of cells) {
        // Further pieces have no picture beside them.
        const x = start === 0 ? cell.x : cell.column.x + cell.column.inset;
        drawCell(frame, { ...cell, x, lines: cell.lines.slice(start, start + taken) });
      }
      if (start === 0 && picture) {
        const description = columns.find(({ isDescription }) => isDescription);
        const x = description ? description.x + description.inset : left;
        frame.writer.image(picture, x, frame.cursor + padding / 2, {
          fit: [PICTURE_SIZE, PICTURE_SIZE],
          align: 'center',
          valign: 'center',
        });
      }
      frame.cursor += Math.max(leastPiece, taken * leading + padding);
      frame.rule(colors.rule);
      start += taken;
    }
    frame.tableLines += 1;
  }
}

const linesOf = (cells: readonly Cell[]) => Math.max(...cells.map(({ lines }) => lines.length));

function drawCell(frame: PageFrame, cell: Cell, style: { size?: number; isBold?: boolean } = {}): void {
  const align = cell.column.isRight ? 'right' : 'left';
  frame.setter.draw(cell.lines, cell.x, frame.cursor + frame.gap(CELL_PADDING), cell.width, {
    ...style,
    align,
  });
}

/** From left to right, with what no line has left out. */
function columnsOf(frame: PageFrame): Column[] {
  const { document, payload } = frame;
  const texts = hasPrices(document.type) ? priceColumns(frame) : packingColumns(frame);
  const hasHsCode = payload.lines.some(({ lineLevelHsCode }) => lineLevelHsCode.trim());
  const shown = texts.filter(({ heading }) => heading !== labels.hsCode || hasHsCode);
  const taken = shown.reduce((sum, column) => sum + (column.width ?? 0), 0);
  let x = left;
  return shown.map((text) => {
    const column = { inset: 3, isRight: false, ...text, width: text.width ?? width - taken, x };
    x += column.width;
    return { ...column, isDescription: text.width === undefined };
  });
}

const numberColumn: ColumnText = {
  heading: labels.lineNumber,
  width: 24,
  cell: (_, index) => String(index + 1),
};
const hsCodeColumn: ColumnText = {
  heading: labels.hsCode,
  width: mm(18),
  inset: 1,
  cell: ({ lineLevelHsCode }) => lineLevelHsCode,
};

const hasModel = ({ payload }: PageFrame) => payload.lines.some(({ model }) => model.trim());

/** So wide that none of the texts is torn, as long as the description keeps its room. */
function widthFor(frame: PageFrame, texts: (line: DocumentLine) => string[], least: number, most: number) {
  return Math.min(most, frame.setter.measured(frame.payload.lines.flatMap(texts), least));
}

function priceColumns(frame: PageFrame): ColumnText[] {
  const { currency } = frame.payload;
  const worded = (heading: Label, least: number, most: number, cell: (line: DocumentLine) => string) => ({
    heading,
    cell,
    width: widthFor(frame, (line) => cell(line).split(/\s/), least, most),
  });
  const figure = (heading: Label, least: number, cell: (line: DocumentLine) => string) => ({
    heading,
    cell,
    isRight: true,
    width: widthFor(frame, (line) => [cell(line)], least, Number.POSITIVE_INFINITY),
  });
  return [
    numberColumn,
    ...(hasModel(frame) ? [worded(labels.model, 48, 80, ({ model }) => model)] : []),
    { heading: labels.description, cell: (line) => filledLines([line.name, line.specifications]) },
    hsCodeColumn,
    figure(labels.quantity, 34, ({ quantity }) => formatGrouped(quantity, 0)),
    { ...worded(labels.unit, 29, 44, ({ unit }) => unit), isRight: true },
    figure(labels.unitPrice, 72, ({ unitPrice }) => `${currency} ${formatUnitPrice(unitPrice)}`),
    figure(labels.amount, 78, ({ subtotal }) => `${currency} ${formatAmount(subtotal, currency)}`),
  ];
}

function packingColumns(frame: PageFrame): ColumnText[] {
  const figures = (heading: Label, least: number, texts: (line: DocumentLine) => string[]) => ({
    heading,
    cell: (line: DocumentLine) => texts(line).join('\n'),
    isRight: true,
    width: widthFor(frame, texts, least, 120),
  });
  const labelled = (heading: Label, value: number, decimals: number) =>
    `${frame.label(heading)} ${formatGrouped(value, decimals)}`;
  return [
    numberColumn,
    {
      heading: hasModel(frame) ? labels.modelAndDescription : labels.description,
      cell: (line) => filledLines([line.model, line.name, line.specifications, line.cartonSize]),
    },
    hsCodeColumn,
    figures(labels.packing, 70, ({ quantity, cartonQty, cartons }) => [
      labelled(labels.quantity, quantity, 0),
      labelled(labels.perCarton, cartonQty, 0),
      labelled(labels.cartons, cartons, 0),
    ]),
    // Goods weigh something: a weight of 0 is one that nobody has filled in, and no customs office takes it.
    figures(labels.weight, 75, ({ netWeight, grossWeight }) => [
      ...(netWeight > 0 ? [labelled(labels.netWeight, netWeight, 2)] : []),
      ...(grossWeight > 0 ? [labelled(labels.grossWeight, grossWeight, 2)] : []),
    ]),
    figures(labels.volume, 90, ({ cbm, totalCbm }) => [
      labelled(labels.cartonVolume, cbm, 3),
      labelled(labels.totalVolume, totalCbm, 3),
    ]),
  ];
}
