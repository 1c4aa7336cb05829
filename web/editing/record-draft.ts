// A record while somebody edits it, and while it may change elsewhere: by another window, or by the
// answer to a save. Counters, not times, tell who changed a field last.
import { mergeChanges, same } from './merge-changes.ts';

type Counts<Fields> = { readonly [Field in keyof Fields]?: number };

interface RecordDraft<Fields> {
  /** As the form shows it. */
  readonly data: Fields;
  /** What the server holds, on which it rests. */
  readonly baseline: Fields;
  /** How often the user changed each field, and how often the server did. */
  readonly edits: Counts<Fields>;
  readonly remote: Counts<Fields>;
  readonly pending: DraftSubmission<Fields> | undefined;
}

/** What is being saved, and what it was made of. */
export interface DraftSubmission<Fields> {
  /** What the user believed to be stored. */
  readonly expected: Fields;
  readonly submitted: Fields;
  readonly edits: Counts<Fields>;
  readonly remote: Counts<Fields>;
}

export function startDraft<Fields>(stored: Fields): RecordDraft<Fields> {
  return { data: stored, baseline: stored, edits: {}, remote: {}, pending: undefined };
}

/** The server's record changed: only fields that nobody is editing follow. */
export function takeStored<Fields extends object>(
  draft: RecordDraft<Fields>,
  stored: Fields,
): RecordDraft<Fields> {
  const { data, baseline, edits, pending } = draft;
  const followed = fieldsOf(stored).filter((field) => {
    const isEdited = !same(data[field], baseline[field]);
    const isEditedSince = pending && edits[field] !== pending.edits[field];
    return !isEdited && !isEditedSince && !same(baseline[field], stored[field]);
  });
  if (followed.length === 0) return draft;
  const taken = pick(stored, followed);
  return {
    ...draft,
    data: { ...data, ...taken },
    baseline: { ...baseline, ...taken },
    remote: counted(draft.remote, followed),
  };
}

/** The user was told that the server holds something else by now: what they typed rests on that from here on. */
export function rebaseDraft<Fields extends object>(
  draft: RecordDraft<Fields>,
  stored: Fields,
): RecordDraft<Fields> {
  return { ...draft, data: mergeChanges(draft.data, draft.baseline, stored).value, baseline: stored };
}

export function editDraft<Fields extends object>(
  draft: RecordDraft<Fields>,
  next: Fields,
): RecordDraft<Fields> {
  const changed = fieldsOf(next).filter((field) => !same(next[field], draft.data[field]));
  return { ...draft, data: next, edits: counted(draft.edits, changed) };
}

export function submissionOf<Fields>({
  data,
  baseline,
  edits,
  remote,
}: RecordDraft<Fields>): DraftSubmission<Fields> {
  return { expected: baseline, submitted: data, edits, remote };
}

/** The server saved the submission, and answered with the record. */
export function acknowledgeSaved<Fields extends object>(
  draft: RecordDraft<Fields>,
  saved: Fields,
  submission: DraftSubmission<Fields>,
): RecordDraft<Fields> {
  const settled = fieldsOf(saved).filter((field) => draft.remote[field] === submission.remote[field]);
  const [typed, submitted, stored] = [draft.data, submission.submitted, saved].map((fields) =>
    pick(fields, settled),
  );
  return {
    ...forgetSubmission(draft, submission),
    baseline: { ...draft.baseline, ...stored },
    // What was typed since then is typed into what was saved, with what others had added to it.
    data: { ...draft.data, ...mergeChanges(typed, submitted, stored).value },
  };
}

export function forgetSubmission<Fields>(
  draft: RecordDraft<Fields>,
  submission: DraftSubmission<Fields>,
): RecordDraft<Fields> {
  return draft.pending === submission ? { ...draft, pending: undefined } : draft;
}

export function isUnsaved<Fields extends object>({
  data,
  baseline,
  edits,
  pending,
}: RecordDraft<Fields>): boolean {
  return (
    !same(data, baseline) ||
    Boolean(
      pending &&
        fieldsOf(data).some(
          (field) => edits[field] !== pending.edits[field] && !same(data[field], pending.submitted[field]),
        ),
    )
  );
}

const fieldsOf = Object.keys as <Fields extends object>(record: Fields) => (keyof Fields)[];

function pick<Fields>(record: Fields, fields: readonly (keyof Fields)[]): Partial<Fields> {
  return Object.fromEntries(fields.map((field) => [field, record[field]])) as Partial<Fields>;
}

function counted<Fields>(counts: Counts<Fields>, fields: readonly (keyof Fields)[]): Counts<Fields> {
  const next = fields.map((field) => [field, (counts[field] ?? 0) + 1]);
  return { ...counts, ...Object.fromEntries(next) };
}
