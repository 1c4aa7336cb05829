import { useState } from 'react';
import { same } from './merge-changes.ts';
import {
  acknowledgeSaved,
  type DraftSubmission,
  editDraft,
  forgetSubmission,
  isUnsaved,
  rebaseDraft,
  startDraft,
  submissionOf,
  takeStored,
} from './record-draft.ts';

/**
 * The user's draft of a record beside what the server holds. `stored` is the record as it was last read: what changes
 * there shows in the fields that the user left alone, and nothing that was typed is lost.
 */
export function useRecordDraft<Fields extends object>(stored: Fields) {
  const [draft, setDraft] = useState(() => startDraft(stored));
  const [taken, setTaken] = useState(stored);
  if (stored !== taken && !same(stored, taken)) {
    setTaken(stored);
    setDraft((last) => takeStored(last, stored));
  }
  return {
    data: draft.data,
    dirty: isUnsaved(draft),
    setData: (next: Fields | ((data: Fields) => Fields)) =>
      setDraft((last) => editDraft(last, typeof next === 'function' ? next(last.data) : next)),
    /** What to save now; afterwards it is acknowledged or rejected. */
    submission(): DraftSubmission<Fields> {
      const pending = submissionOf(draft);
      setDraft((last) => ({ ...last, pending }));
      return pending;
    },
    acknowledge: (saved: Fields, submission: DraftSubmission<Fields>) =>
      setDraft((last) => acknowledgeSaved(last, saved, submission)),
    reject: (submission: DraftSubmission<Fields>) => setDraft((last) => forgetSubmission(last, submission)),
    /** Forgets what was typed. */
    giveUp: () => setDraft(startDraft(stored)),
    rebase: (current: Fields) => setDraft((last) => rebaseDraft(last, current)),
  };
}
