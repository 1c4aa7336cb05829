import type { newProductSchema, Product, productInputSchema } from '../../../shared/products/product.ts';
import type {
  ColumnMapping,
  mappingSchema,
  ProductDraft,
  ProductIntakeProviders,
  productAddressSchema,
  StagedProducts,
} from '../../../shared/products/product-import.ts';
import type { StoredProductImage } from '../../../shared/products/product-media.ts';
import type { ProductImport } from '../../../shared/products/product-source.ts';
import { webBasePath } from '../../../shared/web-paths.ts';
import { type FreshInputOf, type InputOf, request, withFile, withJson } from '../request.ts';

const workbench = '/v1/workbench';

export const productRoutes = {
  products: () => request<Product[]>(`${workbench}/products`),
  createProduct: (input: InputOf<typeof newProductSchema>) =>
    request<Product>(`${workbench}/products`, withJson('POST', input)),
  /** Refused when somebody has changed it since it was read. */
  updateProduct: (
    { id, updatedAt }: Pick<Product, 'id' | 'updatedAt'>,
    input: FreshInputOf<typeof productInputSchema>,
  ) =>
    request<Product>(`${workbench}/products/${id}`, {
      ...withJson<typeof productInputSchema>('PUT', input),
      headers: { 'x-product-updated-at': updatedAt },
    }),
  deleteProduct: (id: string) => request(`${workbench}/products/${id}`, { method: 'DELETE' }),

  uploadProductImage: (file: File) =>
    request<StoredProductImage>(`${workbench}/product-images`, withFile(file)),
  /** An address that a picture can show: pictures elsewhere have their own. */
  productImageUrl: (address: string) =>
    address.startsWith(`/api${workbench}/product-images/`) ? webBasePath + address : address,

  /** Sources that somebody put aside: nothing reads them yet. */
  productImports: () => request<ProductImport[]>(`${workbench}/product-imports`),
  importProductUrl: (url: string) =>
    request<ProductImport>(
      `${workbench}/product-imports/url`,
      withJson<typeof productAddressSchema>('POST', { url }),
    ),
  importProductFile: (file: File) =>
    request<ProductImport>(`${workbench}/product-imports/file`, withFile(file)),

  productIntakeProviders: () => request<ProductIntakeProviders>(`${workbench}/product-intakes/providers`),
  /** A picture or a scan takes a while: it is read first, and then a model looks for products. */
  uploadProductIntake: (file: File) =>
    request<StagedProducts>(`${workbench}/product-intakes/file`, withFile(file)),
  mapProductIntake: (intakeId: string, mapping: ColumnMapping) =>
    request<StagedProducts>(
      `${workbench}/product-intakes/${intakeId}/map`,
      withJson<typeof mappingSchema>('POST', { mapping }),
    ),
  fetchProductWebsite: (url: string) =>
    request<StagedProducts>(
      `${workbench}/product-intakes/website`,
      withJson<typeof productAddressSchema>('POST', { url }),
    ),
  productDrafts: () => request<ProductDraft[]>(`${workbench}/product-drafts`),
  confirmProductDraft: (draftId: string, reviewed: InputOf<typeof productInputSchema>) =>
    request<{ productId: string }>(
      `${workbench}/product-drafts/${draftId}/confirm`,
      withJson('POST', reviewed),
    ),
  discardProductDraft: (draftId: string) =>
    request(`${workbench}/product-drafts/${draftId}`, { method: 'DELETE' }),
};
