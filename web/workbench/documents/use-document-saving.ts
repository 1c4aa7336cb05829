import { useMutation } from '@tanstack/react-query';
import { useRef, useState } from 'react';
import { type DocumentPayload, normalizeDocument } from '../../../shared/documents/document-payload.ts';
import type { ConvertedType, DocumentType, TradeDocument } from '../../../shared/documents/document-types.ts';
import { type DocumentIssue, documentMissingInfo } from '../../../shared/documents/missing-information.ts';
import type { EditConfirmation, PricingReviewSummary } from '../../../shared/documents/pricing-review.ts';
import { apiClient } from '../../api/api-client.ts';
import { refreshDocuments } from '../../api/refresh.ts';
import { isOutcomeUnknown, RepeatableRequest } from '../../api/repeatable-request.ts';
import { mergeChanges } from '../../editing/merge-changes.ts';

/** What the user is asked before a save goes on. */
export type SavingQuestion =
  | { step: 'missing'; edited: DocumentPayload; issues: DocumentIssue[] }
  | { step: 'prices'; edited: DocumentPayload; review: PricingReviewSummary };

interface DocumentSavingNeeds {
  source: TradeDocument;
  type: DocumentType;
  /** What the server filled a new document with. */
  initial: DocumentPayload;
  /** Nothing is stored of a conversion yet. */
  isNew: boolean;
  storedId: string;
  ask: (question: SavingQuestion) => void;
  /** The server fills in something else by now. */
  onRefilled: (current: DocumentPayload) => void;
  onSaved: (document: TradeDocument) => void;
  /** It may be among the other versions. */
  onRevisionUnknown: () => void;
}

interface Save {
  edited: DocumentPayload;
  confirmation?: EditConfirmation;
}

/** Without an answer the user has to see what there is before they may do it again. */
export function refreshAfter(_: unknown, error: Error | null) {
  const refreshed = refreshDocuments();
  return error ? refreshed : undefined;
}

/**
 * From the press of the button to a stored document: a new one is filled in anew, what is missing is told, prices that have
 * changed are answered for, and only then it is saved.
 */
export function useDocumentSaving(needs: DocumentSavingNeeds) {
  const { source, type, initial, isNew, storedId, ask, onRefilled, onSaved, onRevisionUnknown } = needs;
  /** How often a conversion was saved without an answer. */
  const [unanswered, setUnanswered] = useState(0);
  const [conversionRequest] = useState(() => new RepeatableRequest());
  /** What the user left alone is as the server fills it in now: a new document may wait for days in its window. */
  const filledFrom = useRef(initial);

  const refill = useMutation({
    mutationFn: (_: { edited: DocumentPayload; next: (current: DocumentPayload) => void }) =>
      apiClient.documentConversion(source.id, type as ConvertedType),
    onSuccess({ payload: latest }, { edited, next }) {
      const current = normalizeDocument(mergeChanges(edited, filledFrom.current, latest).value);
      filledFrom.current = latest;
      onRefilled(current);
      next(current);
    },
    onError: refreshDocuments,
  });
  const review = useMutation({
    mutationFn: (edited: DocumentPayload) => apiClient.documentPricingReview(storedId, edited),
    onSuccess(found, edited) {
      if (found.changed || found.paymentReview) ask({ step: 'prices', edited, review: found });
      else save.mutate({ edited });
    },
    // The document may be another by now.
    onError: refreshDocuments,
  });
  const save = useMutation({
    mutationFn: ({ edited, confirmation }: Save) =>
      isNew
        ? apiClient.convertDocument(
            source.id,
            type as ConvertedType,
            edited,
            confirmation,
            conversionRequest.idFor([edited, confirmation]),
          )
        : apiClient.reviseDocument(storedId, edited, confirmation),
    onSuccess(saved) {
      setUnanswered(0);
      onSaved(saved);
    },
    onError(error) {
      const isUnknown = isOutcomeUnknown(error);
      if (isNew) setUnanswered((count) => (isUnknown ? count + 1 : 0));
      else if (isUnknown) onRevisionUnknown();
    },
    // A window that closes now leads to the list: nobody may go on there with the version that this one replaces.
    onSettled: refreshDocuments,
  });

  function upToDate(edited: DocumentPayload, next: (current: DocumentPayload) => void) {
    if (isNew) refill.mutate({ edited, next });
    else next(edited);
  }

  return {
    refill,
    review,
    save,
    unanswered,
    start(edited: DocumentPayload) {
      upToDate(edited, (complete) => {
        const issues = documentMissingInfo({ ...complete, type });
        if (issues.length > 0) ask({ step: 'missing', edited: complete, issues });
        else review.mutate(complete);
      });
    },
    goOnWithout(checked: DocumentPayload) {
      upToDate(checked, review.mutate);
    },
    confirmPrices(checked: DocumentPayload, confirmation: EditConfirmation) {
      upToDate(checked, (current) => save.mutate({ edited: current, confirmation }));
    },
    retry: () => save.variables && save.mutate(save.variables),
  };
}
