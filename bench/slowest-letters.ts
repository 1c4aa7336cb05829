import type { Page } from 'playwright';

/** How long the slowest twentieth of what is typed into the composer takes to show, in ms. */
export async function slowestLetters(page: Page, type: () => Promise<void>): Promise<number> {
  const field = page.getByRole('textbox', { name: '消息输入框' });
  await field.focus();
  await field.evaluate((element) => {
    const waits: number[] = [];
    Object.assign(globalThis, { waits });
    const { defaultView } = element.ownerDocument;
    element.addEventListener('keydown', ({ timeStamp }: { timeStamp: number }) => {
      defaultView.requestAnimationFrame(() => setTimeout(() => waits.push(performance.now() - timeStamp)));
    });
  });
  await type();
  const waits = await page.evaluate(() => (globalThis as unknown as { waits: number[] }).waits);
  return waits.sort((a, b) => a - b)[Math.floor(waits.length * 0.95)] ?? Number.NaN;
}
