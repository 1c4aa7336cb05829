import { type Incoterm, incoterms } from './incoterm-fees.ts';

export const deliveryNames = {
  factory: '工厂交货',
  domestic: '国内地址',
  originPort: '起运港',
  destinationPort: '目的港',
  door: '客户门',
};
export type DeliveryPlace = keyof typeof deliveryNames;
export const deliveryPlaces = Object.keys(deliveryNames) as [DeliveryPlace, ...DeliveryPlace[]];

/**
 * Where a term delivers. An address inside the seller's country follows from no term: the user has to choose it, so it
 * stands second.
 */
const termPlaces: Record<Incoterm, [DeliveryPlace, ...DeliveryPlace[]]> = {
  EXW: ['factory'],
  FCA: ['originPort', 'domestic'],
  FAS: ['originPort'],
  FOB: ['originPort'],
  CFR: ['destinationPort'],
  CIF: ['destinationPort'],
  CPT: ['destinationPort'],
  CIP: ['destinationPort'],
  DAP: ['door'],
  DPU: ['door'],
  DDP: ['door'],
};

const usualTerms: Record<DeliveryPlace, Incoterm> = {
  factory: 'EXW',
  domestic: 'FCA',
  originPort: 'FOB',
  destinationPort: 'CIF',
  door: 'DDP',
};

const allows = (place: DeliveryPlace, term: Incoterm) => termPlaces[term].includes(place);

/** What a place can be sold on, the usual term first. */
export function deliveryTerms(place: DeliveryPlace): Incoterm[] {
  return [...new Set([usualTerms[place], ...incoterms.filter((term) => allows(place, term))])];
}

export function termForDelivery(place: DeliveryPlace, requested: Incoterm): Incoterm {
  return allows(place, requested) ? requested : usualTerms[place];
}

export const deliveryForTerm = (term: Incoterm): DeliveryPlace => termPlaces[term][0];

/** Whether what the term names can be an address, not a port. */
export const mayNameAddress = (term: Incoterm) => allows('door', term) || allows('domestic', term);

/** Where a request delivers and on which term: what it leaves out follows from the other. */
export function deliveryOf(request: { deliveryPlace?: DeliveryPlace; incoterm: Incoterm }) {
  const deliveryPlace = request.deliveryPlace ?? deliveryForTerm(request.incoterm);
  return { deliveryPlace, incoterm: termForDelivery(deliveryPlace, request.incoterm) };
}
