import { useQuery } from '@tanstack/react-query';
import { apiClient } from './api-client.ts';
import { queryKeys } from './query-keys.ts';
import { usePolling } from './use-polling.ts';

// What several screens read.

export function useAccounts() {
  const refetchInterval = usePolling(15_000);
  return useQuery({ queryKey: queryKeys.accounts, queryFn: apiClient.accounts, refetchInterval });
}

export function useCapabilities() {
  return useQuery({
    queryKey: queryKeys.capabilities,
    queryFn: apiClient.capabilities,
    staleTime: 60_000,
  });
}

export function useAiProviders() {
  return useQuery({ queryKey: queryKeys.aiProviders, queryFn: apiClient.aiProviders });
}

export function useTranslationPreference() {
  return useQuery({ queryKey: queryKeys.preference, queryFn: apiClient.translationPreference });
}

export function useIntegrationPreference() {
  return useQuery({ queryKey: queryKeys.integrationPreference, queryFn: apiClient.integrationPreference });
}

export function useMetaApps() {
  return useQuery({ queryKey: queryKeys.metaApps, queryFn: apiClient.metaApps });
}

export function useMetaConfigurations() {
  return useQuery({ queryKey: queryKeys.metaConfigurations, queryFn: apiClient.metaConfigurations });
}
