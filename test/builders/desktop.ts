import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { test as anyTest, expect } from 'vitest';
import { chromiumPath } from '../engines/programs.ts';
import { newDataRoot, startProgram } from './api-process.ts';
import { takeSeat } from './desktop-hand.ts';

/** For tests before a window: Windows lacks the kind of address on which the program finds them. */
export const test = anyTest.skipIf(process.platform === 'win32');

/** What the page is told when it asks for the accounts. */
export const accounts = 'fetch("/quendral/api/v1/accounts").then((answer) => answer.json())';

/** The real program in a real window. The test takes the place of the person before it. */
export async function openDesktop(environment: Record<string, string> = {}, root = newDataRoot()) {
  const { ended } = await startDesktopCopy(root, environment);
  return { root, ended, ...(await takeSeat(handOf(root))) };
}

export const handOf = (root: string) => join(root, 'hand');

/** A start of the program, which may find another copy running on the same root. */
export function startDesktopCopy(root: string, environment: Record<string, string> = {}, ...args: string[]) {
  const settings = {
    CHROMIUM: chromiumPath ?? '',
    DESKTOP_APPDATA: join(root, 'app'),
    DESKTOP_HAND: handOf(root),
  };
  return startProgram('desktop/start-chromium.ts', root, { ...settings, ...environment }, ...args);
}

export function expectNothingLeft(root: string, apiPid: number): void {
  expect(existsSync(join(root, '.data/workbench.lock'))).toBe(false);
  expect(() => process.kill(apiPid, 0)).toThrow('ESRCH');
}
