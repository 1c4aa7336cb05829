import { checkData, type DataHealthReport } from '../../../shared/data-health/check-data.ts';
import type { ListedDocument } from '../../../shared/documents/document-types.ts';
import type { BoundStore } from '../../db/bind-stores.ts';
import type { DocumentRepository } from '../../db/documents/document-repository.ts';
import type { laneRates } from '../../db/pricing/lane-rates.ts';
import type { Repository } from '../../db/repository.ts';
import type { WorkbenchRepository } from '../../db/settings/workbench-repository.ts';

export interface HealthCheckNeeds {
  documents: Pick<DocumentRepository, 'listed' | 'settings' | 'standingQuotations'>;
  lanes: BoundStore<typeof laneRates>;
  repository: Pick<Repository, 'listContactDetails'>;
  workbench: Pick<WorkbenchRepository, 'listProducts'>;
  now: () => number;
}

/**
 * What the owner's records lack for a correct quotation. Only the desktop knows of backups: without a word from it,
 * which is null where none was ever made, nothing is said of them.
 */
export async function checkHealth(
  { documents, lanes, repository, workbench, now }: HealthCheckNeeds,
  owner: string,
  lastBackupAt: string | null | undefined,
): Promise<DataHealthReport> {
  // One after the other: messages that come in get their turn between them.
  const listed = await documents.listed(owner);
  const standing = await documents.standingQuotations(owner);
  const { incoterm } = await documents.settings(owner);
  const input = {
    documents: listed.filter(({ id }) => standing.has(id)),
    products: await workbench.listProducts(owner),
    contacts: await repository.listContactDetails(owner),
    lanes: await lanes.listLaneRates(owner),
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
