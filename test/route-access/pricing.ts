import { emptyProduct } from '../../shared/products/product.ts';
import type { AccessRow, AccessWorld } from '../builders/access-world.ts';
import { freightRates } from '../builders/freight.ts';

export async function rows({ ask, workbench, owner }: AccessWorld): Promise<AccessRow[]> {
  const lane = {
    originPort: 'Ningbo',
    destinationPort: 'Santos',
    containerType: '40HQ',
    unit: 'container',
    rate: 2500,
    currency: 'USD',
    validFrom: '2026-01-01',
    validUntil: '2026-01-31',
  };
  const lanes = '/workbench/lane-rates';
  const { body } = await ask('POST', lanes, lane);
  const override = { base: 'USD', quote: 'CNY', rate: 7 };
  const freight = { destination: '广东佛山', origin: '桂林', distanceKm: 250, totalCbm: 7 };
  const ends = { origin: '桂林', destination: '深圳' };
  const { body: template } = await ask('GET', '/workbench/fee-templates');
  const pump = { ...emptyProduct, model: 'A-1', name: '水泵', exwPrice: 10 };
  const product = await workbench.createProduct(owner, pump);
  const path = `/workbench/products/${product.id}`;
  const request = { qty: 100, currency: 'CNY' };
  const bands = [100, 500, 1000].map((qty) => ({ qty, marginPercent: 20 }));
  return [
    ['GET', '/workbench/pricing-settings', undefined, 200, 200],
    ['PUT', '/workbench/pricing-settings', {}, 200, 200],
    ['POST', '/workbench/products/quote-preview', { product, productId: product.id, request }, 200, 404],
    ['POST', `${path}/quote`, request, 200, 404],
    ['POST', `${path}/quote-calculation`, request, 200, 404],
    ['GET', `${path}/quantity-pricing`, undefined, 200, 404],
    ['POST', `${path}/quantity-tiers`, { request, bands }, 200, 404],
    ['POST', `${path}/quantity-tiers/save`, { request, bands }, 200, 404],
    ['DELETE', `${path}/quantity-pricing`, undefined, 200, 404],
    [
      ...(['POST', `${path}/negotiation-plans`] as const),
      ...([{ request, currentUnitPrice: 20, discountPercent: 5 }, 200, 404] as const),
    ],
    ['GET', '/workbench/fee-templates', undefined, 200, 200],
    ['PUT', '/workbench/fee-templates', { fees: template.fees }, 200, 200],
    ['POST', `/workbench/fee-templates/migration/${body.id}/ack`, {}, 200, 200],
    ['POST', '/workbench/freight/calibrate', { freight, actual: 780 }, 422, 422],
    ['GET', '/workbench/freight', undefined, 200, 200],
    ['PUT', '/workbench/freight', freightRates, 200, 200],
    ['POST', '/workbench/freight/estimate', freight, 200, 200],
    ['POST', '/workbench/pricing/route', ends, 200, 200],
    ['PUT', '/workbench/pricing/route', { ...ends, distanceKm: 600 }, 200, 200],
    ['GET', '/workbench/data-sources', undefined, 200, 200],
    ['PUT', '/workbench/data-sources', { amap: 'key' }, 200, 200],
    ['POST', '/workbench/data-sources/test', { kind: 'hsciq' }, 200, 200],
    ['POST', '/workbench/pricing/hs/search', { query: '水泵' }, 200, 200],
    ['POST', '/workbench/pricing/hs/verify', { code: '9617002000' }, 200, 200],
    ['POST', '/workbench/pricing/rebate', { query: '水泵' }, 200, 200],
    ['GET', lanes, undefined, 200, 'nothing'],
    ['POST', lanes, lane, 201, 201],
    ['POST', `${lanes}/import`, { rows: [lane] }, 201, 201],
    ['PUT', `${lanes}/${body.id}`, lane, 200, 404],
    ['DELETE', `${lanes}/${body.id}`, undefined, 200, 404],
    ['GET', '/exchange-rates', undefined, 200, 200],
    ['PUT', '/exchange-rates/override', override, 200, 200],
  ];
}
