import { productIntakeRepository } from '../../server/db/products/product-intake-repository.ts';
import { emptyProduct } from '../../shared/products/product.ts';
import { defaultWorkbenchSettings } from '../../shared/settings/workbench-settings.ts';
import type { AccessRow, AccessWorld } from '../builders/access-world.ts';

export async function rows({ workbench, database, owner }: AccessWorld): Promise<AccessRow[]> {
  const pump = { ...emptyProduct, model: 'A-1', name: '水泵' };
  const { id } = await workbench.createProduct(owner, pump);
  const intakes = productIntakeRepository(database);
  const table = { headers: ['型号'], rows: [['A-1']] };
  const source = { sourceName: 'a.csv', warning: null, table };
  const { intake } = await intakes.createIntake(owner, { sourceType: 'spreadsheet', ...source });
  const { drafts } = await intakes.createIntake(owner, { sourceType: 'website', ...source }, [pump, pump]);
  const [first, second] = drafts.map((draft) => `/workbench/product-drafts/${draft.id}`);
  const mapping = [{ column: 0, field: 'model' }];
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
    ['GET', '/workbench/product-intakes/providers', undefined, 200, 200],
    ['GET', `/workbench/product-intakes/${intake.id}`, undefined, 200, 404],
    ['POST', '/workbench/product-intakes/file', {}, 400, 400],
    ['POST', `/workbench/product-intakes/${intake.id}/map`, { mapping }, 200, 404],
    ['POST', '/workbench/product-intakes/website', { url: 'http://127.0.0.1' }, 400, 400],
    ['GET', '/workbench/product-drafts', undefined, 200, 'nothing'],
    ['POST', `${first}/confirm`, pump, 200, 404],
    ['DELETE', `${second}`, undefined, 204, 404],
    ['PATCH', '/workbench/settings/identity', identity, 200, 200],
    ['PATCH', '/workbench/settings/privacy', privacy, 200, 200],
    ['PATCH', '/workbench/settings/business', business, 200, 200],
    ['PUT', '/workbench/settings', { model, identity, privacy }, 200, 200],
  ];
}
