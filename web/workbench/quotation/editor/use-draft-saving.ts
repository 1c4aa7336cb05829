import { useMutation } from '@tanstack/react-query';
import { useEffect, useRef, useState } from 'react';
import type { QuotationDraft, QuotationDraftInput } from '../../../../shared/quotation/quotation-draft.ts';
import { refreshQuotationDrafts } from '../../../api/refresh.ts';
import { DraftKeeper, draftFault, quotationDraftFingerprint } from './draft-keeper.ts';
import { readAfterRefusal } from './read-after-refusal.ts';

/** So long after the last key press. */
const REST_MS = 1600;

interface DraftSavingNeeds {
  /** To go on with. */
  draft: QuotationDraft | undefined;
  input: QuotationDraftInput;
  /** Whether anything was entered since the window opened. */
  isTouched: boolean;
  /** Whether that is worth a draft. */
  hasContent: boolean;
  onSaved: (draft: QuotationDraft) => void;
}

/** Saves what is typed once the keys rest, until a save fails: from then on the user decides. */
export function useDraftSaving({ draft, input, isTouched, hasContent, onSaved }: DraftSavingNeeds) {
  const [keeper] = useState(() => new DraftKeeper(draft));
  const save = useMutation({
    mutationFn: (typed: QuotationDraftInput) => keeper.save(typed),
    onError: readAfterRefusal,
    onSuccess(saved) {
      onSaved(saved);
      // A window that closes now leads to the list: its rows must not move under the hand.
      return refreshQuotationDrafts();
    },
  });
  const { isPending, isError } = save;
  const fingerprint = quotationDraftFingerprint(input);
  const isDirty = keeper.stored ? keeper.fingerprint !== fingerprint : isTouched;
  const isUnsaved = isDirty && hasContent;
  const fault = isUnsaved ? draftFault(input) : undefined;

  const latest = useRef({ input, isUnsaved });
  latest.current = { input, isUnsaved };
  const running = useRef<Promise<unknown>>(undefined);

  function saveNow(): Promise<QuotationDraft> {
    const saving = save.mutateAsync(latest.current.input);
    running.current = saving.catch(() => {});
    return saving;
  }

  useEffect(() => {
    if (!isUnsaved || isPending || isError || fault) return;
    const timer = setTimeout(() => void saveNow().catch(() => {}), REST_MS);
    return () => clearTimeout(timer);
  }, [fingerprint, isUnsaved, isPending, isError]);

  return {
    stored: keeper.stored,
    isDirty,
    isUnsaved,
    /** Where something keeps it from being saved. */
    fault,
    isSaving: isPending,
    error: save.error,
    remove: () => keeper.remove(),
    save: () => void saveNow().catch(() => {}),
    /** Also what is typed while it saves. Gives the draft's id, if there is one. */
    async saveAll(): Promise<string | undefined> {
      await running.current;
      let saved: QuotationDraftInput | undefined;
      while (latest.current.isUnsaved && saved !== latest.current.input) {
        saved = latest.current.input;
        if (keeper.fingerprint !== quotationDraftFingerprint(saved)) await saveNow();
      }
      return keeper.stored?.id;
    },
  };
}
export type DraftSaving = ReturnType<typeof useDraftSaving>;
