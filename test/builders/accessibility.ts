import axe, { type AxeResults } from 'axe-core';
import type { Page } from 'playwright';

/** What would keep somebody from using this part of the page as it is shown now, each with where it is. */
export async function accessibilityFaults(page: Page, part = 'body'): Promise<string[]> {
  await page.evaluate(axe.source);
  const { violations } = await page.evaluate<AxeResults>(`axe.run(${JSON.stringify(part)})`);
  return violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .flatMap(({ help, nodes }) => nodes.map(({ html }) => `${help}: ${html}`));
}
