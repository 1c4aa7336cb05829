import type { DataHealthReport } from '../../../shared/data-health/check-data.ts';
import { request } from '../request.ts';

export const dataHealthRoutes = {
  /** With the time of the last backup, or nothing before the first one, where the page knows of backups. */
  dataHealth: (backups: { lastBackupAt?: string }) =>
    request<DataHealthReport>(`/v1/workbench/data-health?${new URLSearchParams(backups)}`),
};
