import type { ReactNode } from 'react';
import type { LegCoverage } from '../../../../shared/pricing/owner-quote.ts';

/** What the closed fold of a leg says: the amount alone would hide an expired rate, which the customer is told of. */
export function LegSummary({ leg, children }: { leg: LegCoverage | undefined; children: ReactNode }) {
  return (
    <>
      {leg?.expiredOn && <span className="text-attention">运价已于 {leg.expiredOn} 过期 · </span>}
      {children}
    </>
  );
}
