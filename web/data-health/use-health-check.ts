import { keepPreviousData, useQuery } from '@tanstack/react-query';
import { queries } from '../api/query-table.ts';
import { useDataSafetyStatus } from '../data-safety/use-data-safety-status.ts';

/** Has the server look through the owner's records, and again once there is another backup. */
export function useHealthCheck() {
  const backups = useDataSafetyStatus();
  // Backups that were not read yet are not missing.
  const known = backups.data ? { lastBackupAt: backups.data.lastSuccessfulAt ?? '' } : {};
  const check = useQuery({ ...queries.dataHealth(known), placeholderData: keepPreviousData });
  return {
    report: check.data,
    backups,
    isChecking: check.isFetching,
    error: check.error ?? backups.error,
    checkAgain() {
      check.refetch();
      if (window.vornData) backups.refetch();
    },
  };
}
