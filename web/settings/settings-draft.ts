// A section of the settings while somebody edits it, and while it may change elsewhere: by another window, or by the
// answer to a save. Counters, not times, tell who changed a field last.
import { mergeChanges, same } from './merge-changes.ts';

type Counts<Section> = { readonly [Field in keyof Section]?: number };

interface SettingsDraft<Section> {
  /** As the form shows it. */
  readonly data: Section;
  /** The server's section on which it rests. */
  readonly baseline: Section;
  /** How often the user changed each field, and how often the server did. */
  readonly edits: Counts<Section>;
  readonly remote: Counts<Section>;
  readonly pending: SettingsDraftSubmission<Section> | undefined;
}

/** What is being saved, and what it was made of. */
export interface SettingsDraftSubmission<Section> {
  readonly value: Section;
  /** What the user believed to be stored: a server that knows better can refuse. */
  readonly expected: Section;
  readonly submitted: Section;
  readonly writeKeys: readonly (keyof Section)[];
  readonly edits: Counts<Section>;
  readonly remote: Counts<Section>;
}

export function startDraft<Section>(stored: Section): SettingsDraft<Section> {
  return { data: stored, baseline: stored, edits: {}, remote: {}, pending: undefined };
}

/** The server's section changed: only fields that nobody is editing follow. */
export function takeStored<Section extends object>(
  draft: SettingsDraft<Section>,
  stored: Section,
): SettingsDraft<Section> {
  const { data, baseline, edits, pending } = draft;
  const followed = fieldsOf(stored).filter((field) => {
    const isEdited = !same(data[field], baseline[field]);
    const isEditedSince = pending?.writeKeys.includes(field) && edits[field] !== pending.edits[field];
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
export function rebaseDraft<Section extends object>(
  draft: SettingsDraft<Section>,
  stored: Section,
): SettingsDraft<Section> {
  return { ...draft, data: mergeChanges(draft.data, draft.baseline, stored).value, baseline: stored };
}

export function editDraft<Section extends object>(
  draft: SettingsDraft<Section>,
  next: Section,
): SettingsDraft<Section> {
  const changed = fieldsOf(next).filter((field) => !same(next[field], draft.data[field]));
  return { ...draft, data: next, edits: counted(draft.edits, changed) };
}

/** `prepared` is the checked form of the data. With `force` fields are written that nobody changed, too. */
export function submissionOf<Section extends object>(
  { data, baseline, edits, remote }: SettingsDraft<Section>,
  prepared: Section,
  force: boolean,
): SettingsDraftSubmission<Section> {
  const changed = fieldsOf(data).filter((field) => !same(data[field], baseline[field]));
  const value = { ...baseline, ...pick(prepared, changed) };
  const writeKeys = fieldsOf(value).filter((field) => force || !same(value[field], baseline[field]));
  return { value, expected: baseline, submitted: data, writeKeys, edits, remote };
}

/** The server saved the submission, and answered with its section. */
export function acknowledgeSaved<Section extends object>(
  draft: SettingsDraft<Section>,
  saved: Section,
  submission: SettingsDraftSubmission<Section>,
): SettingsDraft<Section> {
  const settled = submission.writeKeys.filter((field) => draft.remote[field] === submission.remote[field]);
  const [typed, submitted, stored] = [draft.data, submission.submitted, saved].map((section) =>
    pick(section, settled),
  );
  return {
    ...forgetSubmission(draft, submission),
    baseline: { ...draft.baseline, ...stored },
    // What was typed since then is typed into what was saved, with what others had added to it.
    data: { ...draft.data, ...mergeChanges(typed, submitted, stored).value },
  };
}

export function forgetSubmission<Section>(
  draft: SettingsDraft<Section>,
  submission: SettingsDraftSubmission<Section>,
): SettingsDraft<Section> {
  return draft.pending === submission ? { ...draft, pending: undefined } : draft;
}

export function isUnsaved<Section extends object>({
  data,
  baseline,
  edits,
  pending,
}: SettingsDraft<Section>): boolean {
  return (
    !same(data, baseline) ||
    Boolean(
      pending?.writeKeys.some(
        (field) => edits[field] !== pending.edits[field] && !same(data[field], pending.submitted[field]),
      ),
    )
  );
}

const fieldsOf = Object.keys as <Section extends object>(section: Section) => (keyof Section)[];

function pick<Section>(section: Section, fields: readonly (keyof Section)[]): Partial<Section> {
  return Object.fromEntries(fields.map((field) => [field, section[field]])) as Partial<Section>;
}

function counted<Section>(counts: Counts<Section>, fields: readonly (keyof Section)[]): Counts<Section> {
  const next = fields.map((field) => [field, (counts[field] ?? 0) + 1]);
  return { ...counts, ...Object.fromEntries(next) };
}
