/**
 * How records name a stored picture: without host or port, so that it stays true after a restore and on another
 * machine. The id is the SHA-256 of the picture's bytes.
 */
export const productImageRefPattern = /^\/api\/v1\/workbench\/product-images\/([0-9a-f]{64})\.jpg$/;

/** What became of an uploaded picture; records name it by its `url`. */
export interface StoredProductImage {
  id: string;
  url: string;
  bytes: number;
  width: number;
  height: number;
}

export function productImageRef(id: string): string {
  return `/api/v1/workbench/product-images/${id}.jpg`;
}

/** Empty for every other address. */
export function productImageId(address: string): string {
  return productImageRefPattern.exec(address)?.[1] ?? '';
}
