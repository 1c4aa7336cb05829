import { extname } from 'node:path';
import { Router } from 'express';
import { DomainError } from '../../../shared/domain-error.ts';
import { productAddressSchema } from '../../../shared/products/product-import.ts';
import type { WorkbenchRepository } from '../../db/settings/workbench-repository.ts';
import { ownerOf } from '../../http/owner.ts';
import { rawBody } from '../../http/raw-body.ts';
import { asyncRoute } from '../../http/route.ts';
import { readUploadName, storeOwnerUpload } from '../../services/products/owner-upload.ts';

const MAX_FILE = 25 * 1024 * 1024;
const FILE_TYPE = 'application/octet-stream';
const readable = ['.pdf', '.doc', '.docx', '.xls', '.xlsx', '.ppt', '.pptx', '.txt', '.csv'];

export function productImportInboxRoutes(needs: {
  workbench: WorkbenchRepository;
  importsFolder: string;
}): Router {
  const { workbench, importsFolder } = needs;
  const router = Router();
  router.get(
    '/product-imports',
    asyncRoute(async (request, response) => {
      response.json(await workbench.listImports(ownerOf(request)));
    }),
  );
  router.post(
    '/product-imports/url',
    asyncRoute(async (request, response) => {
      const { url } = productAddressSchema.parse(request.body);
      response.status(201).json(await workbench.createImport(ownerOf(request), { sourceUrl: url }));
    }),
  );
  router.post(
    '/product-imports/file',
    rawBody({ types: FILE_TYPE, limit: MAX_FILE }),
    asyncRoute(async (request, response) => {
      const owner = ownerOf(request);
      const bytes: unknown = request.body;
      if (!Buffer.isBuffer(bytes) || bytes.length === 0) {
        throw new DomainError('IMPORT_EMPTY', 400, '请选择非空文档');
      }
      const fileName = readUploadName(request.get('x-file-name'), 'IMPORT_FILENAME_INVALID');
      if (!readable.includes(extname(fileName).toLowerCase())) {
        throw new DomainError(
          'IMPORT_TYPE_INVALID',
          400,
          '仅支持 PDF、Word、Excel、PowerPoint、TXT、CSV 文档',
        );
      }
      const file = { fileName, mimeType: FILE_TYPE, sizeBytes: bytes.length };
      const received = await storeOwnerUpload(
        { folder: importsFolder, owner, fileName, bytes },
        (storageKey) => workbench.createImport(owner, { ...file, storageKey }),
      );
      response.status(201).json(received);
    }),
  );
  return router;
}
