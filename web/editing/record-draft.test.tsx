/*
 * Checks how a draft holds its own while the stored record changes under it, before, during and
 * after a save. What is typed must survive, untouched fields must follow the store, and a save
 * must say which values it expected to find. Below that, a table tries the merge itself with two
 * windows, and the last test is as much for the type checker as for the run. The tests share one
 * `start`, so no draft function may alter the draft it is given.
 */
import { expect, test } from 'vitest';
import type { contactAliasSchema } from '../../shared/contacts/contact-inputs.ts';
import { type InputOf, withJson } from '../api/request.ts';
import { changeLatest, type Merged, mergeChanges, overLatest } from './merge-changes.ts';
import {
  acknowledgeSaved,
  editDraft,
  forgetSubmission,
  isUnsaved,
  rebaseDraft,
  startDraft,
  submissionOf,
  takeStored,
} from './record-draft.ts';

/**
 * One text and one list, since the two merge differently: a text as a whole, a list line by line.
 */
const stored = { company: 'A', markets: ['北美'] };
const start = startDraft(stored);

/** Begins to save the draft as it is. */
function save(draft: typeof start) {
  const submission = submissionOf(draft);
  // Nothing is sent. The draft is only marked as being saved, and the test later settles it with
  // the same submission, as a success or as a failure.
  return { submission, saving: { ...draft, pending: submission } };
}

test('a change elsewhere shows in the fields that nobody edits, and the next save tells what was expected', () => {
  const typed = editDraft(start, { ...stored, company: 'B' });
  const draft = takeStored(typed, { company: 'C', markets: ['欧洲'] });
  expect(draft.data).toEqual({ company: 'B', markets: ['欧洲'] });
  // Company is still expected to be A although C has arrived. Only so can the save notice that
  // someone else changed the field being edited.
  expect(save(draft).submission).toMatchObject({
    submitted: { company: 'B', markets: ['欧洲'] },
    expected: { company: 'A', markets: ['欧洲'] },
  });
  // A is what the edit began from, so typing it again ends the edit.
  expect(isUnsaved(editDraft(draft, { ...draft.data, company: 'A' }))).toBe(false);

  // Refused for that, and saved again.
  const rebased = rebaseDraft(draft, { company: 'C', markets: ['南美'] });
  // After the rebase C is the expected value, so B may now replace it. The untouched markets have
  // moved on to the newest list.
  expect(save(rebased).submission).toMatchObject({
    submitted: { company: 'B', markets: ['南美'] },
    expected: { company: 'C' },
  });
});

test('an amount that is being typed keeps its currency', () => {
  const read = { rate: 3, currency: 'USD', until: 1 };
  const typed = editDraft(startDraft(read), { ...read, rate: 4 });
  // Only the rate was typed, yet the currency stays as well: 4 was meant in USD, and following the
  // store would make it 4 EUR. `until` is no part of the price and moves on to 2.
  const { data } = takeStored(typed, { rate: 3, currency: 'EUR', until: 2 });
  expect(data).toEqual({ rate: 4, currency: 'USD', until: 2 });
});

test('what is typed during a save stays, and stays unsaved', () => {
  const { submission, saving } = save(editDraft(start, { ...stored, company: 'B' }));
  const typed = editDraft(saving, { ...saving.data, company: 'BC' });
  const draft = acknowledgeSaved(typed, { ...stored, company: 'B' }, submission);
  // B is saved and becomes the baseline, and BC, typed meanwhile, is measured against it.
  expect(draft).toMatchObject({ data: { company: 'BC' }, baseline: { company: 'B' }, pending: undefined });
  expect(isUnsaved(draft)).toBe(true);
  expect(isUnsaved(acknowledgeSaved(saving, { ...stored, company: 'B' }, submission))).toBe(false);
});

test('what the server changed during a save is newer than its answer', () => {
  const { submission, saving } = save(start);
  // C arrives before the answer to the save, which still says A. The late answer must not bring A
  // back.
  const draft = acknowledgeSaved(takeStored(saving, { ...stored, company: 'C' }), stored, submission);
  expect(draft.data).toEqual({ company: 'C', markets: ['北美'] });
  expect(isUnsaved(draft)).toBe(false);
});

