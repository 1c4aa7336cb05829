import { productIntakeRepository } from '../../db/products/product-intake-repository.ts';
import { productImageRoutes } from '../../routes/products/product-images.ts';
import { productImportInboxRoutes } from '../../routes/products/product-import-inbox.ts';
import { productIntakeRoutes } from '../../routes/products/product-intake.ts';
import { productRoutes } from '../../routes/products/products.ts';
import type { FreightSettingsService } from '../../services/pricing/freight-settings-service.ts';
import { ProductImageStore } from '../../services/products/product-image-store.ts';
import { ProductIntakeService } from '../../services/products/product-intake.ts';
import { ProductModelExtractor } from '../../services/products/product-model-extractor.ts';
import type { Feature } from '../feature.ts';
import type { Foundation } from '../foundation.ts';

/** Later features show and send the pictures too. */
export function productsFeature(
  base: Foundation,
  freight: FreightSettingsService,
): Feature & { productImages: ProductImageStore } {
  const importsFolder = base.config.workbenchImportsPath;
  const productImages = new ProductImageStore(importsFolder);
  const intakes = productIntakeRepository(base.database);
  const extractor = new ProductModelExtractor(base);
  const intake = new ProductIntakeService({ ...base, intakes, extractor, importsFolder });
  const needs = { ...base, freight, productImages, importsFolder, intakes, extractor, intake };
  return {
    name: 'products',
    productImages,
    start: () => intake.removeLeftovers(),
    routes: {
      '/api/v1/workbench': [
        productImageRoutes(needs),
        productRoutes(needs),
        productImportInboxRoutes(needs),
        productIntakeRoutes(needs),
      ],
    },
  };
}
