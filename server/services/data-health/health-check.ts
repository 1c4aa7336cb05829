import { checkData, type DataHealthReport } from '../../../shared/data-health/check-data.ts';
import type { ListedDocument } from '../../../shared/documents/document-types.ts';
import { bindStores } from '../../db/bind-stores.ts';
import { contacts } from '../../db/contacts/contacts.ts';
import { documentRepository } from '../../db/documents/document-repository.ts';
import type { Database } from '../../db/engine/database.ts';
import { laneRates } from '../../db/pricing/lane-rates.ts';
import type { WorkbenchRepository } from '../../db/settings/workbench-repository.ts';

export interface HealthCheckNeeds {
  database: Database;
  workbench: Pick<WorkbenchRepository, 'listProducts'>;
  now: () => number;
}

/**
 * What the owner's records lack for a correct quotation. Only the desktop knows of backups: without a word from it,
 * which is null where none was ever made, nothing is said of them.
 */
export async function checkHealth(
  { database, workbench, now }: HealthCheckNeeds,
  owner: string,
  lastBackupAt: string | null | undefined,
): Promise<DataHealthReport> {
  const documents = documentRepository(database);
  const store = bindStores(database, contacts, laneRates);
  // One after the other: messages that come in get their turn between them.
  const listed = await documents.listed(owner);
  const { incoterm } = await documents.settings(owner);
  const input = {
    documents: listed,
    products: await workbench.listProducts(owner),
    contacts: await store.listContactDetails(owner),
    lanes: await store.listLaneRates(owner),
    usesOcean: isByOcean(incoterm) || listed.some(hasOceanLine),
    lastBackupAt: lastBackupAt ?? null,
    backupAvailable: lastBackupAt !== undefined,
  };
  return checkData(input, new Date(now()));
}

const isByOcean = (incoterm: string) => incoterm === 'CIF' || incoterm === 'DDP';

function hasOceanLine({ status, payload }: ListedDocument): boolean {
  return status !== 'void' && payload.lines.some(({ incoterm }) => isByOcean(incoterm));
}
