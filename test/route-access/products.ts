import { emptyProduct } from '../../shared/products/product.ts';
import { defaultWorkbenchSettings } from '../../shared/settings/workbench-settings.ts';
import type { AccessRow, AccessWorld } from '../builders/access-world.ts';

export async function rows({ workbench, owner }: AccessWorld): Promise<AccessRow[]> {
  const pump = { ...emptyProduct, model: 'A-1', name: '水泵' };
  const { id } = await workbench.createProduct(owner, pump);
  const { identity, privacy, business } = defaultWorkbenchSettings;
  const model = { baseUrl: '', model: '', temperature: 0 };
  return [
    ['GET', '/workbench/products', undefined, 200, 'nothing'],
    ['POST', '/workbench/products', pump, 201, 201],
    ['PUT', `/workbench/products/${id}`, pump, 200, 404],
    ['DELETE', `/workbench/products/${id}`, undefined, 204, 404],
    ['POST', '/workbench/product-images', {}, 422, 422],
    ['GET', `/workbench/product-images/${'a'.repeat(64)}.jpg`, undefined, 404, 404],
    ['GET', '/workbench/product-imports', undefined, 200, 'nothing'],
    ['POST', '/workbench/product-imports/url', { url: 'https://example.com' }, 201, 201],
    ['POST', '/workbench/product-imports/file', {}, 400, 400],
    ['PATCH', '/workbench/settings/identity', identity, 200, 200],
    ['PATCH', '/workbench/settings/privacy', privacy, 200, 200],
    ['PATCH', '/workbench/settings/business', business, 200, 200],
    ['PUT', '/workbench/settings', { model, identity, privacy }, 200, 200],
  ];
}
