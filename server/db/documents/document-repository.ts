import { bindStores } from '../bind-stores.ts';
import type { Database } from '../engine/database.ts';
import { documentFamilies } from './document-families.ts';
import { documentRecords } from './document-records.ts';
import { documentSends } from './document-sends.ts';
import { documentSettings } from './document-settings.ts';
import { listedDocuments } from './listed-documents.ts';
import { documentSendRequests } from './live-sends.ts';
import { namedBuyers } from './named-buyers.ts';
import { refusedDocuments } from './refused-documents.ts';
import { documentRecovery } from './send-recovery.ts';

export type DocumentRepository = ReturnType<typeof documentRepository>;

/** An owner's trade documents and what new ones start with. Each service may bind its own. */
export function documentRepository(database: Database) {
  return bindStores(
    database,
    documentRecords,
    listedDocuments,
    documentFamilies,
    documentSettings,
    documentSendRequests,
    documentSends,
    documentRecovery,
    refusedDocuments,
    namedBuyers,
  );
}
