import { rm } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { DomainError } from '../../../shared/domain-error.ts';
import type { ColumnMapping, StagedProducts } from '../../../shared/products/product-import.ts';
import type { ProductIntakeRepository } from '../../db/products/product-intake-repository.ts';
import { publicWebAddress } from '../../security/public-address.ts';
import { storeOwnerUpload } from './owner-upload.ts';
import { readProductDocument } from './product-document.ts';
import type { ProductModelExtractor } from './product-model-extractor.ts';
import { mapProductRow, readProductTable } from './product-table.ts';
import { fetchProductWebsite } from './website-fetch.ts';
import { readProductPage } from './website-page.ts';

const tables = ['.csv', '.xlsx'];
const documents = ['.pdf', '.png', '.jpg', '.jpeg', '.webp'];

interface ProductIntakeNeeds {
  intakes: ProductIntakeRepository;
  extractor: ProductModelExtractor;
  importsFolder: string;
  /** Lets web pages of the company's own network be read. */
  config: { allowPrivateProductPages: boolean };
}

interface Upload {
  fileName: string;
  bytes: Buffer;
  /** The model that reads a document; else the owner's default. */
  providerId?: string | undefined;
}

/** Finds products in what owners have. A source that can't be read leaves nothing behind. */
export class ProductIntakeService {
  readonly #needs: ProductIntakeNeeds;

  constructor(needs: ProductIntakeNeeds) {
    this.#needs = needs;
  }

  /** Clears away what was being read when the last run was killed. */
  async removeLeftovers(): Promise<void> {
    await rm(this.#recognitionFolder, { recursive: true, force: true }).catch(() => {});
  }

  get #recognitionFolder(): string {
    return join(this.#needs.importsFolder, '.ocr');
  }

  async receiveFile(owner: string, { fileName, bytes, providerId }: Upload): Promise<StagedProducts> {
    const { intakes, importsFolder: folder } = this.#needs;
    const extension = extname(fileName).toLowerCase();
    const sourceName = fileName;
    if (tables.includes(extension)) {
      const { warning, ...table } = await readProductTable(bytes, extension);
      return storeOwnerUpload({ folder, owner, fileName, bytes }, (storageKey) =>
        intakes.createIntake(owner, { sourceType: 'spreadsheet', sourceName, storageKey, warning, table }),
      );
    }
    if (!documents.includes(extension)) {
      throw new DomainError('IMPORT_TYPE', 400, '支持 XLSX、CSV、PDF、PNG、JPEG 和 WebP');
    }
    // No backup takes along what is called tmp.
    const workFolder = join(this.#recognitionFolder, 'tmp');
    const { text, warning } = await readProductDocument(bytes, extension, workFolder);
    const found = await this.#needs.extractor.extract(owner, text, providerId);
    return storeOwnerUpload({ folder, owner, fileName, bytes }, (storageKey) =>
      intakes.createIntake(owner, { sourceType: 'document', sourceName, storageKey, warning }, found),
    );
  }

  async mapColumns(owner: string, intakeId: string, mapping: ColumnMapping): Promise<StagedProducts> {
    const { intakes } = this.#needs;
    const { sourceType, headers, rows } = await intakes.getIntake(owner, intakeId);
    if (sourceType !== 'spreadsheet') {
      throw new DomainError('INTAKE_NOT_TABLE', 409, '该来源不需要列映射');
    }
    if (mapping.some(({ column }) => column >= headers.length)) {
      throw new DomainError('IMPORT_MAPPING', 400, '列映射超出原表范围');
    }
    const found = rows.map((row) => mapProductRow(row, mapping, headers));
    return intakes.stageDrafts(owner, intakeId, found);
  }

  async receiveWebsite(owner: string, address: string): Promise<StagedProducts> {
    const { intakes, config } = this.#needs;
    const mayReach = config.allowPrivateProductPages ? () => true : publicWebAddress;
    const page = await fetchProductWebsite(address, mayReach);
    const { product, warning } = await readProductPage(page);
    return intakes.createIntake(owner, { sourceType: 'website', sourceName: page.url, warning }, [product]);
  }
}