test('typed back to the old value during a save, a field is unsaved; a failed save loses nothing', () => {
  const { submission, saving } = save(editDraft(start, { ...stored, company: 'B' }));
  const back = editDraft(saving, stored);
  // The draft equals the old baseline again, but the save under way may be writing B, so A still
  // has to be saved after it.
  expect(isUnsaved(back)).toBe(true);
  const failed = forgetSubmission(saving, submission);
  expect(failed).toMatchObject({ data: { company: 'B' }, pending: undefined });
  expect(isUnsaved(failed)).toBe(true);
});

/**
 * Rows of numbers, to be matched by their place while the list keeps its length.
 */
const [near, far] = [{ km: 300 }, { km: 800 }];

// Cases without `read` start from a and b both 1, and those without `collides` expect none. For
// the same line, x was replaced by a here and by b there: both new lines are kept, and it
// collides. Removing x while another adds b is no collision, since nothing was typed in its place.
test.each([
  { name: 'one field each', typed: { a: 2, b: 1 }, stored: { a: 1, b: 2 }, value: { a: 2, b: 2 } },
  {
    name: 'the same field',
    typed: { a: 2, b: 1 },
    stored: { a: 3, b: 1 },
    value: { a: 2, b: 1 },
    collides: true,
  },
  { name: 'a line each', read: ['x'], typed: ['x', 'a'], stored: ['x', 'b'], value: ['x', 'b', 'a'] },
  {
    name: 'a line less, and one more',
    read: ['x', 'y'],
    typed: ['y'],
    stored: ['x', 'y', 'b'],
    value: ['y', 'b'],
  },
  { name: 'the same line', read: ['x'], typed: ['a'], stored: ['b'], value: ['b', 'a'], collides: true },
  {
    name: 'a row each',
    read: [near, far],
    typed: [{ km: 1 }, far],
    stored: [near, { km: 2 }],
    value: [{ km: 1 }, { km: 2 }],
  },
  {
    name: 'the same row',
    read: [near, far],
    typed: [{ km: 1 }, far],
    stored: [far, far],
    value: [{ km: 1 }, far],
    collides: true,
  },
  {
    name: 'an amount and its currency',
    read: { amount: 3, currency: 'USD', until: 1 },
    typed: { amount: 4, currency: 'USD', until: 1 },
    stored: { amount: 3, currency: 'EUR', until: 2 },
    value: { amount: 4, currency: 'USD', until: 2 },
    collides: true,
  },
])('two windows changed $name', ({ read = { a: 1, b: 1 }, typed, stored, value, collides = false }) => {
  // Value and collision are compared together, as a collision still gives a value. In the last
  // case, merging field by field would give 4 EUR; the price is kept whole at 4 USD, and the
  // collision tells of the changed currency.
  expect(mergeChanges<unknown>(typed, read, stored)).toEqual({ value, collides });
});

test('what is typed during a save takes in what others had added', () => {
  const { submission, saving } = save(editDraft(start, { ...stored, markets: ['北美', '南亚'] }));
  const typed = editDraft(saving, { ...saving.data, markets: ['北美', '南亚', '中东'] });
  const saved = { ...stored, markets: ['北美', '非洲', '南亚'] };
  // Measured against what was submitted, only 中东 is new. It goes behind the saved list, which
  // keeps its own order and the 非洲 that somebody else added.
  expect(acknowledgeSaved(typed, saved, submission).data.markets).toEqual(['北美', '非洲', '南亚', '中东']);
});

test('a record takes only what was merged into it', () => {
  const write = (fields: Merged<typeof stored>) => fields;
  const latest = { company: 'A', markets: ['欧洲'] };
  const { whole, changes } = overLatest({ ...stored, company: 'B' }, stored, latest);
  expect(write(whole)).toEqual({ company: 'B', markets: ['欧洲'] });
  // The markets in `whole` came from the store and not from the user, so they are no part of the
  // changes.
  expect(changes).toEqual({ company: 'B' });
  // The latest record serves as both what was read and what is stored, so this can't collide. An
  // empty list counts as a change like any other.
  expect(write(changeLatest(latest, { markets: [] }))).toEqual({ company: 'A', markets: [] });
  expect(() => overLatest({ ...stored, company: 'B' }, stored, { ...stored, company: 'C' })).toThrow(
    '设置已在另一处修改',
  );
  // @ts-expect-error Read a while ago, and sent back.
  write(stored);
  // @ts-expect-error A function of one's own that writes whatever it is handed.
  (input: InputOf<typeof contactAliasSchema>) => withJson('PATCH', input);
  // @ts-expect-error Merged, and then laid over with something else.
  write({ ...whole, company: 'A' });
});
