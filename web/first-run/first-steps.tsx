import { useQuery } from '@tanstack/react-query';
import { Suspense, useState } from 'react';
import { useAccounts, useAiProviders } from '../api/queries.ts';
import { queries } from '../api/query-table.ts';
import { AiSetupBanner } from '../settings/ai-models/ai-setup-banner.tsx';
import { useShell } from '../shell/shell-context.ts';
import { onDemand } from '../ui/on-demand.tsx';
import {
  remainingFirstRunSteps,
  shouldEnrolFirstRun,
  storedFirstRunState,
  wasEverLinked,
} from './first-run-state.ts';

const FirstRunGuide = onDemand(async () => (await import('./first-run-guide.tsx')).FirstRunGuide);

/** Leads newcomers to a first quotation. For everybody else the guide is not even loaded. */
export function FirstSteps() {
  const { route, isFirstRunRequested } = useShell();
  const { data: accounts = [] } = useAccounts();
  const { data: models } = useAiProviders();
  const { data: settings } = useQuery(queries.workbenchSettings);
  const [isGuided, setIsGuided] = useState(isUnderWay);
  const isLinked = accounts.some(wasEverLinked);
  const isNew =
    models && settings && shouldEnrolFirstRun(models.length, settings.business.origins.length > 0);
  if (!isGuided && ((isLinked && isNew) || isFirstRunRequested)) setIsGuided(true);

  if (!isLinked) return null;
  // Until it is known who is new, the banner would only make room for the guide.
  if (!isGuided) return isNew === undefined || route.page === 'settings' ? null : <AiSetupBanner />;
  return (
    <Suspense>
      <FirstRunGuide />
    </Suspense>
  );
}

function isUnderWay(): boolean {
  const state = storedFirstRunState();
  return state.enrolled && remainingFirstRunSteps(state).length > 0;
}
