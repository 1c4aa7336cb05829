import type { LegCoverage, OwnerQuote } from './owner-quote.ts';

type Leg = Pick<LegCoverage, 'required' | 'included'>;
export interface PricedCosts extends Pick<OwnerQuote, 'missingCosts'> {
  freight: { coverage: { inland: Leg; ocean: Leg } };
}

/** Also the ways that are not paid for yet: a price without them looks complete. */
export function missingCostsOf({ missingCosts, freight }: PricedCosts): OwnerQuote['missingCosts'] {
  const { inland, ocean } = freight.coverage;
  const isOpen = (leg: Leg) => leg.required && !leg.included;
  const legs = [
    ...(isOpen(inland) ? [{ key: 'inland', label: '内陆运费' }] : []),
    ...(isOpen(ocean) ? [{ key: 'freightCost', label: '国际运输费用' }] : []),
  ];
  return [...missingCosts, ...legs.filter(({ key }) => !missingCosts.some((cost) => cost.key === key))];
}
