import { formatGrouped } from '../rounding.ts';
import { inCustomerUnits } from './customer-units.ts';
import type { DocumentLine } from './document-payload.ts';
import { hasPrices, type TradeDocument } from './document-types.ts';
import { formatAmount, formatUnitPrice } from './price-format.ts';

const MOST_LINES = 3;

/** The text that goes into the chat with the file of a document. */
export function documentSummary({
  type,
  number,
  payload,
}: Pick<TradeDocument, 'type' | 'number' | 'payload'>): string {
  const { lines, currency, total, totalCartons, totalCbm, validUntil, freightStatement } =
    inCustomerUnits(payload);
  const isPackingList = !hasPrices(type);
  const terms = ({ cartons, incoterm, unitPrice, unit }: DocumentLine) =>
    isPackingList ? `${cartons} CTNS` : `${incoterm} ${formatUnitPrice(unitPrice)} ${currency}/${unit}`;
  const goods = lines
    .slice(0, MOST_LINES)
    .map(
      (line) =>
        `${line.model} ${line.name} · ${formatGrouped(line.quantity, 0)} ${line.unit} · ${terms(line)}`,
    );
  const others = lines.length > MOST_LINES ? `等 ${lines.length} 项 · ` : '';
  const totals = isPackingList
    ? `TOTAL ${totalCartons} CTNS · ${totalCbm} CBM`
    : `TOTAL ${formatAmount(total, currency)} ${currency} · VALID ${validUntil}`;
  const freight = isPackingList ? [] : freightStatement.split(/\r?\n/).filter((line) => line.trim());
  return [...goods, others + totals, ...freight, `${number}.pdf`].join('\n');
}
