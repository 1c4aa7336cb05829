import type { Incoterm } from '../pricing/incoterm-fees.ts';
import { portKey } from '../pricing/lane-rates.ts';
import type { DocumentPayload } from './document-payload.ts';

/** Terms that name an address. */
const toAddress: Incoterm[] = ['FCA', 'DAP', 'DPU', 'DDP'];

/** The place of delivery as a document prints it, and what it is. */
export function printedDestination({
  lines,
  loadingPort,
  destination,
}: Pick<DocumentPayload, 'lines' | 'loadingPort' | 'destination'>): {
  kind: 'factory' | 'address' | 'port';
  place: string;
} {
  const areAll = (terms: Incoterm[]) => lines.every(({ incoterm }) => terms.includes(incoterm));
  if (areAll(['EXW'])) return { kind: 'factory', place: destination };
  // What is delivered at the port of loading goes no further, and that port stands there already.
  const place = portKey(destination) === portKey(loadingPort) ? '' : destination;
  return { kind: areAll(toAddress) ? 'address' : 'port', place };
}
