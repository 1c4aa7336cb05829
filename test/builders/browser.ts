import { chromium, type Page } from 'playwright';
import { chromiumPath } from '../engines/programs.ts';
import { patience } from '../patience.ts';

/** A browser whose pages have the size and the language of a user's window, and wait as long as a busy machine needs. */
export async function launchBrowser() {
  const browser = await chromium.launch({ executablePath: chromiumPath ?? '', ...patience });
  return {
    /** Of a user of its own; `page.context().newPage()` is another tab beside it. */
    async newPage(): Promise<Page> {
      const user = await browser.newContext({ viewport: { width: 1280, height: 860 }, locale: 'zh-CN' });
      user.setDefaultTimeout(patience.timeout);
      const page = await user.newPage();
      page.once('close', () => user.close());
      return page;
    },
    close: () => browser.close(),
  };
}
