import { useMutation, useQuery } from '@tanstack/react-query';
import { useMemo, useRef, useState } from 'react';
import {
  type DocumentLine,
  type DocumentPayload,
  normalizeDocument,
} from '../../../shared/documents/document-payload.ts';
import type { ConvertedType, DocumentType, TradeDocument } from '../../../shared/documents/document-types.ts';
import { type DocumentIssue, documentMissingInfo } from '../../../shared/documents/missing-information.ts';
import { changedLine } from '../../../shared/documents/packing-figures.ts';
import type { EditConfirmation, PricingReviewSummary } from '../../../shared/documents/pricing-review.ts';
import { isSoldAtFactory } from '../../../shared/documents/printed-destination.ts';
import { apiClient } from '../../api/api-client.ts';
import { queryClient } from '../../api/query-client.ts';
import { queryKeys } from '../../api/query-keys.ts';
import { queries } from '../../api/query-table.ts';
import { refreshDocuments } from '../../api/refresh.ts';
import { isOutcomeUnknown, RepeatableRequest } from '../../api/repeatable-request.ts';
import { isRefusedAs } from '../../api/request.ts';
import { mergeChanges } from '../../editing/merge-changes.ts';

export interface DocumentEditingNeeds {
  /** Stays as it is: a save makes a new document or a new revision. */
  source: TradeDocument;
  /** What the source is converted into, or its own type. */
  type: DocumentType;
  initial: DocumentPayload;
  isConversion: boolean;
  /** Shows the other versions at once. */
  opensHistory: boolean;
}

/** What the user is asked before their last press goes on. */
type Question =
  | { step: 'missing'; edited: DocumentPayload; issues: DocumentIssue[] }
  | { step: 'prices'; edited: DocumentPayload; review: PricingReviewSummary }
  | { step: 'send' };

interface Save {
  edited: DocumentPayload;
  confirmation?: EditConfirmation;
}

