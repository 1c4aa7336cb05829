import { useState } from 'react';
import {
  acknowledgeSaved,
  editDraft,
  forgetSubmission,
  isUnsaved,
  rebaseDraft,
  type SettingsDraftSubmission,
  startDraft,
  submissionOf,
  takeStored,
} from './settings-draft.ts';

/**
 * The user's draft of a settings section beside what the server holds. `stored` is the section as it was last read:
 * what changes there shows in the fields that the user left alone, and nothing that was typed is lost.
 */
export function useSettingsDraft<Section extends object>(stored: Section) {
  const [draft, setDraft] = useState(() => startDraft(stored));
  const [taken, setTaken] = useState(stored);
  if (stored !== taken) {
    setTaken(stored);
    setDraft((last) => takeStored(last, stored));
  }
  return {
    data: draft.data,
    dirty: isUnsaved(draft),
    setData: (next: Section | ((data: Section) => Section)) =>
      setDraft((last) => editDraft(last, typeof next === 'function' ? next(last.data) : next)),
    /** What to save now; afterwards it is acknowledged or rejected. */
    submission(prepared: Section, force = false): SettingsDraftSubmission<Section> {
      const pending = submissionOf(draft, prepared, force);
      setDraft((last) => ({ ...last, pending }));
      return pending;
    },
    acknowledge: (saved: Section, submission: SettingsDraftSubmission<Section>) =>
      setDraft((last) => acknowledgeSaved(last, saved, submission)),
    reject: (submission: SettingsDraftSubmission<Section>) =>
      setDraft((last) => forgetSubmission(last, submission)),
    /** Forgets what was typed. */
    giveUp: () => setDraft(startDraft(stored)),
    rebase: (current: Section) => setDraft((last) => rebaseDraft(last, current)),
  };
}
