import { type MutationKey, useMutation } from '@tanstack/react-query';
import { useRef, useState } from 'react';
import { isOutcomeUnknown } from '../api/repeatable-request.ts';
import { ChangedElsewhere, type Merged, overLatest, same } from './merge-changes.ts';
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

interface RecordFormNeeds<Typed extends object, Fields extends Typed, Stored> {
  /** The record as it was last read. */
  stored: Stored;
  /** What of it the form shows and writes. */
  fieldsOf: (stored: Stored) => Typed;
  /** The record as it is now: another window may have changed it. */
  read: () => Promise<Stored>;
  /**
   * `latest` is what was read right before, `changes` nothing but what the user changed. Without an answer the record is
   * taken to be as it was written.
   */
  save: (
    whole: Merged<Fields>,
    latest: Stored,
    changes: Merged<Partial<Fields>>,
  ) => Promise<Stored | undefined>;
  /** Has all that shows the record show this one. */
  show?: (stored: Stored) => void;
  /** Also after a refusal: reads again what else rests on the record. */
  refresh?: () => Promise<void>;
  /** Once that was read, unless the form was closed meanwhile: another may stand in its place. */
  onSaved?: (() => void) | undefined;
  /** By which others see that it saves. */
  mutationKey?: MutationKey;
}

/**
 * A form that edits a record: it saves what was typed, and nothing else. Fields that nobody touched follow what is read,
 * and where two windows changed the same one, the second is told before it saves again.
 */
export function useRecordForm<Fields extends Typed, Stored, Typed extends object = Fields>({
  stored,
  fieldsOf,
  read,
  save,
  show = () => {},
  onSaved,
  refresh = async () => {},
  mutationKey = [],
}: RecordFormNeeds<Typed, Fields, Stored>) {
  const known = fieldsOf(stored);
  const [draft, setDraft] = useState(() => startDraft(known));
  const [taken, setTaken] = useState(known);
  if (!same(known, taken)) {
    setTaken(known);
    setDraft((last) => takeStored(last, known));
  }
  const [submittedAt, setSubmittedAt] = useState(0);
  /** What was written without an answer: where it stands by now, no other window has changed it. */
  const unanswered = useRef<Partial<Typed>>({});

  const saving = useMutation({
    mutationKey,
    async mutationFn({ fields, submission }: { fields: Fields; submission: DraftSubmission<Typed> }) {
      const latest = await read();
      const current = fieldsOf(latest);
      const own = Object.entries(unanswered.current).filter(([field, value]) =>
        same(value, current[field as keyof Typed]),
      );
      const expected = { ...submission.expected, ...Object.fromEntries(own) };
      try {
        const { whole, changes } = overLatest<Typed>(fields, expected, current);
        unanswered.current = changes;
        const saved = await save(whole as Merged<Fields>, latest, changes as Merged<Partial<Fields>>);
        unanswered.current = {};
        return { saved, fields: saved ? fieldsOf(saved) : whole };
      } catch (error) {
        if (!isOutcomeUnknown(error)) unanswered.current = {};
        if (error instanceof ChangedElsewhere) {
          show(latest);
          // Who saves again after that was told of the change, and means it.
          setDraft((last) => rebaseDraft(last, current));
        }
        throw error;
      }
    },
    onSuccess({ saved, fields }, { submission }) {
      setDraft((last) => acknowledgeSaved(last, fields, submission));
      if (saved) show(saved);
    },
    onError: (_, { submission }) => setDraft((last) => forgetSubmission(last, submission)),
    onSettled: refresh,
  });
  const busy = saving.isPending;
  const telling = { onSuccess: () => onSaved?.() };

  function submissionWith(fields: Fields) {
    const submission = submissionOf(draft);
    setSubmittedAt(Date.now());
    setDraft((last) => ({ ...last, pending: submission }));
    return { fields, submission };
  }

  return {
    data: draft.data,
    dirty: isUnsaved(draft),
    busy,
    isSaved: saving.isSuccess,
    error: saving.error,
    /** Stays when its answer is forgotten, so that what was done before that is not taken for the latest. */
    submittedAt,
    edit(changes: Partial<Typed>) {
      if (!busy) saving.reset();
      setDraft((last) => editDraft(last, { ...last.data, ...changes }));
    },
    /** Saves the fields as they were checked. */
    submit(fields: Fields) {
      if (!busy) saving.mutate(submissionWith(fields), telling);
    },
    /** The same as one step of several. */
    submitted: (fields: Fields) => saving.mutateAsync(submissionWith(fields), telling),
    /** Forgets what was typed, and how its saving went. */
    giveUp() {
      setDraft(startDraft(known));
      saving.reset();
    },
  };
}
