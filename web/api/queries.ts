import { useQuery } from '@tanstack/react-query';
import { queries } from './query-table.ts';
import { usePolling } from './use-polling.ts';

// What several screens read.

export function useAccounts() {
  const refetchInterval = usePolling(15_000);
  return useQuery({ ...queries.accounts, refetchInterval });
}

export function useCapabilities() {
  return useQuery({
    ...queries.capabilities,
    staleTime: 60_000,
  });
}

/** Also read for each message of a chat: it changes seldom, and what changes it has it read again. */
export function useKnowledge() {
  return useQuery({ ...queries.knowledge, staleTime: 60_000 });
}

export function useAiProviders() {
  return useQuery(queries.aiProviders);
}

export function useTranslationPreference() {
  return useQuery(queries.preference);
}

export function useIntegrationPreference() {
  return useQuery(queries.integrationPreference);
}

export function useMetaApps() {
  return useQuery(queries.metaApps);
}

export function useMetaConfigurations() {
  return useQuery(queries.metaConfigurations);
}
