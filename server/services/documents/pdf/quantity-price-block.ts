import type { DocumentLine } from '../../../../shared/documents/document-payload.ts';
import { formatUnitPrice } from '../../../../shared/documents/price-format.ts';
import {
  type QuantityPriceRow,
  quantityPriceExplanation,
  quotedQuantityPrices,
} from '../../../../shared/documents/quantity-prices.ts';
import { formatGrouped } from '../../../../shared/rounding.ts';
import { labels } from './labels.ts';
import { colors, left, type PageFrame, width } from './page-frame.ts';
import type { TextStyle } from './text-setter.ts';

const INSET = 8;
const columns = [
  { heading: labels.quantity, x: left, width: width * 0.36, align: 'left' },
  { heading: labels.unitPrice, x: left + width * 0.36, width: width * 0.36, align: 'right' },
  { heading: labels.saving, x: left + width * 0.72, width: width * 0.28, align: 'right' },
] as const;

/** What a line costs at other quantities. It stands whole on one page. */
export function drawQuantityPrices(frame: PageFrame, line: DocumentLine): void {
  const { setter, payload } = frame;
  const { quantity, unit, unitPrice } = line;
  const { rows, explainDifference } = quotedQuantityPrices(line.quantityPrices, quantity, unitPrice);
  if (rows.length === 0) return;

  const title = `${frame.label(labels.quantityPricing)} · ${line.model || line.name}`;
  const titleHeight = setter.height(title, width, 10) + 8;
  const note = explainDifference
    ? quantityPriceExplanation(quantity, unit, unitPrice, payload.currency, payload.language)
    : '';
  const noteHeight = note ? setter.height(note, width, 8) + 9 : 0;
  const header = {
    texts: columns.map(({ heading }) => frame.label(heading)),
    least: 27,
    style: { size: 9, isBold: true },
  };
  const body = rows.map((row) => ({
    texts: cellTexts(frame, row, unit),
    least: 26,
    saves: (row.savingPercent ?? 0) > 0,
  }));
  const heightOf = ({ texts, least, style }: { texts: string[]; least: number; style?: TextStyle }) =>
    Math.max(
      least,
      14 + Math.max(...texts.map((text, index) => setter.height(text, innerWidth(index), style?.size))),
    );
  const tableHeight = [header, ...body].reduce((sum, row) => sum + heightOf(row), 0);
  frame.ensure(titleHeight + noteHeight + tableHeight);

  setter.text(title, left, frame.cursor, width, { size: 10, isBold: true, color: colors.title });
  frame.cursor += titleHeight;
  if (note) setter.text(note, left, frame.cursor, width, { size: 8, color: colors.heading });
  frame.cursor += noteHeight;
  frame.band(heightOf(header));
  drawCells(frame, header.texts, () => header.style);
  frame.cursor += heightOf(header);
  for (const row of body) {
    drawCells(frame, row.texts, (index) => (index === 2 && row.saves ? { color: colors.saving } : {}));
    frame.cursor += heightOf(row);
    frame.rule(colors.rule);
  }
  frame.cursor += 15;
}

const innerWidth = (index: number) => (columns[index]?.width ?? 0) - 2 * INSET;

function cellTexts({ payload }: PageFrame, row: QuantityPriceRow, unit: string): string[] {
  const { minQty, unitPrice, savingPercent, thisOrder } = row;
  const mark = payload.language === 'zh' ? '本单' : 'this order';
  return [
    `${formatGrouped(minQty, 0)}+ ${unit}${thisOrder ? ` · ${mark}` : ''}`,
    `${payload.currency} ${formatUnitPrice(unitPrice)}`,
    savingPercent === null
      ? '—'
      : `${formatGrouped(savingPercent, Number.isInteger(savingPercent) ? 0 : 2)}%`,
  ];
}

function drawCells(frame: PageFrame, texts: string[], styleOf: (index: number) => TextStyle): void {
  for (const [index, { x, align }] of columns.entries()) {
    const style = { ...styleOf(index), align };
    frame.setter.text(texts[index] ?? '', x + INSET, frame.cursor + 7, innerWidth(index), style);
  }
}
