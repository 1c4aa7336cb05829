// Kept for a summary of each day in the CRM: no feature calls this file yet.

import type { AiProfile } from '../../../shared/ai-models/ai-profile.ts';

export type CurationEngine = 'cli' | 'ai' | 'none';

/**
 * Stands for a day's contact that nothing could summarise. Never empty, since that there was contact counts, and never
 * the customer's own words: a price among them would read as a commitment.
 */
export const CURATION_PLACEHOLDER = '当天有跟进（未配置AI，未整理具体内容）';
export const CURATION_UNAVAILABLE_REASON = '未配置 CLI，也没有可用的 AI 模型';

/** What summarises a day's contact with a customer. */
export function resolveCurationEngine(available: {
  cliAvailable: boolean;
  aiAvailable: boolean;
  providerId: string | null;
}): CurationEngine {
  if (available.cliAvailable) return 'cli';
  return available.aiAvailable && available.providerId ? 'ai' : 'none';
}

/** The first of the candidates that can be used, else a model that has passed its test, else any. */
export function pickCurationProviderId({
  profiles,
  candidates,
}: {
  profiles: readonly Pick<AiProfile, 'id' | 'enabled' | 'lastTestStatus'>[];
  candidates: readonly (string | null | undefined)[];
}): string | null {
  const enabled = profiles.filter((profile) => profile.enabled);
  const chosen = candidates.find((id) => enabled.some((profile) => profile.id === id));
  const tested = enabled.find(({ lastTestStatus }) => lastTestStatus === 'success');
  return chosen ?? tested?.id ?? enabled[0]?.id ?? null;
}

export function curationEngineLabel(engine: CurationEngine, model = ''): string {
  if (engine === 'cli') return '本机 CLI 托管';
  if (engine === 'none') return '未配置模型';
  return model ? `AI 模型 · ${model}` : 'AI 模型';
}
