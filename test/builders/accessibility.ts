import axe, { type AxeResults } from 'axe-core';
import type { Page } from 'playwright';

/**
 * Empty places around an open menu, at which the component library hands the focus on. Nobody can stay at one, but the
 * scan takes them for hidden controls.
 */
const focusGuards = '[data-base-ui-focus-guard]';

/** What would keep somebody from using this part of the page as it is shown now, each with where it is. */
export async function accessibilityFaults(page: Page, part = 'body'): Promise<string[]> {
  // Reading the scanner takes as long as a scan, and a page keeps it.
  if (!(await page.evaluate('"axe" in window'))) await page.evaluate(axe.source);
  // What is still fading in has too little contrast.
  await page.emulateMedia({ reducedMotion: 'reduce' });
  const context = JSON.stringify({ include: part, exclude: focusGuards });
  const { violations } = await page.evaluate<AxeResults>(`axe.run(${context})`);
  return violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .flatMap(({ help, nodes }) => nodes.map(({ html }) => `${help}: ${html}`));
}
