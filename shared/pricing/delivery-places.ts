import type { Incoterm } from './incoterm-fees.ts';

export const deliveryNames = {
  factory: '工厂交货',
  domestic: '国内地址',
  originPort: '起运港',
  destinationPort: '目的港',
  door: '客户门',
};
export type DeliveryPlace = keyof typeof deliveryNames;
export const deliveryPlaces = Object.keys(deliveryNames) as [DeliveryPlace, ...DeliveryPlace[]];

/** The terms that a place allows, the usual one first. */
const placeTerms: Record<DeliveryPlace, [Incoterm, ...Incoterm[]]> = {
  factory: ['EXW'],
  domestic: ['FCA'],
  originPort: ['FOB', 'FAS', 'FCA'],
  destinationPort: ['CIF', 'CFR', 'CPT', 'CIP'],
  door: ['DDP', 'DAP', 'DPU'],
};

/** What a place can be sold on. */
export const deliveryTerms = (place: DeliveryPlace) => placeTerms[place];

export function termForDelivery(place: DeliveryPlace, requested: Incoterm): Incoterm {
  const allowed = placeTerms[place];
  return allowed.includes(requested) ? requested : allowed[0];
}

/** An address inside the seller's country follows from no term: the user has to choose it. */
export function deliveryForTerm(term: Incoterm): DeliveryPlace {
  if (term === 'FCA') return 'originPort';
  return deliveryPlaces.find((place) => placeTerms[place].includes(term)) ?? 'door';
}

/** Where a request delivers and on which term: what it leaves out follows from the other. */
export function deliveryOf(request: { deliveryPlace?: DeliveryPlace; incoterm: Incoterm }) {
  const deliveryPlace = request.deliveryPlace ?? deliveryForTerm(request.incoterm);
  return { deliveryPlace, incoterm: termForDelivery(deliveryPlace, request.incoterm) };
}
