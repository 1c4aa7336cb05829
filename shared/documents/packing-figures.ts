import { packingForQuantity } from '../pricing/packing.ts';
import { roundFixed } from '../rounding.ts';
import type { DocumentLine } from './document-payload.ts';

/**
 * A line with changes, and what follows from them for its cartons, by what the line itself says of one: the product may
 * have changed since. A weight or volume that was typed stays until something that it rests on changes.
 */
export function changedLine(line: DocumentLine, changes: Partial<DocumentLine>): DocumentLine {
  const next = { ...line, ...changes };
  const has = (...fields: (keyof DocumentLine)[]) => fields.some((field) => field in changes);
  const isPackedAnew = has('quantity', 'cartonQty');
  if (isPackedAnew) next.cartons = packingForQuantity(next, next.quantity).cartons ?? 0;
  if (isPackedAnew || has('cartons', 'cartonWeight')) {
    next.grossWeight = roundFixed(next.cartons * next.cartonWeight, 4);
  }
  if (isPackedAnew || has('cartons', 'cbm')) next.totalCbm = roundFixed(next.cartons * next.cbm, 4);
  return next;
}
