import { mayNameAddress } from '../pricing/delivery-places.ts';
import { portKey } from '../pricing/lane-rates.ts';
import type { DocumentLine, DocumentPayload } from './document-payload.ts';

/** Whether the buyer fetches the goods, so that the place of delivery is where they stand. */
export function isSoldAtFactory(lines: readonly Pick<DocumentLine, 'incoterm'>[]): boolean {
  return lines.every(({ incoterm }) => incoterm === 'EXW');
}

/** The place of delivery as a document prints it, and what it is. */
export function printedDestination({
  lines,
  loadingPort,
  destination,
}: Pick<DocumentPayload, 'lines' | 'loadingPort' | 'destination'>): {
  kind: 'factory' | 'address' | 'port';
  place: string;
} {
  if (isSoldAtFactory(lines)) return { kind: 'factory', place: destination };
  // What is delivered at the port of loading goes no further, and that port stands there already.
  const place = portKey(destination) === portKey(loadingPort) ? '' : destination;
  return { kind: lines.every(({ incoterm }) => mayNameAddress(incoterm)) ? 'address' : 'port', place };
}
