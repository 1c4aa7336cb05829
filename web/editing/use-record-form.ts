import { type MutationKey, useMutation } from '@tanstack/react-query';
import { ChangedElsewhere, type Merged, overLatest } from './merge-changes.ts';
import type { DraftSubmission } from './record-draft.ts';
import { useRecordDraft } from './use-record-draft.ts';

interface RecordFormNeeds<Typed extends object, Fields extends Typed, Stored> {
  /** The record as it was last read. */
  stored: Stored;
  /** What of it the form shows and writes. */
  fieldsOf: (stored: Stored) => Typed;
  /** The record as it is now: another window may have changed it. */
  read: () => Promise<Stored>;
  /** `latest` is what was read right before, `changes` nothing but what the user changed. */
  save: (whole: Merged<Fields>, latest: Stored, changes: Merged<Partial<Fields>>) => Promise<Stored>;
  /** Has all that shows the record show this one. */
  show?: (stored: Stored) => void;
  onSaved?: (() => unknown) | undefined;
  /** Also after a refusal: reads again what else rests on the record. */
  refresh?: () => Promise<void>;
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
  const draft = useRecordDraft<Typed>(fieldsOf(stored));

  const saving = useMutation({
    mutationKey,
    async mutationFn({ fields, submission }: { fields: Fields; submission: DraftSubmission<Typed> }) {
      const latest = await read();
      const known = fieldsOf(latest);
      try {
        const { whole, changes } = overLatest<Typed>(fields, submission.expected, known);
        return await save(whole as Merged<Fields>, latest, changes as Merged<Partial<Fields>>);
      } catch (error) {
        if (error instanceof ChangedElsewhere) {
          show(latest);
          // Who saves again after that was told of the change, and means it.
          draft.rebase(known);
        }
        throw error;
      }
    },
    async onSuccess(saved, { submission }) {
      draft.acknowledge(fieldsOf(saved), submission);
      show(saved);
      await onSaved?.();
    },
    onError: (_, { submission }) => draft.reject(submission),
    onSettled: refresh,
  });
  const busy = saving.isPending;

  return {
    data: draft.data,
    dirty: draft.dirty,
    busy,
    isSaved: saving.isSuccess,
    error: saving.error,
    edit(changes: Partial<Typed>) {
      if (!busy) saving.reset();
      draft.setData((typed) => ({ ...typed, ...changes }));
    },
    /** Saves the fields as they were checked. */
    submit(fields: Fields) {
      if (!busy) saving.mutate({ fields, submission: draft.submission(fields, true) });
    },
    /** Forgets what was typed, and how its saving went. */
    giveUp() {
      draft.giveUp();
      saving.reset();
    },
  };
}
