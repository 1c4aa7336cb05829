import { useMutation } from '@tanstack/react-query';
import { useEffect, useState } from 'react';
import type { DocumentParty } from '../../../../shared/documents/document-payload.ts';
import type { TradeDocument } from '../../../../shared/documents/document-types.ts';
import type { QuotationRequest } from '../../../../shared/quotation/quotation-request.ts';
import { refreshDocuments, refreshQuotationDrafts } from '../../../api/refresh.ts';
import { offerOf, quotationMaker } from './create-once.ts';
import { type ConfirmedPrices, creationRequest, missingInformation } from './creation-request.ts';
import { readAfterRefusal } from './read-after-refusal.ts';
import type { Deal, Known, Work } from './working-state.ts';

interface QuotationCreationNeeds {
  work: Work;
  deal: Deal;
  known: Known;
  /** As the quotation will name them; nothing while that is read. */
  buyer: DocumentParty | undefined;
  prices: ConfirmedPrices;
  /** The draft stays, to go on from when the customer answers. */
  saveDraft: () => Promise<string | undefined>;
  onCreated: (document: TradeDocument) => void;
}

/** From confirmed prices to a quotation, with the questions in between. */
export function useQuotationCreation({ saveDraft, onCreated, ...typed }: QuotationCreationNeeds) {
  const { work, deal, known, buyer, prices } = typed;
  const [asked, setAsked] = useState<'missing' | 'floor'>();
  const [makeOnce] = useState(quotationMaker);
  const create = useMutation({
    async mutationFn(request: QuotationRequest) {
      const draftId = await saveDraft().catch(() => undefined);
      return makeOnce(request, draftId);
    },
    onError: readAfterRefusal,
    // Also after a failure: without an answer the quotation may be there all the same.
    onSettled: () => Promise.all([refreshDocuments(), refreshQuotationDrafts()]),
  });
  const request = creationRequest(work, deal, prices);
  const isBelowFloor = work.lines.some(({ productId }) => prices.get(productId)?.belowFloor);
  const { data: created, variables: refused } = create;
  const next = request && (isBelowFloor ? withFloorConfirmed(request) : request);
  const isCorrected = next && refused && offerOf(next) !== offerOf(refused);

  // Once this window has nothing left to lose, which would keep the user from going on to the document.
  useEffect(() => {
    if (created) onCreated(created);
  }, [created]);

  function make(belowFloorConfirmed: boolean) {
    if (!request) return setAsked(undefined);
    // The question keeps the focus until the buttons below can be pressed again: an impatient second press does nothing.
    const onError = () => setAsked(undefined);
    create.mutate(belowFloorConfirmed ? withFloorConfirmed(request) : request, { onError });
  }
  const askForFloor = () => (isBelowFloor ? setAsked('floor') : make(false));

  return {
    isReady: request !== undefined,
    isBelowFloor,
    /** Also once it is made: the window is about to close. */
    isPending: create.isPending || create.isSuccess,
    isDone: create.isSuccess,
    /** Nobody has refused what was corrected since. */
    error: isCorrected ? null : create.error,
    /** What the customer will miss, once the user wanted to go on. */
    missing:
      asked === 'missing' && request ? missingInformation(work, deal, { ...known, buyer }, prices) : [],
    isAskedForFloor: asked === 'floor',
    start() {
      if (missingInformation(work, deal, { ...known, buyer }, prices).length > 0) setAsked('missing');
      else askForFloor();
    },
    goOn: askForFloor,
    make,
    back: () => setAsked(undefined),
  };
}
export type QuotationCreation = ReturnType<typeof useQuotationCreation>;

function withFloorConfirmed(request: QuotationRequest): QuotationRequest {
  const lines = request.lines.map((line) => ({
    ...line,
    confirmation: { ...line.confirmation, belowFloorConfirmed: true },
  }));
  return { ...request, lines };
}
