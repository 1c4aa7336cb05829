import { refreshProducts } from '../../../api/refresh.ts';
import { ApiError } from '../../../api/request.ts';

/**
 * A product that is gone, or a price that no longer holds: the window has older figures than the server. With new ones it
 * shows which product has to go, and which price is to be confirmed again.
 */
export async function readAfterRefusal(error: Error): Promise<void> {
  const code = error instanceof ApiError ? (error.code ?? '') : '';
  if (code === 'PRODUCT_NOT_FOUND' || /^QUOTE_(INVALID|EXCHANGE|COSTS)/.test(code)) await refreshProducts();
}
