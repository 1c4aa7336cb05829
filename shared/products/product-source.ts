/** An address or a file that somebody put into the inbox. Nothing reads it yet. */
export interface ProductImport {
  id: string;
  sourceType: 'url' | 'file';
  sourceUrl: string | null;
  fileName: string | null;
  sizeBytes: number | null;
  status: string;
  createdAt: string;
}
