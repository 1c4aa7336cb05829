import type { Incoterm } from '../pricing/incoterm-fees.ts';
import { portKey } from '../pricing/lane-rates.ts';
import type { DocumentLine, DocumentPayload } from './document-payload.ts';

/** Terms that name an address. */
const toAddress: Incoterm[] = ['FCA', 'DAP', 'DPU', 'DDP'];

type Terms = readonly Pick<DocumentLine, 'incoterm'>[];
const areAll = (lines: Terms, terms: Incoterm[]) => lines.every(({ incoterm }) => terms.includes(incoterm));

/** Whether the buyer fetches the goods, so that the place of delivery is where they stand. */
export const isSoldAtFactory = (lines: Terms): boolean => areAll(lines, ['EXW']);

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
  return { kind: areAll(lines, toAddress) ? 'address' : 'port', place };
}
