import type { Account } from '../../shared/types.ts';
import { readStored, writeStored } from '../browser-storage.ts';

// How far a newcomer is on the way from a linked number to a first quotation. The browser remembers it.

/** In the order in which they are taken. */
export const firstRunStepLabels = { network: '网络', model: '模型', business: '报价底子' };
type FirstRunStep = keyof typeof firstRunStepLabels;
export const firstRunSteps = Object.keys(firstRunStepLabels) as FirstRunStep[];

export interface FirstRunState {
  version: 1;
  /** The guide is for this user. */
  enrolled: boolean;
  /** The user has opened it. */
  started: boolean;
  /** The one that is shown. */
  step: FirstRunStep;
  done: Record<FirstRunStep, boolean>;
}

export const defaultFirstRunState: FirstRunState = {
  version: 1,
  enrolled: false,
  started: false,
  step: 'network',
  done: { network: false, model: false, business: false },
};

/** What is no state of ours counts as none. */
export function parseFirstRunState(text: string | undefined): FirstRunState {
  try {
    const { version, enrolled, started, step, done } = JSON.parse(text ?? '');
    const { network, model, business } = done;
    const flags = [enrolled, started, network, model, business];
    if (version === 1 && firstRunSteps.includes(step) && flags.every((flag) => typeof flag === 'boolean')) {
      return { version, enrolled, started, step, done: { network, model, business } };
    }
  } catch {
    // Never stored, or not by this program.
  }
  return defaultFirstRunState;
}

const storageKey = 'vorn:first-run:v1';

export const storedFirstRunState = () => parseFirstRunState(readStored(storageKey));

/** Says whether the browser kept it. */
export const storeFirstRunState = (state: FirstRunState) => writeStored(storageKey, JSON.stringify(state));

export function remainingFirstRunSteps({ done }: FirstRunState): FirstRunStep[] {
  return firstRunSteps.filter((step) => !done[step]);
}

export function completeFirstRunStep(state: FirstRunState, step: FirstRunStep): FirstRunState {
  const next = { ...state, done: { ...state.done, [step]: true } };
  return { ...next, step: remainingFirstRunSteps(next)[0] ?? step };
}

export function startFirstRun(state: FirstRunState, isConnected: boolean): FirstRunState {
  const next = isConnected ? completeFirstRunStep(state, 'network') : state;
  return { ...next, started: true, step: remainingFirstRunSteps(next)[0] ?? next.step };
}

/** Ticks off what has come about, here or elsewhere. The network is told of only to who has opened the guide. */
export function progressFirstRun(
  state: FirstRunState,
  reached: Record<FirstRunStep, boolean>,
): FirstRunState {
  return remainingFirstRunSteps(state)
    .filter((step) => reached[step] && (step !== 'network' || state.started))
    .reduce(completeFirstRunStep, { ...state, enrolled: true });
}

/** From the start, with what there is by now. */
export function reopenFirstRun(done: Record<FirstRunStep, boolean>): FirstRunState {
  const state: FirstRunState = { version: 1, enrolled: true, started: true, step: 'business', done };
  return { ...state, step: remainingFirstRunSteps(state)[0] ?? state.step };
}

/** Who has set up anything knows the way. */
export function shouldEnrolFirstRun(models: number, hasOrigins: boolean): boolean {
  return models === 0 && !hasOrigins;
}

/** The steps begin after a number was linked, be it online now or not. */
export function wasEverLinked({ status, lastConnectedAt }: Account): boolean {
  return status === 'connected' || status === 'reconnecting' || lastConnectedAt !== null;
}
