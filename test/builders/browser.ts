import { chromium, type Page } from 'playwright';
import { chromiumPath } from '../engines/programs.ts';
import { patience } from '../patience.ts';

/** A browser whose pages have the size and the language of a user's window, and wait as long as a busy machine needs. */
export async function launchBrowser() {
  const browser = await chromium.launch({ executablePath: chromiumPath ?? '', ...patience });
  return {
    async newPage(): Promise<Page> {
      const page = await browser.newPage({ viewport: { width: 1280, height: 860 }, locale: 'zh-CN' });
      page.context().setDefaultTimeout(patience.timeout);
      // Never idle: each of the many pages would load all screens ahead.
      await page.addInitScript(() => Object.assign(globalThis, { requestIdleCallback: () => 0 }));
      return page;
    },
    close: () => browser.close(),
  };
}
