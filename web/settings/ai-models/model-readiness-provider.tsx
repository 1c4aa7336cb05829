import { useQuery } from '@tanstack/react-query';
import { type ReactNode, Suspense, useState } from 'react';
import { useAiProviders, useTranslationPreference } from '../../api/queries.ts';
import { queries } from '../../api/query-table.ts';
import { useShell } from '../../shell/shell-context.ts';
import { onDemand } from '../../ui/on-demand.tsx';
import { ModelReadinessContext } from './model-readiness.ts';

const ModelSetupWizard = onDemand(async () => (await import('./model-setup-wizard.tsx')).ModelSetupWizard);

export function ModelReadinessProvider({ children }: { children: ReactNode }) {
  const { openSettings } = useShell();
  const models = useAiProviders();
  const chosen = useQuery(queries.defaultAiProvider);
  const { data: preference } = useTranslationPreference();
  const [isPutOff, setIsPutOff] = useState(false);
  const [isAdding, setIsAdding] = useState(false);

  const chatModels = models.data?.filter(({ kind }) => kind === 'openai');
  const defaultModel = chatModels?.find(({ id }) => id === chosen.data?.providerId);
  const readiness = {
    ready: defaultModel?.enabled ?? false,
    loaded: models.isSuccess && chosen.isSuccess,
    providerId: defaultModel?.id,
    translationProviderId: preference?.providerId ?? defaultModel?.id,
    showBanner: !isPutOff && chatModels !== undefined && !chatModels.some(({ enabled }) => enabled),
    skip: () => setIsPutOff(true),
    open: () => openSettings('translation', 'models'),
    add: () => setIsAdding(true),
  };
  return (
    <ModelReadinessContext value={readiness}>
      {children}
      {isAdding && (
        <Suspense>
          <ModelSetupWizard onClose={() => setIsAdding(false)} />
        </Suspense>
      )}
    </ModelReadinessContext>
  );
}
