import { EncryptionService } from '../../server/security/encryption.ts';
import { FreightSettingsService } from '../../server/services/pricing/freight-settings-service.ts';
import type { FreightConfig } from '../../shared/pricing/freight-config.ts';
import { emptyProduct, type Product } from '../../shared/products/product.ts';

/** Part loads cost by their volume, a truck 5 yuan for each kilometre. */
export const freightRates: FreightConfig = {
  trucks: [{ model: '4.2m', baseFee: 500, ratePerKm: 5, capacityCbm: 18, capacityKg: 2500 }],
  ltl: [
    { maxKm: 300, ratePerCbm: 100, ratePerKg: 0.1, minCharge: 200 },
    { maxKm: 800, ratePerCbm: 150, ratePerKg: 0.2, minCharge: 300 },
    { maxKm: null, ratePerCbm: 200, ratePerKg: 0.3, minCharge: 400 },
  ],
};

export function buildFreight(given: {
  path?: string;
  /** Where map and tariff service stand. Without it there are no keys for them. */
  services?: string;
  products?: Product[];
}) {
  const { path, services = 'http://127.0.0.1:9', products = [] } = given;
  const key = given.services ? 'operator-key' : '';
  return new FreightSettingsService({
    path,
    encryption: new EncryptionService(Buffer.alloc(32, 1)),
    workbench: { listProducts: async () => products },
    sourceKeys: { amap: key, hsciq: key },
    sourceUrls: { amap: services, hsciq: services },
    now: () => Date.now(),
  });
}

export function buildProduct(given: Partial<Product>): Product {
  const time = '2026-01-01T00:00:00.000Z';
  return {
    ...emptyProduct,
    id: 'p1',
    model: 'A-1',
    name: '水泵',
    createdAt: time,
    updatedAt: time,
    ...given,
  };
}
