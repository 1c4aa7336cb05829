import { skipToken, useQuery } from '@tanstack/react-query';
import { useEffect, useMemo, useState } from 'react';
import type { ReceiptedQuote } from '../../../../shared/pricing/owner-quote.ts';
import type { LandedQuoteRequest } from '../../../../shared/pricing/quote-request.ts';
import type { ProductInput } from '../../../../shared/products/product.ts';
import { apiClient } from '../../../api/api-client.ts';
import { queries } from '../../../api/query-table.ts';

const TYPING_PAUSE_MS = 250;

interface Asked {
  productId?: string | undefined;
  /** As it stands in a form. */
  product?: ProductInput | undefined;
  /** Absent while something in it is wrong. */
  request?: LandedQuoteRequest | undefined;
  paymentTerms?: string | undefined;
}

/** Has the server price a line once its fields rest. What it said last stays until it has answered again. */
export function useLandedQuote({ productId, product, request, paymentTerms }: Asked) {
  const key = JSON.stringify({ productId, product, request, paymentTerms });
  const [asked, setAsked] = useState(key);
  useEffect(() => {
    if (asked === key) return;
    const pause = setTimeout(() => setAsked(key), TYPING_PAUSE_MS);
    return () => clearTimeout(pause);
  }, [asked, key]);

  const read = useMemo(() => readerOf(JSON.parse(asked)), [asked]);
  const { data, error, isFetching, refetch } = useQuery({
    queryKey: [...queries.landedQuotes.queryKey, asked],
    queryFn: read,
    retry: false,
    // A price is worked out anew when something it rests on has changed, not because the user looked elsewhere.
    staleTime: Number.POSITIVE_INFINITY,
    refetchOnWindowFocus: false,
  });

  const [last, setLast] = useState<{ productId: string | undefined; quote: ReceiptedQuote }>();
  if (data && data !== last?.quote) setLast({ productId, quote: data });

  const isWaiting = asked !== key || isFetching;
  return {
    quote: data ?? (last?.productId === productId ? last?.quote : undefined),
    /** Whether the quote is the answer to what the fields say now. */
    isCurrent: data !== undefined && !isWaiting && !error,
    isWaiting: isWaiting && request !== undefined,
    error: isWaiting ? null : error,
    retry: () => void refetch(),
  };
}

function readerOf({ productId, product, request }: Asked) {
  if (!request) return skipToken;
  if (product) return () => apiClient.landedPreview(product, request, productId);
  return productId ? () => apiClient.landedQuote(productId, request) : skipToken;
}
