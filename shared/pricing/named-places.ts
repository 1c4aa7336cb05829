import { cutText } from '../text.ts';
import { deliveryOf } from './delivery-places.ts';
import { portKey } from './lane-rates.ts';
import type { LandedQuoteRequest } from './quote-request.ts';

// Which port and which place a quotation names: those that its prices were worked out for.

type RouteRequest = Pick<LandedQuoteRequest, 'deliveryPlace' | 'incoterm' | 'freight' | 'ocean'>;

interface GivenPlaces {
  /** As the user named them for this quotation. */
  loadingPort?: string | undefined;
  destination?: string | undefined;
}

/** The owner's usual port stands in a quotation only where nothing tells of another one. */
export function loadingPortOf(
  requests: readonly RouteRequest[],
  { loadingPort, destination }: GivenPlaces,
  usualPort = '',
): string {
  // Goods that are handed over at the factory, or at another address at home, name that place and no port.
  const toPort = requests.filter((request) => !isInland(request));
  const lanes = distinctPlaces(toPort.map(({ ocean }) => ocean?.originPort));
  const atPort = toPort.find((request) => deliveryOf(request).deliveryPlace === 'originPort');
  const place = atPort && (destination || atPort.freight?.destination);
  const found = lanes.join(' / ') || loadingPort || place || (toPort.length > 0 ? usualPort : '');
  return cutText(found, 200);
}

function isInland(request: RouteRequest): boolean {
  const { deliveryPlace } = deliveryOf(request);
  return deliveryPlace === 'factory' || deliveryPlace === 'domestic';
}

/** The port that all lanes lead to, if there is one. */
export function destinationPortOf(requests: readonly RouteRequest[]): string | undefined {
  const ports = distinctPlaces(requests.map(({ ocean }) => ocean?.destinationPort));
  return ports.length === 1 ? ports[0] : undefined;
}

/** Each place once, as it was written first. */
function distinctPlaces(places: readonly (string | undefined)[]): string[] {
  const known = new Map<string, string>();
  for (const place of places) {
    const key = portKey(place ?? '');
    if (place && key && !known.has(key)) known.set(key, place.trim());
  }
  return [...known.values()];
}
