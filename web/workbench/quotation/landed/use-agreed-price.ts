import { useLayoutEffect, useState } from 'react';

interface Agreement {
  /** All that the user answers for, as a text. Absent while there is nothing to answer for. */
  offer: string | undefined;
  /** Whether nothing is missing. */
  isWhole: boolean;
}

/** What the user has said yes to. As soon as the offer is another one, that no longer counts. */
export function useAgreedPrice({ offer, isWhole }: Agreement) {
  /** Null once it was withdrawn. */
  const [agreed, setAgreed] = useState<string | null>();
  const isAgreed = offer !== undefined && agreed === offer;
  useLayoutEffect(() => {
    // For good: the same price typed again is another decision.
    if (!isAgreed) setAgreed((last) => last && null);
  }, [isAgreed]);
  return {
    isConfirmed: isAgreed && isWhole,
    wasConfirmed: agreed !== undefined,
    agree: () => setAgreed(offer),
  };
}
