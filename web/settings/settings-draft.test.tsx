import { expect, test } from 'vitest';
import {
  acknowledgeSaved,
  editDraft,
  forgetSubmission,
  isUnsaved,
  rebaseDraft,
  startDraft,
  submissionOf,
  takeStored,
} from './settings-draft.ts';

const stored = { company: 'A', markets: ['北美'] };
const start = startDraft(stored);

/** Begins to save the draft as it is. */
function save(draft: typeof start, force = false) {
  const submission = submissionOf(draft, draft.data, force);
  return { submission, saving: { ...draft, pending: submission } };
}

test('a change elsewhere shows in the fields that nobody edits, and the next save tells what was expected', () => {
  const typed = editDraft(start, { ...stored, company: 'B' });
  const draft = takeStored(typed, { company: 'C', markets: ['欧洲'] });
  expect(draft.data).toEqual({ company: 'B', markets: ['欧洲'] });
  expect(save(draft).submission).toMatchObject({
    value: { company: 'B', markets: ['欧洲'] },
    expected: { company: 'A', markets: ['欧洲'] },
    writeKeys: ['company'],
  });
  expect(isUnsaved(editDraft(draft, { ...draft.data, company: 'A' }))).toBe(false);

  // Refused for that, and saved again.
  const rebased = rebaseDraft(draft, { company: 'C', markets: ['南美'] });
  expect(save(rebased).submission).toMatchObject({
    value: { company: 'B', markets: ['南美'] },
    expected: { company: 'C' },
    writeKeys: ['company'],
  });
});

test('what is typed during a save stays, and stays unsaved', () => {
  const { submission, saving } = save(editDraft(start, { ...stored, company: 'B' }));
  const typed = editDraft(saving, { ...saving.data, company: 'BC' });
  const draft = acknowledgeSaved(typed, { ...stored, company: 'B' }, submission);
  expect(draft).toMatchObject({ data: { company: 'BC' }, baseline: { company: 'B' }, pending: undefined });
  expect(isUnsaved(draft)).toBe(true);
  expect(isUnsaved(acknowledgeSaved(saving, { ...stored, company: 'B' }, submission))).toBe(false);
});

test('what the server changed during a save is newer than its answer', () => {
  const { submission, saving } = save(start, true);
  expect(submission.writeKeys).toEqual(['company', 'markets']);
  const draft = acknowledgeSaved(takeStored(saving, { ...stored, company: 'C' }), stored, submission);
  expect(draft.data).toEqual({ company: 'C', markets: ['北美'] });
  expect(isUnsaved(draft)).toBe(false);
});

test('typed back to the old value during a save, a field is unsaved; a failed save loses nothing', () => {
  const { submission, saving } = save(editDraft(start, { ...stored, company: 'B' }));
  const back = editDraft(saving, stored);
  expect(isUnsaved(back)).toBe(true);
  const failed = forgetSubmission(saving, submission);
  expect(failed).toMatchObject({ data: { company: 'B' }, pending: undefined });
  expect(isUnsaved(failed)).toBe(true);
  expect(save(start).submission.writeKeys).toEqual([]);
});
