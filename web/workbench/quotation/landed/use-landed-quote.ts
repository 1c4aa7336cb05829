import { type Query, skipToken, useQuery } from '@tanstack/react-query';
import { useEffect, useMemo, useState } from 'react';
import type { ReceiptedQuote } from '../../../../shared/pricing/owner-quote.ts';
import type { LandedQuoteRequest } from '../../../../shared/pricing/quote-request.ts';
import type { ProductInput } from '../../../../shared/products/product.ts';
import { apiClient } from '../../../api/api-client.ts';
import { withLaterEvents } from '../../../api/live-events.ts';
import { queries } from '../../../api/query-table.ts';
import { usePolling } from '../../../api/use-polling.ts';

const TYPING_PAUSE_MS = 250;
/** Events tell of all that somebody changes. Nobody tells that a day has passed, with its exchange rate. */
const REST_MS = 10 * 60_000;

interface Asked {
  productId?: string | undefined;
  /** As it stands in a form. */
  product?: ProductInput | undefined;
  /** Absent while something in it is wrong. */
  request?: LandedQuoteRequest | undefined;
  paymentTerms?: string | undefined;
}

/**
 * Has the server price a line once its fields rest, and again as soon as anything has changed that the price rests on.
 */
export function useLandedQuote({ productId, product, request, paymentTerms }: Asked) {
  const key = JSON.stringify({ productId, product, request, paymentTerms });
  const [asked, setAsked] = useState(key);
  useEffect(() => {
    if (asked === key) return;
    const pause = setTimeout(() => setAsked(key), TYPING_PAUSE_MS);
    return () => clearTimeout(pause);
  }, [asked, key]);

  const queryKey = [...queries.landedQuotes.queryKey, asked] as const;
  const read = useMemo(() => readerOf(JSON.parse(asked)), [asked]);
  const refetchInterval = usePolling(REST_MS);
  const { data, error, isFetching, isStale, refetch } = useQuery({
    queryKey,
    // A rate may change while the answer is on its way.
    queryFn: read ? () => withLaterEvents(queryKey, read()) : skipToken,
    retry: false,
    // Once nobody shows it, an answer is forgotten: a price that is opened is worked out anew.
    gcTime: 0,
    // It grows old by what is told, not because the user looked elsewhere for a moment.
    staleTime: Number.POSITIVE_INFINITY,
    refetchInterval,
    refetchOnWindowFocus: afterRest,
  });

  // What is asked only because time has passed mostly brings the same.
  const isWaiting = asked !== key || (isFetching && isStale);
  const isAnswered = data !== undefined && asked === key && !error;
  return {
    /** What the fields say now. */
    asked: key,
    quote: data,
    /** Whether the quote answers what the fields say now, though others may have changed something since. */
    isAnswered,
    isCurrent: isAnswered && !isWaiting,
    isWaiting: isWaiting && request !== undefined,
    error: isWaiting ? null : error,
    retry: () => void refetch(),
  };
}

/** Nobody has asked while the computer slept. */
const afterRest = ({ state }: Pick<Query, 'state'>) =>
  Math.abs(Date.now() - state.dataUpdatedAt) > REST_MS && 'always';

function readerOf({ productId, product, request }: Asked): (() => Promise<ReceiptedQuote>) | undefined {
  if (!request) return undefined;
  if (product) return () => apiClient.landedPreview(product, request, productId);
  return productId ? () => apiClient.landedQuote(productId, request) : undefined;
}
