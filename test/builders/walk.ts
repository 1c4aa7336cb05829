import type { Page } from 'playwright';
import { expect } from 'vitest';
import { accessibilityFaults } from './accessibility.ts';
import { openWorkbench } from './workbench.ts';

type Step = (page: Page) => Promise<unknown>;

export const press =
  (name: string): Step =>
  (page) =>
    page.getByRole('button', { name }).first().click();
export const choose =
  (name: string): Step =>
  (page) =>
    page.getByRole('menuitem', { name }).click();
export const turnTo =
  (name: string): Step =>
  (page) =>
    page.getByRole('tab', { name }).click();
export const close: Step = (page) => page.keyboard.press('Escape');

/** A walk through the program: what is to be read on each screen, and the way there from the one before. */
export type Walk = Record<string, Step[]>;

export const themes = ['light', 'dark-navigation'];

/** Takes the walk in these colours. Gives the page at its end, and all that would have kept somebody from following. */
export async function takeWalk(walk: Walk, theme: string) {
  const { open } = await openWorkbench();
  const page = await open('', async (fresh) => {
    await fresh.emulateMedia({ reducedMotion: 'reduce' });
    await fresh.addInitScript((chosen) => localStorage.setItem('vorn-connect.appearance', chosen), theme);
  });
  const faults = new Set<string>();
  async function look(screen: string) {
    for (const fault of await accessibilityFaults(page)) faults.add(`${screen}: ${fault}`);
  }
  for (const [text, steps] of Object.entries(walk)) {
    for (const step of steps) await step(page);
    await page.getByText(text).filter({ visible: true }).first().waitFor();
    await look(text);
  }
  expect(await page.locator('html').getAttribute('data-color-theme')).toBe(theme);
  return { page, faults, look };
}
