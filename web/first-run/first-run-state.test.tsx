import { expect, test } from 'vitest';
import {
  completeFirstRunStep,
  defaultFirstRunState,
  type FirstRunState,
  parseFirstRunState,
  progressFirstRun,
  reopenFirstRun,
  startFirstRun,
} from './first-run-state.ts';

const enrolled: FirstRunState = { ...defaultFirstRunState, enrolled: true };
const none = { network: false, model: false, business: false };
const all = { network: true, model: true, business: true };

test('only a whole state of this version is taken up', () => {
  const kept = { ...enrolled, step: 'model', done: { ...none, network: true } };
  expect(parseFirstRunState(JSON.stringify({ ...kept, more: 1 }))).toEqual(kept);
  for (const broken of [
    { version: 2 },
    { step: 'payment' },
    { done: { network: true } },
    { started: 'yes' },
  ]) {
    expect(parseFirstRunState(JSON.stringify({ ...kept, ...broken }))).toEqual(defaultFirstRunState);
  }
  for (const text of [undefined, 'null', '{']) expect(parseFirstRunState(text)).toEqual(defaultFirstRunState);
});

test('each step leads to the first that is left', () => {
  expect(completeFirstRunStep(enrolled, 'model').step).toBe('network');
  expect(startFirstRun(enrolled, true)).toMatchObject({ started: true, step: 'model' });
  expect(completeFirstRunStep({ ...enrolled, done: all }, 'business').step).toBe('business');
  expect(reopenFirstRun({ ...all, model: false })).toMatchObject({ started: true, step: 'model' });
});

test('what came about elsewhere is ticked off, the network only once the guide was opened', () => {
  expect(progressFirstRun(enrolled, all).done).toEqual({ ...all, network: false });
  expect(progressFirstRun({ ...enrolled, started: true }, all).done).toEqual(all);
  expect(progressFirstRun(enrolled, none)).toEqual(enrolled);
});
