import { phoneHistoryRoutes } from '../../routes/history/history-import.ts';
import { historySyncRoutes } from '../../routes/history/history-sync.ts';
import { PhoneHistoryService } from '../../services/history/import/import-service.ts';
import type { Feature } from '../feature.ts';
import type { Foundation } from '../foundation.ts';

export function historyFeature(base: Foundation): Feature {
  const path = base.recordFile('history-import-batches.json');
  const phoneHistory = new PhoneHistoryService({ ...base, path });
  base.hooks.afterAccountRemoval.push(({ accountId }) => phoneHistory.forgetAccount(accountId));
  const needs = { ...base, phoneHistory };
  return {
    name: 'history',
    routes: {
      '/api/v1': historySyncRoutes(needs),
      '/api/v1/imports/whatsapp-text': phoneHistoryRoutes(needs),
    },
    stop: () => phoneHistory.close(),
  };
}
