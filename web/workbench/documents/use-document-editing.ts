import { useMutation } from '@tanstack/react-query';
import { useRef, useState } from 'react';
import {
  type DocumentLine,
  type DocumentPayload,
  normalizeDocument,
} from '../../../shared/documents/document-payload.ts';
import type { DocumentType, TradeDocument } from '../../../shared/documents/document-types.ts';
import { changedLine } from '../../../shared/documents/packing-figures.ts';
import { isSoldAtFactory } from '../../../shared/documents/printed-destination.ts';
import { apiClient } from '../../api/api-client.ts';
import { latestFailure } from '../../api/latest-failure.ts';
import { refreshDocuments } from '../../api/refresh.ts';
import { isRefusedAs } from '../../api/request.ts';
import { refreshAfter, type SavingQuestion, useDocumentSaving } from './use-document-saving.ts';
import { useStoredDocument } from './use-stored-document.ts';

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
type Question = SavingQuestion | { step: 'send'; typedBuyer?: string };

/** The working copy of a document, the stored one that it belongs to, and all that can be done with both. */
export function useDocumentEditing(needs: DocumentEditingNeeds) {
  const { source, type, initial, isConversion, opensHistory } = needs;
  const [payload, setPayload] = useState(initial);
  const [isDirty, setIsDirty] = useState(isConversion);
  const [question, setQuestion] = useState<Question>();
  const [fault, setFault] = useState('');
  const [isHistoryOpen, setIsHistoryOpen] = useState(opensHistory);
  const { stored, storedId, takeOver } = useStoredDocument(source);
  const isNew = isConversion && storedId === source.id;
  const places = useRef<PlacesByKind>(new Map());

  function takeOverWhole(next: TradeDocument) {
    takeOver(next);
    setPayload(next.payload);
    setIsDirty(false);
    setQuestion(undefined);
  }

  const saving = useDocumentSaving({
    source,
    type,
    initial,
    isNew,
    storedId,
    ask: setQuestion,
    onRefilled: setPayload,
    onSaved: takeOverWhole,
    onRevisionUnknown: () => setIsHistoryOpen(true),
  });
  const { save, review, refill, unanswered } = saving;
  const send = useMutation({
    mutationFn: () => apiClient.sendDocument(storedId),
    onSuccess: takeOver,
    onSettled: refreshAfter,
  });
  const copy = useMutation({
    mutationFn: () => apiClient.copyDocument(storedId),
    onSuccess: takeOverWhole,
    onSettled: refreshDocuments,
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
  // What failed before that is over, or was about another document.
  const failure = latestFailure(save, send, copy, cancel, review, refill);
  /** Though its answer was lost, the document says by now that it was done. */
  const done = { sent: send, void: cancel }[stored.status as string];
  const isRunning = actions.some(({ isPending }) => isPending);

  function edit(changes: Partial<DocumentPayload>) {
    setPayload((last) => withPlaces({ ...last, ...changes }, last, places.current));
    setIsDirty(true);
    setQuestion(undefined);
    setFault('');
    for (const action of actions) action.reset();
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
    fault: fault || (failure === done?.error ? '' : failure?.message),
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
      saving.start(edited);
    },
    goOnWithout(checked: DocumentPayload) {
      setQuestion(undefined);
      saving.goOnWithout(checked);
    },
    confirmPrices: saving.confirmPrices,
    retrySave: saving.retry,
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

/** Where the goods are fetched, and where they are brought: each as it was left. */
type PlacesByKind = Map<boolean, Pick<DocumentPayload, 'loadingPort' | 'destination'>>;

/** Goods that their buyer fetches stand at none of the places where they were to be brought, until the term is changed back. */
function withPlaces(next: DocumentPayload, last: DocumentPayload, places: PlacesByKind): DocumentPayload {
  const isFetched = isSoldAtFactory(next.lines);
  if (isFetched === isSoldAtFactory(last.lines)) return next;
  const { loadingPort, destination } = last;
  places.set(!isFetched, { loadingPort, destination });
  return { ...next, ...(places.get(isFetched) ?? (isFetched && { loadingPort: '', destination: '' })) };
}
