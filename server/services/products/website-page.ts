import { DomainError } from '../../../shared/domain-error.ts';
import { runJob } from '../../../tools/runtime/child-job.ts';
import type { FoundOnPage } from './website-extract.ts';
import { type WebPage, websiteTimeout } from './website-fetch.ts';

const LIMIT_MS = 15_000;

/** Finds the product of a web page. One whose elements stand in each other by the thousand would take minutes. */
export async function readProductPage(page: WebPage): Promise<FoundOnPage> {
  try {
    return await runJob<FoundOnPage>(new URL('./website-worker.ts', import.meta.url), page, LIMIT_MS);
  } catch (error) {
    if (error instanceof DOMException && error.name === 'TimeoutError') throw websiteTimeout();
    const { code, message } = error as NodeJS.ErrnoException;
    if (code === 'WEBSITE_BLOCKED' || code === 'WEBSITE_NOT_PRODUCT') {
      throw new DomainError(code, 422, message);
    }
    throw new DomainError('WEBSITE_TOO_LARGE', 422, '网页过于复杂，无法读取，请改用产品详情页或文档导入');
  }
}
