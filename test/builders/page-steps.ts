import type { Page } from 'playwright';
import { emptyProduct, type Product } from '../../shared/products/product.ts';

// What journeys do again and again on the pages of the workbench.

export const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click();

/** Through the page's own connection to the server. */
export function api<Answer>(page: Page, method: string, path: string, body?: unknown): Promise<Answer> {
  return page.evaluate(
    async ([verb, address, content]) => {
      const headers = { 'content-type': 'application/json' };
      const request = { method: verb, headers, ...(content && { body: content }) };
      const response = await fetch(`/quendral/api/v1/workbench/${address}`, request);
      return response.json() as Promise<Answer>;
    },
    [method, path, JSON.stringify(body)] as const,
  );
}

export function addProduct(page: Page, model: string): Promise<Product> {
  const packing = { cartonQty: 24, cbm: 0.05, cartonWeight: 12 };
  const product = { ...emptyProduct, ...packing, model, name: '保温瓶', exwPrice: 26.5 };
  return api(page, 'POST', 'products', { ...product, default_origin: '永康市五金城 8 号' });
}
