import { useQuery } from '@tanstack/react-query';
import { checkData } from '../../shared/data-health/check-data.ts';
import type { TradeDocument } from '../../shared/documents/document-types.ts';
import { queries } from '../api/query-table.ts';
import { useDataSafetyStatus } from '../data-safety/use-data-safety-status.ts';

/** Checks what the page has read, and again whenever any of it changes. Each list is read once for all screens. */
export function useHealthCheck() {
  const products = useQuery(queries.products);
  const contacts = useQuery(queries.contacts('all'));
  const documents = useQuery(queries.documents({}));
  const lanes = useQuery(queries.laneRates);
  const defaults = useQuery(queries.documentDefaults);
  const backups = useDataSafetyStatus();
  const lists = [products, contacts, documents, lanes, defaults];
  const isComplete = products.data && contacts.data && documents.data && lanes.data && defaults.data;

  return {
    report:
      isComplete &&
      checkData(
        {
          products: products.data,
          contacts: contacts.data,
          documents: documents.data,
          lanes: lanes.data,
          usesOcean: isByOcean(defaults.data.incoterm) || documents.data.some(hasOceanLine),
          lastBackupAt: backups.data?.lastSuccessfulAt ?? null,
          // Backups that were not read yet are not missing.
          backupAvailable: backups.data !== undefined,
        },
        new Date(Math.max(...lists.map(({ dataUpdatedAt }) => dataUpdatedAt))),
      ),
    backups,
    isChecking: lists.some(({ isFetching }) => isFetching),
    error: [...lists, backups].find(({ error }) => error)?.error,
    checkAgain() {
      for (const { refetch } of lists) refetch();
      if (window.vornData) backups.refetch();
    },
  };
}

const isByOcean = (incoterm: string) => incoterm === 'CIF' || incoterm === 'DDP';

function hasOceanLine({ deletedAt, status, payload }: TradeDocument): boolean {
  return !deletedAt && status !== 'void' && payload.lines.some(({ incoterm }) => isByOcean(incoterm));
}