/** The working copy of a document, the stored one that it belongs to, and all that can be done with both. */
export function useDocumentEditing(needs: DocumentEditingNeeds) {
  const { source, type, initial, isConversion, opensHistory } = needs;
  const [payload, setPayload] = useState(initial);
  const [isDirty, setIsDirty] = useState(isConversion);
  const [storedId, setStoredId] = useState(source.id);
  const [question, setQuestion] = useState<Question>();
  const [fault, setFault] = useState('');
  /** How often a conversion was saved without an answer. */
  const [unanswered, setUnanswered] = useState(0);
  const [isHistoryOpen, setIsHistoryOpen] = useState(opensHistory);
  const [conversionRequest] = useState(() => new RepeatableRequest());

  // Read again after every write, here or elsewhere: what became of a send shows by itself.
  const {
    data = source,
    error,
    errorUpdatedAt,
  } = useQuery({
    ...queries.document(storedId),
    initialData: source,
    // The list that it was chosen from may be older than what became of it.
    refetchOnMount: 'always',
  });
  const isGone = isRefusedAs(error, 'DOCUMENT_DELETED');
  const stored = useMemo(
    () => (isGone && !data.deletedAt ? { ...data, deletedAt: new Date(errorUpdatedAt).toISOString() } : data),
    [data, isGone, errorUpdatedAt],
  );
  const isNew = isConversion && storedId === source.id;

  function takeOver(next: TradeDocument) {
    queryClient.setQueryData(queryKeys.document(next.id), next);
    setStoredId(next.id);
  }
  function takeOverWhole(next: TradeDocument) {
    takeOver(next);
    setPayload(next.payload);
    setIsDirty(false);
    setQuestion(undefined);
    setUnanswered(0);
  }
  /** Without an answer the user has to see what there is before they may do it again. */
  function refreshAfter(_: unknown, error: Error | null) {
    const refreshed = refreshDocuments();
    return error ? refreshed : undefined;
  }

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
    onSuccess: takeOverWhole,
    onError(error) {
      const isUnknown = isOutcomeUnknown(error);
      if (isNew) setUnanswered((count) => (isUnknown ? count + 1 : 0));
      else if (isUnknown) setIsHistoryOpen(true);
    },
    onSettled: refreshAfter,
  });
  const review = useMutation({
    mutationFn: (edited: DocumentPayload) => apiClient.documentPricingReview(storedId, edited),
    onSuccess(found, edited) {
      if (found.changed || found.paymentReview) setQuestion({ step: 'prices', edited, review: found });
      else save.mutate({ edited });
    },
    // The document may be another by now.
    onError: refreshDocuments,
  });
  /** What the user left alone is as the server fills it in now: a new document may wait for days in its window. */
  const filledFrom = useRef(initial);
  const refill = useMutation({
    mutationFn: (_: { edited: DocumentPayload; next: (current: DocumentPayload) => void }) =>
      apiClient.documentConversion(source.id, type as ConvertedType),
    onSuccess({ payload: latest }, { edited, next }) {
      const current = normalizeDocument(mergeChanges(edited, filledFrom.current, latest).value);
      filledFrom.current = latest;
      setPayload(current);
      next(current);
    },
    onError: refreshDocuments,
  });
  const send = useMutation({
    mutationFn: () => apiClient.sendDocument(storedId),
    onSuccess: takeOver,
    onSettled: refreshAfter,
  });
  const copy = useMutation({
    mutationFn: () => apiClient.copyDocument(storedId),
    onSuccess: takeOverWhole,
    onSettled: refreshAfter,
  });
  const cancel = useMutation({
    mutationFn: () => apiClient.voidDocument(storedId),
    onSuccess(next) {
      takeOver(next);
      setQuestion(undefined);
    },
    onSettled: refreshAfter,
  });
  const verify = useMutation({
    mutationFn: (note: string) => apiClient.verifyDocumentNotSent(storedId, note),
    onSuccess(next) {
      takeOver(next);
      // What it said is settled.
      send.reset();
    },
    onSettled: refreshAfter,
  });
  const actions = [refill, save, review, send, copy, cancel, verify];
  const isRunning = actions.some(({ isPending }) => isPending);

  function edit(changes: Partial<DocumentPayload>) {
    setPayload((last) =>
      withPlaces({ ...last, ...changes }, last, isNew ? filledFrom.current : stored.payload),
    );
    setIsDirty(true);
    setQuestion(undefined);
    setFault('');
    for (const action of actions) action.reset();
  }

  function upToDate(edited: DocumentPayload, next: (current: DocumentPayload) => void) {
    if (isNew) refill.mutate({ edited, next });
    else next(edited);
  }
  function check(complete: DocumentPayload) {
    const issues = documentMissingInfo({ ...complete, type });
    if (issues.length > 0) setQuestion({ step: 'missing', edited: complete, issues });
    else review.mutate(complete);
  }

  /** With the totals that follow from the lines; nothing while a field holds what no document can say. */
  const edited = normalized(payload);

  return {
    payload,
    /** As it would be saved. */
    preview: edited ?? payload,
    stored,
    type,
    isNew,
    isDirty,
    question,
    ask: setQuestion,
    isHistoryOpen,
    setIsHistoryOpen,
    fault: fault || [save, send, copy, cancel, review, refill].find(({ error }) => error)?.error?.message,
    /** Quantities, units and routes are priced in the workbench. */
    isToRecalculate: [save, review].some(({ error }) =>
      isRefusedAs(error, 'QUOTE_RECALCULATE', 'QUOTE_TERM_FEES_REQUIRED'),
    ),
    /** The conversion may have been saved: only the same request tells, and makes no second document. */
    isUnconfirmed: unanswered > 0,
    /** Nothing leads away meanwhile. Who tried a lost save again in vain may go. */
    isBusy: isRunning || unanswered === 1,
    isLocked:
      isRunning ||
      unanswered > 0 ||
      stored.deletedAt !== null ||
      (!isNew && ['void', 'sending'].includes(stored.status)),
    save,
    send,
    copy,
    cancel,
    verify,
    edit,
    editLine(index: number, changes: Partial<DocumentLine>) {
      const changed = (line: DocumentLine, place: number) =>
        place === index ? changedLine(line, changes) : line;
      edit({ lines: payload.lines.map(changed) });
    },
    startSaving() {
      if (!edited) return setFault('请检查数量、金额和日期，所有数值须有效且非负。');
      setFault('');
      upToDate(edited, check);
    },
    confirmPrices(checked: DocumentPayload, confirmation: EditConfirmation) {
      upToDate(checked, (current) => save.mutate({ edited: current, confirmation }));
    },
    goOnWithout(checked: DocumentPayload) {
      setQuestion(undefined);
      upToDate(checked, review.mutate);
    },
    retrySave: () => save.variables && save.mutate(save.variables),
  };
}
export type DocumentEditing = ReturnType<typeof useDocumentEditing>;

function normalized(payload: DocumentPayload): DocumentPayload | undefined {
  try {
    return normalizeDocument(payload);
  } catch {
    return undefined;
  }
}

/** Goods that their buyer fetches stand at none of the places where they were to be brought, until the term is changed back. */
function withPlaces(next: DocumentPayload, last: DocumentPayload, stored: DocumentPayload): DocumentPayload {
  const isFetched = isSoldAtFactory(next.lines);
  if (isFetched === isSoldAtFactory(last.lines)) return next;
  if (isFetched) return { ...next, loadingPort: '', destination: '' };
  const { loadingPort, destination } = stored;
  return { ...next, loadingPort, destination };
}
